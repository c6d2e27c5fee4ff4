#include "services/found_proxies.h"

#include <cstdlib>

#include "net/relay_address.h"

namespace app {

using vorlix::proxy_address_t;
using vorlix::proxy_url_t;

proxy_reporter_t::proxy_reporter_t(lasting_sender_t& service, const config_store_t& settings)
    : settings_(settings), service_(service, thread_) {
    constexpr uint32_t pause_ms = 15000; // until a change is seen
    thread_.start("proxies");
    thread_.set_periodic(pause_ms, {this, &proxy_reporter_t::report});
    service_.on_service({this, &proxy_reporter_t::report});
}

proxy_reporter_t::~proxy_reporter_t() {
    lookup_.cancel();
    thread_.stop();
}

void proxy_reporter_t::report() const {
    vorlix::relay_address_list_t relays;
    if (!relay_address_list_parse(settings_.read_text("kl.vorlix.boot_addrs"), relays, false))
        return; // nobody needs a proxy
    const string_t relay = relays.groups.first().addresses.first().endpoint.host_text();
    ipc::proxy_update_t update;
    const auto take = [&](const string_t& text) {
        const proxy_url_t url(text);
        proxy_address_t* const kind = url.scheme == "http"                              ? &update.http
                                      : url.scheme == "socks" || url.scheme == "socks5" ? &update.socks
                                                                                        : nullptr;
        if (kind && kind->host.is_empty())
            *kind = url.address;
        return url.scheme != "direct";
    };
    for (const char* const scheme : {"https://", "http://"}) { // many desktops only name one for the latter
        for (const string_t& proxy : lookup_.find(scheme + relay + "/")) {
            if (!take(proxy))
                break;
        }
    }
    take(std::getenv("http_proxy"));
    service_.send(update);
}

found_proxies_t::found_proxies_t(service_process_t& process, ipc_record_table_t& table)
    : process_(process), http_(process.settings(), layer_id_t::system, "kl.vorlix.proxy.found_http"),
      socks_(process.settings(), layer_id_t::system, "kl.vorlix.proxy.found_socks") {
    table.serve<ipc::proxy_update_t>(ipc_sender_t::anybody, {this, &found_proxies_t::on_update});
}

void found_proxies_t::on_update(const ipc_port_t& from, const ipc::proxy_update_t& update) {
    const auto screen = screen_here(process_);
    const uint32_t user_id = from.process().user_id;
    // His processes may have been started with different ones.
    const ipc_port_t* speaker = process_.processes().find(ipc::role_t::control, user_id);
    if (!speaker)
        speaker = process_.processes().find(ipc::role_t::frontend, user_id);
    const auto is_address = [](const proxy_address_t& address) {
        return address.host.length() <= 255 && proxy_url_t(address.to_string()).address == address;
    };
    if (!screen || screen->user_id != user_id || speaker != &from || !is_address(update.http) ||
        !is_address(update.socks))
        return log_write_l7(log_, "ignores %S", from.process().to_string());
    const config_batch_t batch(process_.settings());
    const bool is_new = http_.set_if_new(update.http.to_string());
    if (socks_.set_if_new(update.socks.to_string()) || is_new)
        log_write_l6(log_,
                     "those of the desktop are now \"%S\" and \"%S\" (SOCKS)",
                     update.http.to_string(),
                     update.socks.to_string());
}

} // namespace app
