#pragma once

#include <gtest/gtest.h>

#include <map>
#include <mutex>
#include <vector>

#include "base/test_desktop.h"
#include "display/tile_coding.h"
#include "input/key_codes.h"
#include "ipc/test_client.h"
#include "session/host/accept_session.h"
#include "session/host/host_features.h"

// For tests only: a backend's sessions, and who is at their other ends.
namespace app {

// Service and viewer in one: what they say to the backend, and the last that they have heard.
class test_visitor_t {
public:
    explicit test_visitor_t(worker_pool_t& pool, link_end_t service_end)
        : pool_(pool), link_(pool, std::move(service_end)), peer_(link_) {
        note<local::backend_ready_t>(link_);
        note<local::permissions_t>(link_);
        note<local::notice_t>(link_);
        note<local::end_t>(link_);
        peer_.add_handler(record_handler<peer::permission_t>([this](const auto& record) {
            const std::lock_guard guard(mutex_);
            states_[record->feature] = record->state;
            ++reports_;
        }));
        note<peer::command_result_t>(peer_);
        note<peer::format_t>(peer_);
        note<peer::monitors_t>(peer_);
        note<peer::stream_control_t>(peer_);
        note<peer::monitor_t>(peer_);
        note<peer::cursor_t>(peer_);
        peer_.add_handler(record_handler<peer::keyboard_layout_t>([this](const auto& record) {
            const std::lock_guard guard(mutex_);
            last_[&peer::keyboard_layout_t::packet_info] = record;
            reports_before_layout_ = std::min(reports_before_layout_, reports_);
        }));
        note<peer::input_trouble_t>(peer_);
        note<peer::pointer_place_t>(peer_);
        note<peer::batch_t>(peer_);
        pool_.call([this] { link_.start(); });
    }
    ~test_visitor_t() {
        pool_.call_wait([this] { link_.stop(); });
    }

    // Comes, by the rules of the computer or after somebody has accepted.
    void ask(bool is_asked = true, uint32_t id = 0, bool is_scam = false) {
        local::visitor_t visitor;
        visitor.viewer.name = "Alice";
        visitor.viewer.id = id;
        visitor.viewer.is_verified = id != 0;
        visitor.channel_mask = 125;
        visitor.is_asked = is_asked;
        visitor.is_scam = is_scam;
        link_.send(visitor);
    }
    void enter(profile_choice_t profile = {.kind = profile_choice_t::kind_t::plain}) {
        local::admission_t admission;
        admission.channel_mask = 125;
        admission.profile = std::move(profile);
        link_.send(admission);
    }
    void enter_with(string_t profile) {
        ask(false);
        enter({.kind = profile_choice_t::kind_t::named, .name = std::move(profile)});
    }

    void tell_service_end(const packet_t& record) { link_.send(record); }
    void send(const peer::record_t& record) { peer_.send(record, record.channel()); }
    void command(session_command_t command, int32_t argument) {
        peer::command_t record;
        record.command = static_cast<uint8_t>(command);
        record.argument = argument;
        send(record);
    }
    void press(uint16_t key, bool is_down = true) {
        peer::key_t record;
        record.key = key;
        record.flags = is_down ? 0 : peer::key_t::release;
        send(record);
    }

    peer::feature_state_t state(permission_id_t permission) const {
        const std::lock_guard guard(mutex_);
        const auto found = states_.find(right_of(permission).code);
        return found == states_.end() ? peer::feature_state_t(0) : found->second;
    }
    uint32_t reports() const {
        const std::lock_guard guard(mutex_);
        return reports_;
    }
    uint32_t reports_before_layout() const { // of the keyboard, when it first came
        const std::lock_guard guard(mutex_);
        return reports_before_layout_;
    }
    // The last record of that class; null before the first.
    template <class Record>
    ref_ptr<Record> last() const {
        const std::lock_guard guard(mutex_);
        const auto found = last_.find(&Record::packet_info);
        return found == last_.end() ? nullptr : packet_cast<Record>(found->second);
    }
    template <class Record>
    ref_ptr<Record> wait_for() const {
        eventually([this] { return last<Record>() != nullptr; });
        return last<Record>();
    }

private:
    template <class Record, class Channel>
    void note(Channel& channel) {
        channel.add_handler(record_handler<Record>([this](const ref_ptr<Record>& record) {
            const std::lock_guard guard(mutex_);
            last_[&Record::packet_info] = record;
        }));
    }

