#include "net/relay_address.h"

#include "base/containers/string_lists.h"
#include "base/errors/log.h"

namespace vorlix {

namespace {

const log_source_t log_source("relay_address");

constexpr uint16_t usual_ports[] = {443, 80, 6568};

template <class List>
string_t join(const List& items, char_view_t separator) {
    string_t text;
    for (const auto& item : items)
        text.append_separated(item.to_string(), separator);
    return text;
}

// The items between the separators, of which each is read by itself.
template <class Item>
bool parse_items(char_view_t text, char separator, array_t<Item>& out, bool strict,
                 bool (*parse)(char_view_t, Item&, bool)) {
    string_array_t pieces;
    string_split(text, pieces, separator, false);
    array_t<Item> items;
    for (const string_t& piece : pieces) {
        Item item;
        if (parse(piece, item, strict))
            items.push(std::move(item));
        else if (strict)
            return false;
    }
    if (items.is_empty())
        return false;
    out.swap(items);
    return true;
}

} // namespace

string_t relay_address_t::to_string() const {
    return endpoint.to_string() + (flags & flag_n ? "$n" : "");
}

void relay_address_t::fields(record_io_t& io) {
    string_t host = endpoint.host_text();
    array_t<uint16_t> ports;
    for (const uint16_t port : endpoint.ports())
        ports.push(port);
    io.u32(flags).string_sized(host, 8).list_sized(ports, 8);
    if (!io.reader())
        return;
    endpoint = endpoint_t(endpoint_kind_t::host, host);
    for (const uint16_t port : ports)
        endpoint.add_port(port);
}

string_t relay_address_group_t::to_string() const {
    return (name.is_empty() ? string_t() : name + "#") + join(addresses, ",");
}

string_t relay_address_list_t::to_string() const {
    return join(groups, ";");
}

bool relay_address_parse(char_view_t text, relay_address_t& out, bool strict) {
    const size_t end = std::min(text.find('$'), text.size());
    relay_address_t address;
    for (const char letter : view_trim(view_from(text, end + 1))) {
        if (letter == 'n') {
            address.flags |= relay_address_t::flag_n;
            continue;
        }
        log_write_l4(log_source, "there is no flag '%c'", letter);
        if (strict)
            return false;
    }
    if (!endpoint_parse(text.substr(0, end), address.endpoint) || !address.endpoint.is_network()) {
        log_write_l4(log_source, "'%S' is no address of a server", text);
        return false;
    }
    if (address.endpoint.ports().empty()) {
        for (const uint16_t port : usual_ports)
            address.endpoint.add_port(port);
    }
    out = std::move(address);
    return true;
}

bool relay_address_group_parse(char_view_t text, relay_address_group_t& out, bool strict) {
    const size_t name_end = text.find('#');
    const char_view_t name = name_end == text.npos ? char_view_t() : text.substr(0, name_end);
    const char_view_t addresses = name_end == text.npos ? text : text.substr(name_end + 1);
    if (!parse_items(addresses, ',', out.addresses, strict, relay_address_parse))
        return false;
    out.name = view_trim(name);
    return true;
}

bool relay_address_list_parse(char_view_t text, relay_address_list_t& out, bool strict) {
    return parse_items(text, ';', out.groups, strict, relay_address_group_parse);
}

} // namespace vorlix
