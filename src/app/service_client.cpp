#include "app/service_client.h"

#include <unistd.h>

#include "base/processes/login_session.h"
#include "desktop/login_manager.h"

namespace app {

namespace {

// Whose screen this process is at. The service refuses whoever claims another, so without a login manager
// that both can ask, it is none, as over a remote shell.
uint32_t own_screen(bool is_system_wide) {
    const auto active = active_login_session();
    const bool is_known = active && active->user_id == getuid() && (!is_system_wide || has_login_manager());
    return is_known ? active->number : UINT32_MAX;
}

} // namespace

service_client_t::service_client_t(const installation_t& installation, worker_pool_t& pool, link_end_t end,
                                   config_store_t& store, ipc::role_t role)
    : store_(store), channel_(pool, std::move(end)) {
    hello_.role = role;
    hello_.login_session = own_screen(installation.is_system_wide);
    channel_.add_handler(record_handler<ipc::managed_settings_t>([this](const auto& managed) {
        managed->values.apply(store_);
        channel_.send(ipc::managed_settings_taken_t());
    }));
    channel_.add_handler(record_handler<ipc::settings_changed_t>([this](const auto& changed) {
        store_.reload(changed->layer);
        greeted_.signal();
    }));
    channel_.add_handler(record_handler<ipc::settings_page_t>([](const auto&) {})); // for windows
    channel_.set_handler([this] {
        greeted_.signal();
        if (on_end_)
            on_end_();
    });
}

service_client_t::~service_client_t() {
    store_.set_layer_changed({});
    channel_.owner().call_wait([this] { channel_.stop(); });
}

bool service_client_t::start() {
    if (!channel_.is_connected())
        return false;
    channel_.owner().call([this] { channel_.start(); });
    channel_.send(hello_);
    if (greeted_.wait_for(greeting_ms) != wait_result_t::signalled || !channel_.is_connected())
        return false;
    store_.set_layer_changed([this](layer_id_t layer) {
        ipc::settings_changed_t changed;
        changed.layer = layer;
        channel_.send(changed);
    });
    // What was changed before, the service may have read too early.
    if (store_.can_write(layer_id_t::service))
        channel_.send(ipc::settings_changed_t());
    return true;
}

} // namespace app
