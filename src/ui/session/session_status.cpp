#include "ui/session/session_status.h"

#include "base/text/format.h"
#include "ui/toolkit/image.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr color_t faint = {64, 64, 64, 80}; // as drawings of what is switched off

class privacy_icon_t final : public session_piece_t {
public:
    explicit privacy_icon_t(session_t& session) : session_(session) { add(icon_); }
    void refresh() override {
        const bool is_private = session_.permission_state(permission_id_t::privacy_feature).is_active();
        icon_.set({"eye_crossed_out", 16, is_private ? strong_blue : faint});
        icon_.set_tooltip(
            tr(is_private ? "kl.status.tooltip.privacy" : "kl.status.tooltip.privacy_disabled"));
        set_visible(session_.is_live());
    }

private:
    session_t& session_;
    image_t icon_;
};

class line_icon_t final : public session_piece_t {
public:
    explicit line_icon_t(session_t& session) : session_(session) { add(icon_); }
    void refresh() override {
        const ref_ptr<local::route_t> route = session_.route();
        string_t text;
        if (session_.state() == connection_state_t::closed) {
            icon_.set({"cross", 16, alert_red});
        } else if (!route) {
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
std::unique_ptr<session_piece_t> line_icon(session_view_t& view) {
    return std::make_unique<line_icon_t>(view.session());
}

} // namespace app
