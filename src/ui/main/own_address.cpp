/*
 * Works out how this computer can be reached, from the settings, the network state and its own
 * network address, and puts what stands in the way into words. find_own_address() returns the
 * first case that applies: no service, a named relay, no state yet, no network, no port, and last
 * a direct address. is_own_address() builds on it to recognise a call to oneself. Apart from what
 * help_for_reachable() remembers, each call looks everything up again, so callers have to ask anew
 * after a change.
 */
#include "ui/main/own_address.h"

#include <algorithm>

#include "base/net/host.h"
#include "base/text/display_text.h"
#include "config/failure_text.h"
#include "config/program_texts.h"
#include "desktop/process_table.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

using vorlix::relay_state_t;

own_address_t relay_address(const config_store_t& settings) {
    const uint32_t id = settings.read_uint32("kl.vorlix.id").value_or(0);
    const string_t alias = settings.read_text("kl.vorlix.alias");
    // An alias counts only with an "@" in it. Without one, or with the setting on, the ID is the
    // address: 123456789 is shown with its digits in groups, and 0 means that there is none.
    if (alias.find("@") == string_t::not_found || settings.is_on("kl.ui.alias_or_id"))
        return {.address = id ? format_thousands(id) : string_t()};
    return {.address = alias,
            .other = id ? string_format(runtime_format(tr("kl.connect.id.tooltip")), id) : string_t()};
}

// Whom he tells his address would call in vain.
const char* help_for_reachable(const char* on_x11) {
    static const bool is_seen = own_server() != display_server_t::other;
    return is_seen ? on_x11 : "kl.connect.share.help.wayland";
}

string_t relay_help(const vorlix::relay_status_t& relay) {
    if (relay.state == relay_state_t::connected)
        return tr(help_for_reachable("kl.connect.share.help"));
    if (relay.state == relay_state_t::failed) // for good
        return app_status_text(translations(), relay.last_result);
    // With waits above 0 the reason is told instead, although the state is still connecting.
    if (relay.state == relay_state_t::connecting && relay.waits == 0)
        return tr("kl.dlg.connect.msg");
    return failure_text(translations(), relay.reason());
}

} // namespace

own_address_t find_own_address(application_t& application) {
    const config_store_t& settings = application.surroundings().settings;
    const ref_ptr<ipc::network_state_t> state = application.network();
    if (application.is_service_missing())
        return {{}, tr("kl.dlg.closed.no_service.message")};
    if (names_relay(settings)) {
        own_address_t own = relay_address(settings);
        // The relay's address comes from the settings, so it is shown even before there is a
        // network state.
        own.help = state ? relay_help(state->relay) : tr("kl.dlg.connect.msg");
        return own;
    }
    if (!state)
        return {{}, tr("kl.dlg.connect.msg")};
    const ipv4_t own = own_network_address();
    if (own.is_zero())
        return {{}, tr("kl.dlg.closed.not_connected.message")};
    if (state->port == 0)
        return {{}, tr("kl.connect.share.help.closed")};
    string_t address = own.to_string();
    if (state->port != vorlix::usual_port) // nobody needs to type that
        address += string_format(":%u", state->port);
    return {address, tr(help_for_reachable("kl.connect.share.help.local"))};
}

bool is_own_address(application_t& application, const typed_address_t& called) {
    const config_store_t& settings = application.surroundings().settings;
    const auto is_it = [&](const string_t& own) {
        const vorlix::endpoint_t address = typed_address_t(own).endpoint;
        // Another port on the same host is another computer. The test of is_set() keeps an empty
        // own address from matching an empty typed one.
        return address.is_set() && address == called.endpoint &&
               std::ranges::equal(address.ports(), called.endpoint.ports());
    };
    // The address shown is either the ID or the alias, but a call to the other one leads here as
    // well, so both are compared.
    return is_it(find_own_address(application).address) ||
           (names_relay(settings) &&
            (is_it(settings.read_text("kl.vorlix.id")) || is_it(settings.read_text("kl.vorlix.alias"))));
}

bool names_relay(const config_store_t& settings) {
    return !settings.read_text("kl.vorlix.boot_addrs").is_empty();
}

bool offers_alias(application_t& application) {
    const config_store_t& settings = application.surroundings().settings;
    return alias_offer_global(settings, application.has_root_service()) && names_relay(settings);
}

string_array_t own_address_keys() {
    return {"kl.vorlix.boot_addrs", "kl.vorlix.alias", "kl.vorlix.id", "kl.ui.alias_or_id"};
}

own_trouble_t find_own_trouble(application_t& application) {
    if (application.is_service_missing())
        return own_trouble_t::no_service;
    // Comes before the relay, which is no_relay's only test: without a network the user would
    // otherwise read about the wrong trouble.
    if (own_network_address().is_zero() && !has_ipv6_network())
        return own_trouble_t::no_network;
    return names_relay(application.surroundings().settings) ? own_trouble_t::none : own_trouble_t::no_relay;
}

} // namespace app
