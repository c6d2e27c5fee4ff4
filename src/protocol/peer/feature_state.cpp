/*
 * Spells out the four facts as words; until somebody switches the feature, neither "enabled" nor
 * "disabled" appears.
 */
#include "protocol/peer/feature_state.h"

namespace peer {

string_t feature_state_t::to_string() const {
    string_t text = "(";
    if (is_enabled())
        text += "enabled ";
    if (is_disabled())
        text += "disabled ";
    text += is_allowed() ? "allowed " : "forbidden ";
    text += is_supported() ? "supported)" : "unsupported)";
    return text;
}

} // namespace peer
