#include "net/endpoint.h"

#include <algorithm>
#include <string>
#include <utility>

#include "base/containers/string_lists.h"
#include "base/text/ascii.h"
#include "base/text/format.h"
#include "base/text/parse.h"
#include "base/text/tokenizer.h"
#include "base/text/utf8.h"

namespace vorlix {

namespace {

// Reads "host:port:port", with the text of the host unchecked.
bool split_ports(char_view_t text, bool several_ports, endpoint_t& out) {
    tokenizer_t parts(text, ":", false);
    out = endpoint_t(endpoint_kind_t::host, view_trim(parts.token()));
    while (parts.next()) {
        uint16_t port = 0;
        if (!several_ports && !out.ports().empty())
            return false;
        if (!string_parse_uint16(view_trim(parts.token()), port) || !out.add_port(port))
            return false;
    }
    return true;
}

} // namespace

endpoint_t::endpoint_t(char_view_t text) {
    endpoint_parse(text, *this);
}

string_t endpoint_t::host_text() const {
    if (kind_ == endpoint_kind_t::ipv4)
        return ipv4().to_string();
    return kind_ == endpoint_kind_t::host ? name_ : string_t();
}

bool endpoint_t::has_port(uint16_t port) const {
    return std::ranges::find(ports_, port) != ports_.end();
}

bool endpoint_t::add_port(uint16_t port) {
    if (has_port(port))
        return true;
    if (ports_.size() == max_ports)
        return false;
    ports_.push_back(port);
    return true;
}

string_t endpoint_t::to_string() const {
    if (kind_ == endpoint_kind_t::alias)
        return name_;
    if (kind_ == endpoint_kind_t::id)
        return string_format("%u", value_);
    if (!is_network())
        return "invalid";
    string_t text = host_text();
    for (const uint16_t port : ports_)
        text += string_format(":%u", port);
    return text;
}

bool operator==(const endpoint_t& a, const endpoint_t& b) {
    return a.covers(b) && (a.kind_ != endpoint_kind_t::host || a.ports_ == b.ports_);
}

bool endpoint_t::covers(const endpoint_t& other) const {
    if (kind_ != other.kind_)
        return false;
    switch (kind_) {
    case endpoint_kind_t::alias:
        return name_ == other.name_;
    case endpoint_kind_t::id:
    case endpoint_kind_t::ipv4:
        return value_ == other.value_;
    case endpoint_kind_t::host:
        return name_ == other.name_ &&
               std::ranges::all_of(other.ports_, [this](uint16_t port) { return has_port(port); });
    default:
        return false;
    }
}

bool endpoint_t::is_same_host(const endpoint_t& other) const {
    return is_network() && host_text() == other.host_text();
}

void endpoint_t::write(byte_writer_t& writer) const {
    writer.write_u8(static_cast<uint8_t>(kind_));
    writer.write_string(name_);
    writer.write_u32(value_);
    writer.write_u8(static_cast<uint8_t>(ports_.size()));
    for (const uint16_t port : ports_)
        writer.write_u16(port);
}

void endpoint_t::read(byte_reader_t& reader) {
    uint8_t kind = 0;
    uint8_t count = 0;
    reader.read_u8(kind);
    reader.read_string(name_);
    reader.read_u32(value_);
    reader.read_u8(count);
    kind_ = static_cast<endpoint_kind_t>(kind);
    ports_.clear();
    for (uint8_t i = 0; i < count && !reader.failed(); ++i) {
        uint16_t port = 0;
        reader.read_u16(port);
        if (!add_port(port))
            reader.fail();
    }
}

bool endpoint_parse(char_view_t text, endpoint_t& out) {
    const std::string plain = utf8_plain(text);
    if (plain.empty())
        return false;
    if (std::ranges::all_of(plain, [](char c) { return c >= '0' && c <= '9'; })) {
        uint32_t id = 0;
        if (!string_parse_uint32(plain, id))
            return false;
        out = endpoint_t(endpoint_kind_t::id, id);
        return true;
    }
    if (plain.find('@') != plain.npos) {
        out = endpoint_t(endpoint_kind_t::alias, ascii_to_lower(plain));
        return true;
    }
    endpoint_t found;
    ipv4_t address;
    if (!split_ports(plain, true, found) || !ipv4_parse(found.host_text(), address))
        return endpoint_parse_host(plain, out, true);
    out = endpoint_t(address, found.ports());
    return true;
}

bool endpoint_parse_host(char_view_t text, endpoint_t& out, bool several_ports) {
    endpoint_t found;
    if (!split_ports(text, several_ports, found) || !host_name_is_valid(found.host_text()))
        return false;
    out = std::move(found);
    return true;
}

bool host_name_is_valid(char_view_t name) {
    if (name.empty() || name.size() > 253)
        return false;
    string_array_t labels;
    string_split(name, labels, '.', true);
    return std::ranges::all_of(labels, [](const string_t& label) {
        return label.length() >= 1 && label.length() <= 63 && !label.starts_with("-") &&
               !label.ends_with("-") &&
               std::ranges::all_of(label, [](char c) { return is_ascii_alnum(c) || c == '-'; });
    });
}

} // namespace vorlix
