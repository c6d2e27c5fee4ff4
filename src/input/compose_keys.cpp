#include "input/compose_keys.h"

#include <langinfo.h>
#include <xkbcommon/xkbcommon-compose.h>

#include <clocale>
#include <string_view>

#include "input/keysyms.h"

namespace app {

static bool begins_sequence(uint32_t keysym) {
    return keysym == XKB_KEY_Multi_key || keysym_is_dead(keysym);
}

void compose_keys_t::deleter_t::operator()(xkb_compose_state* state) const {
    xkb_compose_state_unref(state);
}

void compose_keys_t::load() {
    is_loaded_ = true;
    xkb_context* const context = xkb_context_new(XKB_CONTEXT_NO_FLAGS);
    if (!context)
        return;
    xkb_context_set_log_level(context, XKB_LOG_LEVEL_CRITICAL); // a user's own file may have mistakes
    constexpr char common[] = "en_US.UTF-8";
    const bool is_unicode = std::string_view(nl_langinfo(CODESET)) == "UTF-8"; // other files know few letters
    for (const char* const locale : {is_unicode ? std::setlocale(LC_CTYPE, nullptr) : common, common}) {
        xkb_compose_table* const table =
            xkb_compose_table_new_from_locale(context, locale, XKB_COMPOSE_COMPILE_NO_FLAGS);
        if (!table)
            continue;
        state_.reset(xkb_compose_state_new(table, XKB_COMPOSE_STATE_NO_FLAGS));
        xkb_compose_table_unref(table);
        break;
    }
    xkb_context_unref(context);
}

compose_keys_t::result_t compose_keys_t::lookup(uint32_t keysym, uint32_t& character) {
    if (!is_loaded_ && begins_sequence(keysym))
        load();
    if (!state_)
        return dead_key_table_t::dead_key_none;
    xkb_compose_state_feed(state_.get(), keysym);
    switch (xkb_compose_state_get_status(state_.get())) {
    case XKB_COMPOSE_COMPOSING:
        return dead_key_table_t::dead_key_more;
    case XKB_COMPOSE_COMPOSED:
        character = keysym_character(xkb_compose_state_get_one_sym(state_.get()));
        return character ? dead_key_table_t::dead_key_composed : dead_key_table_t::dead_key_broken;
    case XKB_COMPOSE_CANCELLED:
        return dead_key_table_t::dead_key_broken;
    default:
        return dead_key_table_t::dead_key_none;
    }
}

void compose_keys_t::reset() {
    if (state_)
        xkb_compose_state_reset(state_.get());
}

} // namespace app
