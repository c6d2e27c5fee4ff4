#include "session/viewer/viewer_input.h"

#include <algorithm>

#include "base/system/clocks.h"

namespace app {

using peer::capability_t;

namespace {

enum keyboard_mode_t : uint32_t { when_they_differ, never, always }; // the keys travel as characters

} // namespace

viewer_input_t::viewer_input_t(feature_session_t& session, peer_settings_t& settings)
    : session_(session), settings_(settings), ui_(session.process().ui),
      borrowed_keys_(session.process().x11),
      input_([this](const peer::record_t& record) { session_.send(record); },
             [this] { ui_.post([this] { input_.flush(); }); }) {
    input_.set_dump(session.process().settings.is_on("kl.debug.dump_sent_keys"));
    ui_.open();
    layout_.emplace(
        session.process().x11, keyboard_layout_watch_t::keyboard_t::user, [this](uint32_t number) {
            {
                const std::lock_guard guard(mutex_);
                own_layout_ = number;
            }
            apply_soon();
        });
}

viewer_input_t::~viewer_input_t() {
    layout_.reset();
    ui_.close();
}

std::vector<record_handler_t> viewer_input_t::peer_handlers() {
    return {record_handler<peer::keyboard_layout_t>([this](const auto& record) {
                {
                    const std::lock_guard guard(mutex_);
                    remote_layout_ = record->is_known ? record->layout : 0;
                }
                apply_soon();
            }),
            record_handler<peer::input_trouble_t>([this](const auto& record) {
                log_write_l5(log_, "the host's input has trouble %u", record->code);
                using enum peer::input_trouble_t::code_t;
                if (record->code == key_refused || record->code == click_refused ||
                    record->code == click_refused_again) {
                    refused_ms_ = monotonic_ms();
                    session_.update_windows();
                }
            })};
}

void viewer_input_t::set_active(bool on) {
    is_running_ = on;
    apply_soon();
}

void viewer_input_t::on_rights_changed() {
    apply_soon();
}

// Who has given it up to change nothing there doesn't get it back with another user, or after a restart.
std::optional<bool> viewer_input_t::choice(permission_id_t permission) const {
    const std::lock_guard guard(mutex_);
    return permission == permission_id_t::input ? is_wanted_ : std::nullopt;
}

void viewer_input_t::choose(permission_id_t permission, bool on) {
    const std::lock_guard guard(mutex_);
    if (permission == permission_id_t::input)
        is_wanted_ = on;
}

void viewer_input_t::apply_soon() {
    ui_.post({this, &viewer_input_t::apply_settings});
}

void viewer_input_t::apply_settings() {
    const auto input = session_.permission_state(permission_id_t::input);
    const bool is_by_place = settings_.keyboard_mode.get() == never;
    input_.set_peer(session_.peer_program().capabilities,
                    use_unicode_keys() ? characters_t::all
                    : is_by_place      ? characters_t::none
                                       : characters_t::accents);
    const bool has_arrow = session_.permission_state(permission_id_t::user_pointer).is_active();
    const bool draws =
        std::ranges::any_of(guests_, [](pointer_guest_t* guest) { return guest->wants_pointer(); });
    const bool is_on = is_running_ && input.is_enabled(); // unless he has switched it off himself
    input_.set_allowed(is_on && input.is_allowed(),
                       (is_running_ && draws) || (is_on && (input.is_allowed() || has_arrow)));
}

void viewer_input_t::set_guests(const std::vector<pointer_guest_t*>& guests) {
    guests_ = guests;
    input_.set_guests(guests);
}

bool viewer_input_t::use_unicode_keys() const {
    const auto can = session_.peer_program().capabilities;
    const uint32_t mode = settings_.keyboard_mode.get();
    if (!can.has(capability_t::keyboard2) || !can.has(capability_t::keyboard_unicode) || mode == never)
        return false;
    const std::lock_guard guard(mutex_);
    const bool are_known = own_layout_ && remote_layout_;
    return mode == always || (are_known && (own_layout_ != remote_layout_ || own_layout_ == 0u));
}

bool viewer_input_t::has_ctrl_alt_del() const {
    return session_.peer_program().capabilities.has(capability_t::send_sas);
}
bool viewer_input_t::can_ctrl_alt_del() const {
    const peer::feature_state_t state = session_.permission_state(permission_id_t::sas);
    return has_ctrl_alt_del() && state.is_allowed() && state.is_supported() &&
           session_.permission_state(permission_id_t::input).is_allowed();
}
void viewer_input_t::send_ctrl_alt_del() {
    if (can_ctrl_alt_del())
        input_.press_ctrl_alt_del();
}

bool viewer_input_t::has_android_keys() const {
    return session_.peer_program().platform == peer::platform_android;
}
void viewer_input_t::send_special_key(uint16_t key, bool is_down) {
    input_.press_extra_key(key, is_down);
}

} // namespace app
