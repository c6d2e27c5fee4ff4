#include "ui/toolkit/texts.h"

#include <algorithm>

#include "base/processes/environment.h"

namespace app {

namespace {

translations_t& current() {
    static translations_t texts("en");
    return texts;
}

// As GTK's own translations are called, and those of most programs.
const char* system_name(char_view_t language) {
    constexpr std::pair<char_view_t, const char*> others[] = {
        {"no", "nb"}, {"pt-br", "pt_BR"}, {"zh", "zh_CN"}, {"zh-cl", "zh_TW"}};
    const auto* const other =
        std::ranges::find(others, language, &std::pair<char_view_t, const char*>::first);
    return other != std::end(others) ? other->second : language.data();
}

} // namespace

void set_translations(translations_t texts) {
    current() = std::move(texts);
    set_own_variable("LANGUAGE", system_name(current().language().code)); // for the dialogs of GTK's own
}
const translations_t& translations() {
    return current();
}

} // namespace app
