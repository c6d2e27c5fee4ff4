#include "base/system/program.h"

#include <malloc.h>

#include <array>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <thread>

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

bool has_custom_prefix() {
    return custom_prefix != nullptr;
}

void set_custom_prefix(const char* prefix) {
    custom_prefix = prefix;
    std::snprintf(custom_name.data(), custom_name.size(), "kelvane_%s", prefix);
}

string_t ui_language_from_env() {
    const char* variable = std::getenv("LANG");
    if (!variable || !*variable)
        return "en";

    const char_view_t locale(variable);
    const char_view_t language = locale.substr(0, locale.rfind('_'));
    const char_view_t region = locale.substr(0, locale.rfind('.'));
    if (language == "zh" && region != "zh_CN")
        return "zh-cl";
    if (language == "pt" && region == "pt_BR")
        return "pt-br";
    return language;
}

void keep_freed_memory() {
    mallopt(M_MMAP_THRESHOLD, 4 << 20);
    mallopt(M_TRIM_THRESHOLD, 16 << 20);
    mallopt(M_TOP_PAD, 1 << 20);
}

void sleep_ms(uint32_t ms) {
    std::this_thread::sleep_for(std::chrono::milliseconds(ms));
}

void* memory_wipe(void* data, size_t size) {
    auto* bytes = static_cast<volatile unsigned char*>(data);
    for (size_t i = 0; i < size; ++i)
        bytes[i] = 0;
    return static_cast<char*>(data) + size;
}

} // namespace base
