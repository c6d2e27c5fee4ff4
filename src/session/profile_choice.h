#pragma once

#include <cstdint>

#include "base/bytes/record_io.h"
#include "security/permission_profile.h"

namespace app {

// Which permission profile a viewer is let in with, and how it came to that.
struct profile_choice_t {
    enum class kind_t : int32_t {
        empty = -1,
        plain, // the user at the screen has let him in, with what that user ticked
        named, // the profile whose password he knew, or the default one
        whole, // what he had before
    };

    kind_t kind = kind_t::empty;
    string_t name = {};                                    // of a plain or named one
    permission_profile_t profile = permission_profile_t(); // of a whole one

    void fields(record_io_t& io); // a profile that doesn't parse grants nothing
    friend bool operator==(const profile_choice_t&, const profile_choice_t&) = default;
};

// The form in which settings hold it.
string_t profile_choice_to_text(const profile_choice_t& choice);
profile_choice_t profile_choice_from_text(char_view_t text); // an empty one for any other text

// What counts where nothing names a profile. Raises an invalid_state_exception_t where none is enabled.
profile_choice_t profile_choice_default(config_store_t& store);

} // namespace app
