#pragma once

#include "ui/roster/entry_face.h"
#include "ui/toolkit/button.h"

namespace app {

// Titles above rows of computers, in line with their columns. A click sorts by one of them.
class sort_titles_t : public row_t {
public:
    sort_titles_t(const entry_face_t& rows,
                  callable_t<void(uint32_t key)> clicked); // see vorlix::roster_place_t
    void show_order(uint32_t key, bool is_descending);     // by an arrow

private:
    struct title_t {
        uint32_t key;
        std::unique_ptr<button_t> button;
    };
    std::vector<title_t> titles_;
};

} // namespace app
