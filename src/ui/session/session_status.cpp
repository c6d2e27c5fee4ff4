#include "ui/session/session_status.h"

#include "base/system/clocks.h"
#include "base/text/format.h"
#include "session/viewer/host_load.h"
#include "ui/toolkit/image.h"
#include "ui/toolkit/texts.h"
#include "ui/toolkit/timer.h"

namespace app {

namespace {

constexpr color_t faint = {64, 64, 64, 80}; // as drawings of what is switched off

class privacy_icon_t final : public session_piece_t {
public:
    explicit privacy_icon_t(session_t& session) : session_(session) { add(icon_, check_); }
    void refresh() override {
        const bool is_private = session_.permission_state(permission_id_t::privacy_feature).is_active();
        icon_.set({"eye_crossed_out", 16, is_private ? strong_blue : faint});
        icon_.set_tooltip(
            tr(is_private ? "kl.status.tooltip.privacy" : "kl.status.tooltip.privacy_disabled"));
        check_.set_visible(is_private); // not by colour alone
        set_visible(session_.is_live() && session_.is_for(peer::session_channel_bit_t::tramix));
    }

private:
    session_t& session_;
    image_t icon_;
    image_t check_{{"check", 8, strong_blue}};
};

class load_icons_t final : public session_piece_t {
public:
    explicit load_icons_t(const host_load_t& load) : load_(load) {
        network_.set_tooltip(tr("kl.status.tooltip.network_busy"));
        disk_.set_tooltip(tr("kl.status.tooltip.disk_busy"));
        add(row({.spacing = 5}, network_, disk_));
    }
    void refresh() override {
        network_.set_visible(load_.is_network_busy());
        disk_.set_visible(load_.is_disk_busy());
        set_visible(load_.is_network_busy() || load_.is_disk_busy());
    }

private:
    const host_load_t& load_;
    image_t network_{{"hourglass", 16, warning_amber}};
    image_t disk_{{"disk", 16, warning_amber}};
};

// The other user works there himself, or decides about this session. That is soon over, so it says no more
// than that.
class refusal_text_t final : public session_piece_t {
public:
    explicit refusal_text_t(session_t& session) : session_(session) {
        text_.set_tooltip(tr("kl.status.tooltip.input_refused"));
        add(text_);
        set_visible(false);
    }
    void refresh() override {
        const uint64_t refused = session_.input().refused_ms();
        const bool is_news = refused != 0 && monotonic_ms() - refused < shown_ms;
        set_visible(is_news);
        is_news ? clock_.start(shown_ms) : clock_.stop();
    }

private:
    static constexpr uint32_t shown_ms = 3000;

    session_t& session_;
    label_t text_{tr("kl.status.input_refused"), {.font = "DejaVu Sans 9", .color = warning_amber}};
    ui_timer_t clock_{{this, &refusal_text_t::refresh}};
};

class line_icon_t final : public session_piece_t {
public:
    explicit line_icon_t(session_t& session) : session_(session) { add(icon_); }
    void refresh() override {
        const ref_ptr<local::route_t> route = session_.route();
        const connection_state_t state = session_.state();
        string_t text;
        if (state == connection_state_t::closed) {
            icon_.set({"cross", 16, alert_red});
        } else if (!route || state == connection_state_t::restarting) { // there is only that of before
            icon_.set({"hourglass"});
        } else {
            icon_.set({route->is_direct ? "line_direct" : "line_relayed", 16, accept_green});
            text = tr(route->is_direct ? "kl.status.tooltip.direct_conn" : "kl.status.tooltip.tunnel_conn") +
                   "\n\n" +
                   string_format(
                       runtime_format(tr("kl.status.tooltip.cipher")), route->cipher, route->fingerprint);
        }
        icon_.set_tooltip(text);
    }

private:
    session_t& session_;
    image_t icon_;
};

} // namespace

std::unique_ptr<session_piece_t> privacy_icon(session_view_t& view) {
    return std::make_unique<privacy_icon_t>(view.session());
}
std::unique_ptr<session_piece_t> load_icons(session_view_t& view) {
    const auto* const load = view.session().find<host_load_t>();
    return load ? std::make_unique<load_icons_t>(*load) : nullptr;
}
std::unique_ptr<session_piece_t> refusal_text(session_view_t& view) {
    return std::make_unique<refusal_text_t>(view.session());
}
std::unique_ptr<session_piece_t> line_icon(session_view_t& view) {
    return std::make_unique<line_icon_t>(view.session());
}

} // namespace app
