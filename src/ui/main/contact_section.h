#pragma once

#include "roster/neighbours.h"
#include "ui/roster/entries_view.h"
#include "ui/toolkit/icon_button.h"

namespace app {

shown_entry_t entry_of(const neighbour_t& neighbour);

// Some of the computers that the user knows, and all of them when he wants that:
//
//   Recent Sessions   Show all   [tiles] [list] [small tiles]
class contact_section_t final : public column_t {
public:
    // The first computers, at most so many: thousands would cost time, and are rarely looked at.
    using source_t = callable_t<std::vector<shown_entry_t>(size_t most)>;

    // `small_lines` of small tiles show at first.
    contact_section_t(const char* title, entry_place_t place, uint32_t small_lines, source_t source,
                      entry_actions_t& actions);
    void show(); // the computers have changed

private:
    void set_look(entry_look_t look);
    void show_all(bool on);
    void refresh();

    const uint32_t small_lines_;
    const source_t source_;
    entry_look_t look_ = entry_look_t::big_tiles;
    bool shows_all_ = false;
    radio_group_t looks_;
    row_t buttons_;
    text_link_t all_;
    label_t nobody_;
    entries_view_t view_;
};

} // namespace app
