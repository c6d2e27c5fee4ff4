#pragma once

#include "base/threads/msg_loop.h"
#include "config/setting.h"
#include "desktop/proxy_lookup.h"
#include "feature/service_subject.h"
#include "ipc/service_port.h"
#include "net/proxy_settings.h"

namespace ipc {

// The proxies of the user's desktop.
struct proxy_update_t : packet_class_t<proxy_update_t, 108, 0> {
    vorlix::proxy_address_t http, socks;

    void fields(record_io_t& io) override { io.record(http).record(socks); }
};

} // namespace ipc

namespace app {

// Tells the service again and again by which proxies this user's desktop goes out: he may come to the screen
// only later, and not all desktops tell of changes. A process of his with a GTK thread has one, made there.
class proxy_reporter_t {
public:
    proxy_reporter_t(lasting_sender_t& service, const config_store_t& settings);
    ~proxy_reporter_t();

private:
    void report() const;

    const config_store_t& settings_;
    proxy_lookup_t lookup_;
    msg_loop_t thread_;
    service_port_t service_; // to that thread
};

// Keeps what the user at the screen tells in the settings, where the way to the relay is looked for: his
// icon's process, or a window where there is none. So a computer is back after its start, before anybody has
// logged in.
class found_proxies_t final : public service_subject_t {
public:
    found_proxies_t(service_process_t& process, ipc_record_table_t& table);

private:
    void on_update(const ipc_port_t& from, const ipc::proxy_update_t& update);

    const log_source_t log_{"proxies"};
    service_process_t& process_;
    setting_t<string_t> http_, socks_;
};

} // namespace app
