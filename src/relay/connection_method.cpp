#include "relay/connection_method.h"

#include "base/containers/string_lists.h"
#include "base/errors/log.h"
#include "base/text/format.h"
#include "base/text/parse.h"

namespace vorlix {

namespace {

const log_source_t log_source("connection_method");

constexpr struct {
    const char* text;
    const char* name;
} kinds[] = {{"direct", "direct"}, {"connect", "connect_proxy"}, {"socks", "socks_proxy"}};

bool parse(char_view_t text, connection_method_t& out) {
    const size_t colon = text.find(':');
    if (colon == text.npos)
        return false;
    char_view_t port = text.substr(colon + 1);
    out.is_forced = port.ends_with('!');
    if (out.is_forced)
        port.remove_suffix(1);
    for (size_t i = 0; i < std::size(kinds); ++i) {
        out.kind = static_cast<connection_method_t::kind_t>(i);
        if (text.substr(0, colon) == kinds[i].text)
            return string_parse_uint16(port, out.port) && out.port != 0;
    }
    return false;
}

} // namespace

string_t connection_method_t::name() const {
    return string_format("%s_%u", kinds[static_cast<size_t>(kind)].name, port);
}

std::vector<connection_method_t> connection_methods_parse(char_view_t text) {
    string_array_t pieces;
    string_split(text, pieces, ';', false);
    std::vector<connection_method_t> methods;
    for (const string_t& piece : pieces) {
        connection_method_t method;
        if (parse(view_trim(piece), method))
            methods.push_back(method);
        else
            log_write_l4(log_source, "'%S' is no way to connect", piece);
    }
    return methods;
}

} // namespace vorlix
