// A message of the relay network, in a small window above all others. The service starts it when there is
// news.

#include <unistd.h>

#include <cstdio>

#include "app/roles.h"
#include "app/window_process.h"
#include "ui/messages/message_tile.h"
#include "ui/toolkit/window.h"

namespace app {

namespace {

constexpr uint32_t patience_ms = 60000; // with the relay, which has the message

class message_window_t {
public:
    message_window_t(msg_channel_store& messages, gtk_thread_t& ui)
        : ui_(ui), tile_(&messages, msg_channel_t::own_window, message_tile_t::closing_t::after_countdown) {
        tile_.on_change({this, &message_window_t::refresh});
        messages.ask(msg_channel_t::own_window); // it was told before this window could hear it
        patience_.start(patience_ms);
    }

private:
    void refresh() {
        patience_.stop();
        if (!tile_.is_shown())
            return ui_.quit();
        window_.set_above(true);
        window_.show_aside();
    }

    gtk_thread_t& ui_;
    message_tile_t tile_;
    window_t window_{{.title = "Kelvane", .has_border = false, .is_listed = false}, tile_};
    ui_timer_t patience_{{&ui_, &gtk_thread_t::quit}};
};

} // namespace

int run_message_window(const process_start_t& start, const role_t& role) {
    if (getuid() == 0)
        return 0;
    link_end_t link = find_running_service(start.installation);
    config_store_t settings;
    if (!link.is_valid() || !start.installation.load_settings(role.mode, role.settings, settings))
        return 1;
    try {
        window_process_t process(start, std::move(link), settings, ipc::role_t::message_window);
        if (!process.connect())
            return 1;
        msg_channel_store messages(process.service, settings, process.ui, process.pool.workers());
        const message_window_t window(messages, process.ui);
        process.ui.run();
        return 0;
    } catch (const exception_t& exception) {
        std::fprintf(stderr, "%s\n", exception.what());
        return 1;
    }
}

} // namespace app
