/*
 * Connects the tunnel rules to a session's page, by a menu item that opens the dialog for setting
 * up and by an unseen piece that opens it by itself when rules contradict each other. Both look up
 * the session's tunnels first and add nothing if there are none or the feature is off.
 */
#include "ui/tunnels/tunnel_parts.h"

#include "tunnels/viewer_tunnels.h"
#include "ui/session/session_menus.h"
#include "ui/tunnels/tunnel_dialog.h"

namespace app {

namespace {

viewer_tunnels_t* find_tunnels(session_view_t& view) { // null where they are switched off
    const config_store_t& settings = view.application().surroundings().settings;
    return settings.is_on("kl.features.tcp_tun") ? view.session().find<viewer_tunnels_t>() : nullptr;
}

} // namespace

// The item keeps a plain pointer to the tunnels, so it mustn't outlive the session that holds
// them.
std::vector<menu_item_t> tunnel_item(session_view_t& view) {
    viewer_tunnels_t* const tunnels = find_tunnels(view);
    config_store_t& settings = view.application().surroundings().settings;
    if (!tunnels)
        return {};
    menu_item_t item = question_item(view,
                                     "kl.menu.action.tcp_tunnel",
                                     "tunnel",
                                     [tunnels, &settings] {
                                         return tunnel_dialog(settings,
                                                              tunnels->peer(),
                                                              tunnel_dialog_mode_t::set_up,
                                                              tunnels->taken_ports());
                                     },
                                     {tunnels, &viewer_tunnels_t::can});
    // A reason is given only if the session is live and the right is missing. Otherwise the text
    // is empty.
    item.why_not = [&view, tunnels] {
        const bool is_refused = view.session().is_live() && !tunnels->can();
        return is_refused ? string_format(runtime_format(tr("kl.status.sess.remote.perm.is_not_allowed")),
                                          tr("kl.status.sess.remote.perm.tcp"))
                          : string_t();
    };
    return {item};
}

std::unique_ptr<session_piece_t> tunnel_question(session_view_t& view) {
    viewer_tunnels_t* const tunnels = find_tunnels(view);
    if (!tunnels)
        return nullptr;
    struct question_t final : session_piece_t {
        question_t(session_view_t& its_view, viewer_tunnels_t& its_tunnels)
            : view(its_view), tunnels(its_tunnels) {
            // It has nothing to show and is on the page only for the sake of refresh().
            set_visible(false);
        }
        void refresh() override {
            // The question is taken last, so it isn't asked for while the line is down or another
            // dialog is open. It then gets its turn at a later refresh.
            if (view.session().is_live() && !view.has_dialog() && tunnels.take_question())
                view.show_dialog(tunnel_dialog(view.application().surroundings().settings,
                                               tunnels.peer(),
                                               tunnel_dialog_mode_t::resolve));
        }
        session_view_t& view;
        viewer_tunnels_t& tunnels;
    };
    return std::make_unique<question_t>(view, *tunnels);
}

} // namespace app
