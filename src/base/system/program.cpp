/*
 * Keeps the borrowed prefix and the name built from it in globals without a lock; the getters
 * choose between these and the standard texts.
 */
#include "base/system/program.h"

#include <array>
#include <cstdio>
#include <cstring>

namespace base {

namespace {

const char* custom_prefix = nullptr;
std::array<char, 32> custom_name;

} // namespace

const char* product_config_prefix() {
    return custom_prefix ? custom_prefix : "kl";
}

const char* program_name() {
    return custom_prefix && std::strcmp(custom_prefix, "kl") != 0 ? custom_name.data() : "kelvane";
}

void set_custom_prefix(const char* prefix) {
    custom_prefix = prefix;
    // "kelvane_" takes 8 of the 31 characters, so 23 remain for the prefix.
    std::snprintf(custom_name.data(), custom_name.size(), "kelvane_%s", prefix);
}

} // namespace base
