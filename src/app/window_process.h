#pragma once

#include "app/process_launcher.h"
#include "app/service_client.h"
#include "ipc/lasting_sender.h"
#include "ui/toolkit/gtk_thread.h"
#include "ui/toolkit/texts.h"

namespace app {

// What a process for one small window, or an icon, has: GTK, a thread for work, and its service, with which
// it ends.
class window_process_t {
public:
    window_process_t(const process_start_t& start, link_end_t link, config_store_t& settings,
                     ipc::role_t role) {
        set_translations(load_translations(settings));
        pool.start();
        client_.emplace(start.installation, pool, std::move(link), settings, role);
        client_->set_end_handler([this] { ui.quit(); });
    }
    ~window_process_t() { service.set_service(nullptr); }
    window_process_t(const window_process_t&) = delete;
    window_process_t& operator=(const window_process_t&) = delete;

    [[nodiscard]] bool connect() { // false where the service wants no further one
        const bool is_wanted = client_->start();
        if (is_wanted)
            service.set_service(&client_->channel());
        return is_wanted;
    }

    gtk_thread_t ui;
    worker_pool_t pool{1};
    lasting_sender_t service;

private:
    std::optional<service_client_t> client_;
};

} // namespace app
