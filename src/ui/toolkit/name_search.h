#pragma once

#include <optional>

#include "ui/toolkit/widget.h"

// For the widgets of this folder only.
namespace app {

// Typed letters that lead to the next name that begins with them. After a pause, or where no name begins so,
// a letter begins another search: the same one again and again leads through all names that begin with it.
class name_search_t {
public:
    // Whether the key is a letter of a name. A space is one only within it.
    bool is_letter(const GdkEventKey* event) const;
    std::optional<uint32_t> find(const GdkEventKey* event, uint32_t cursor, uint32_t count,
                                 const callable_t<string_t(uint32_t row)>& name);

private:
    bool goes_on(const GdkEventKey* event) const;
    string_t typed_;
    uint32_t typed_at_ = 0;
};

} // namespace app
