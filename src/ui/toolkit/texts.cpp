#include "ui/toolkit/texts.h"

namespace app {

namespace {

translations_t& current() {
    static translations_t texts("en");
    return texts;
}

} // namespace

void set_translations(translations_t texts) {
    current() = std::move(texts);
}
const translations_t& translations() {
    return current();
}

} // namespace app
