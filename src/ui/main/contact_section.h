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
    // How many lines of small tiles show at first.
    contact_section_t(const char* title, entry_place_t place, uint32_t small_lines, entry_actions_t& actions);
    void show(std::vector<shown_entry_t> entries);

private:
    void set_look(entry_look_t look);
    void show_all(bool on);
    void refresh();

    const uint32_t small_lines_;
    entry_look_t look_ = entry_look_t::big_tiles;
    bool shows_all_ = false;
    std::vector<shown_entry_t> entries_;
    radio_group_t looks_;
    row_t buttons_;
    text_link_t all_;
    entries_view_t view_;
};

} // namespace app
