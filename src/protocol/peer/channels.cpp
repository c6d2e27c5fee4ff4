/*
 * Writes a channel mask as text for the log, lowest bit first.
 */
#include "protocol/peer/channels.h"

#include <array>

#include "base/text/format.h"

namespace peer {

using namespace base;

string_t channel_mask_to_string(uint32_t mask) {
    constexpr std::array names = {
        "tramix", "filebrowser", "clipboard", "chat", "audio", "input", "tcp_tunnel", "vpn"};
    if (mask == 0)
        return "invalid";
    string_t text;
    for (uint32_t bit = 0; bit < 32; ++bit) {
        if (!(mask >> bit & 1))
            continue;
        // For 0x301, bit 8 has no number below it and follows a comma, while bit 9 finds 0x100
        // below and follows a space.
        if (bit < names.size())
            text.append_separated(names[bit], ", ");
        else // a named bit ends with a comma, a number doesn't
            text.append_separated(string_format("%u", bit), mask & ((1u << bit) - 1) & ~0xFFu ? " " : ", ");
    }
    return text;
}

} // namespace peer