    worker_pool_t& pool_;
    mutable std::mutex mutex_; // guards what has been heard
    std::map<uint32_t, peer::feature_state_t> states_;
    uint32_t reports_ = 0;
    uint32_t reports_before_layout_ = UINT32_MAX;
    std::map<const packet_info_t*, ref_ptr<packet_t>> last_;
    ipc_channel_t link_;
    session_channel_t peer_;
};

// The backend, and its window with the user who decides. A test with a real window names the thread of it,
// and says which it is.
class test_host_t final : public accept_window_t {
public:
    explicit test_host_t(config_store_t& settings, bool may_be_dark = true, dispatcher_t* windows = nullptr)
        : settings_(settings), ui(windows ? *windows : own_ui_), desktop(
                                                                     settings, ui,
                                                                     [this](const auto& taken) {
                                                                         const std::lock_guard guard(mutex_);
                                                                         taken_ = taken;
                                                                     },
                                                                     may_be_dark) {
        pool.start();
        if (!windows)
            own_ui_.start("ui");
    }
    ~test_host_t() override { end_sessions(); }
    void end_sessions() {
        ui.send([this] { sessions_.clear(); });
    }

    std::unique_ptr<test_visitor_t> connect() {
        auto [service, backend] = make_link();
        ui.send([&, end = &backend] {
            sessions_.push_back(std::make_unique<accept_session_t>(
                accept_session_t::surroundings_t{.pool = pool,
                                                 .ui = ui,
                                                 .settings = settings_,
                                                 .desktop = desktop,
                                                 .features = features,
                                                 .window = window,
                                                 .on_end = {this, &test_host_t::on_end}},
                std::move(*end)));
        });
        return std::make_unique<test_visitor_t>(pool, std::move(service));
    }

    // What the user does with the newest session.
    void decide(const callable_t<void(accept_session_t&)>& call) {
        ui.send([&] { call(*sessions_.back()); });
    }
    void try_decide(const callable_t<void(accept_session_t&)>& call) { // there may be none any more
        ui.send([&] {
            if (!sessions_.empty())
                call(*sessions_.back());
        });
    }
    accept_status_t status() { // of the newest
        accept_status_t status;
        ui.send([&] { status = sessions_.back()->status(); });
        return status;
    }
    size_t sessions() {
        size_t count = 0;
        ui.send([&] { count = sessions_.size(); });
        return count;
    }
    std::string shown() const { // what the window was told: "add update remove"
        const std::lock_guard guard(mutex_);
        return shown_;
    }
    shared_desktop_t::taken_t taken() const {
        const std::lock_guard guard(mutex_);
        return taken_;
    }

private:
    void add_session(accept_session_t& /*session*/) override { show("add"); }
    void update_session(accept_session_t& /*session*/) override {}
    void remove_session(accept_session_t& /*session*/, result_t reason) override {
        show(reason.to_string().c_str());
    }
    bool has_pages() const override { return false; }
    void show(const std::string& text) {
        const std::lock_guard guard(mutex_);
        shown_ += (shown_.empty() ? "" : " ") + text;
    }
    void on_end(accept_session_t& session) {
        std::erase_if(sessions_, [&](const auto& other) { return other.get() == &session; });
    }

    config_store_t& settings_;
    mutable std::mutex mutex_; // guards these two
    shared_desktop_t::taken_t taken_;
    std::string shown_;
    std::vector<std::unique_ptr<accept_session_t>> sessions_; // only for `ui`
    msg_loop_t own_ui_;

public:
    worker_pool_t pool;
    dispatcher_t& ui;
    shared_desktop_t desktop;
    accept_window_t* window = this;
    feature_list_t features = basic_host_features(); // of the next session
};

} // namespace app
