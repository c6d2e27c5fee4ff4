#include "tunnels/tunnel_rules.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/format.h"
#include "base/text/parse.h"
#include "base/text/tokenizer.h"

namespace app {

std::optional<uint16_t> tunnel_port_parse(char_view_t text) {
    uint16_t port = 0;
    return !text.empty() && string_parse_uint16(text, port) && port != 0 ? std::optional(port) : std::nullopt;
}

bool tunnel_host_is_valid(char_view_t text) {
    return std::ranges::all_of(text,
                               [](char c) { return is_ascii_alnum(c) || c == '-' || c == '.' || c == '_'; });
}

tunnel_rule_t tunnel_rule_t::parse(char_view_t text) {
    tunnel_rule_t rule;
    const size_t at = text.find('@');
    rule.local_port = text.substr(0, at);
    if (at == char_view_t::npos)
        return rule;
    const char_view_t target = text.substr(at + 1, text.find('@', at + 1) - at - 1);
    const size_t colon = target.find(':');
    const char_view_t host = target.substr(0, colon);
    if (!host.empty() && tunnel_host_is_valid(host))
        rule.host = host;
    else if (!host.empty())
        return rule;
    if (colon != char_view_t::npos)
        rule.remote_port = target.substr(colon + 1);
    return rule;
}

string_t tunnel_rule_t::format() const {
    return string_format("%S@%S:%S", local_port, host.is_empty() ? "localhost" : host, remote_port);
}

bool tunnel_rule_t::is_complete() const {
    return tunnel_port_parse(local_port) && tunnel_port_parse(remote_port) && tunnel_host_is_valid(host);
}

endpoint_t tunnel_rule_t::target() const {
    return {host.is_empty() ? char_view_t("localhost") : char_view_t(host),
            tunnel_port_parse(remote_port).value_or(0)};
}

// Who claims an ID doesn't get what is stored for it.
tunnel_peer_t::tunnel_peer_t(const local::person_t& person, const string_t& address)
    : id(person.is_verified ? person.id : 0) {
    if (id == 0 || address != string_format("%u", id))
        alias = address;
}

// --- The list

tunnel_list_t::tunnel_list_t(const config_store_t& store, tunnel_direction_t direction,
                             const tunnel_peer_t& peer)
    : direction_(direction), peer_(peer) {
    for (const scope_t scope : {scope_t::alias, scope_t::id}) {
        for (tokenizer_t texts(store.read_text(key(scope)), ",", true); texts.has_token(); texts.next()) {
            if (!texts.token().is_empty())
                rules_[static_cast<size_t>(scope)].push_back(tunnel_rule_t::parse(texts.token()));
        }
    }
    mark_conflicts();
}

string_t tunnel_list_t::key(scope_t scope) const {
    const char* const name = direction_ == tunnel_direction_t::forward ? "fwd" : "bwd";
    const string_t peer = scope == scope_t::alias ? peer_.alias
                          : peer_.id              ? string_format("%u", peer_.id)
                                                  : string_t();
    const string_t key = string_format("kl.session.tcp_tunneling.%s.local.%S", name, peer);
    return peer.is_empty() || !config_key_is_valid(key) ? string_t() : key;
}

void tunnel_list_t::save(config_store_t& store) const {
    for (const scope_t scope : {scope_t::alias, scope_t::id}) {
        const string_t its_key = key(scope);
        string_t text;
        for (const tunnel_rule_t& rule : rules(scope)) {
            if (rule.has_text())
                text += rule.format() + ",";
        }
        if (!its_key.is_empty())
            store.write(layer_id_t::user, its_key, text);
    }
}

void tunnel_list_t::set(scope_t scope, size_t index, tunnel_rule_t rule) {
    auto& rules = rules_[static_cast<size_t>(scope)];
    if (index > rules.size())
        throw invalid_argument_exception_t("index");
    if (index == rules.size())
        rules.emplace_back();
    rules[index] = std::move(rule);
    mark_conflicts();
}

void tunnel_list_t::remove(scope_t scope, size_t index) {
    auto& rules = rules_[static_cast<size_t>(scope)];
    if (index >= rules.size())
        throw invalid_argument_exception_t("index");
    rules.erase(rules.begin() + static_cast<ptrdiff_t>(index));
    mark_conflicts();
}

std::vector<const tunnel_rule_t*> tunnel_list_t::all() const {
    std::vector<const tunnel_rule_t*> found;
    for (const auto& rules : rules_) {
        for (const tunnel_rule_t& rule : rules)
            found.push_back(&rule);
    }
    return found;
}

void tunnel_list_t::mark_conflicts() {
    const auto differ = [](const tunnel_rule_t& a, const tunnel_rule_t& b) {
        return a.is_complete() && b.is_complete() &&
               tunnel_port_parse(a.local_port) == tunnel_port_parse(b.local_port) &&
               !(a.target() == b.target());
    };
    for (auto& rules : rules_) {
        for (tunnel_rule_t& rule : rules)
            rule.is_in_conflict =
                std::ranges::any_of(all(), [&](const tunnel_rule_t* other) { return differ(rule, *other); });
    }
}

bool tunnel_list_t::has_incomplete() const {
    return std::ranges::any_of(all(),
                               [](const auto* rule) { return rule->has_text() && !rule->is_complete(); });
}

bool tunnel_list_t::has_conflicts() const {
    return std::ranges::any_of(all(), &tunnel_rule_t::is_in_conflict);
}

// --- What runs

void tunnel_config_t::entry_t::fields(record_io_t& io) {
    io.u16(port).own_form(target);
}

tunnel_config_t::tunnel_config_t(const tunnel_list_t& forward_rules, const tunnel_list_t& backward_rules) {
    const auto add = [](const tunnel_list_t& rules, array_t<entry_t>& entries) {
        for (const tunnel_rule_t* const rule : rules.all()) {
            const uint16_t port = tunnel_port_parse(rule->local_port).value_or(0);
            if (rule->is_usable() && std::ranges::find(entries, port, &entry_t::port) == entries.end())
                entries.push({port, rule->target()});
        }
    };
    add(forward_rules, forward);
    add(backward_rules, backward);
}

bool tunnel_config_t::allows(char_view_t host, uint16_t port) const {
    return std::ranges::any_of(backward, [&](const entry_t& entry) {
        return entry.target.host_text() == host && entry.target.first_port() == port;
    });
}

tunnel_config_t tunnel_config_t::mirrored() const {
    tunnel_config_t other;
    other.forward = backward;
    other.backward = forward;
    return other;
}

bool operator==(const tunnel_config_t& a, const tunnel_config_t& b) {
    const auto equal = [](const auto& some, const auto& others) {
        return some.count() == others.count() && std::ranges::all_of(some, [&](const auto& entry) {
                   return std::ranges::any_of(others, [&](const auto& other) {
                       return entry.port == other.port && entry.target == other.target;
                   });
               });
    };
    return equal(a.forward, b.forward) && equal(a.backward, b.backward);
}

} // namespace app
