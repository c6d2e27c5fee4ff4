#pragma once

#include <optional>

#include "ui/toolkit/layout.h"
#include "ui/toolkit/toggle.h"

namespace app {

// A list of sections at the left, and beside it the one that is selected:
//
//   Settings       | Security
//   [] Interface   |------------------------
//   [] Security  < | ...
//
// A section is made when it is first shown, and then stays as it is.
class section_view_t : public row_t {
public:
    using make_t = callable_t<std::unique_ptr<widget_t>()>;

    explicit section_view_t(const string_t& title);
    ~section_view_t() override;

    void add(const string_t& title, const drawing_t& drawing, make_t make); // at the end; shows nothing yet
    void add_gap();                                                         // before the next one

    // Also the one that is selected already. An index that is none raises.
    void select(uint32_t index);
    std::optional<uint32_t> selected() const { return selected_; }
    void grab_focus() override; // for that one's title
    void on_select(callable_t<void()> selected) { on_select_ = std::move(selected); }

private:
    void show_in_list(const widget_t& item);

    class item_t;
    struct section_t {
        string_t title;
        make_t make;
        std::unique_ptr<item_t> item;
        std::unique_ptr<scroll_area_t> area = nullptr; // around what was made
    };

    radio_group_t group_;
    std::vector<section_t> sections_;
    std::optional<uint32_t> selected_;
    callable_t<void()> on_select_;
    column_t items_;
    label_t header_;
    column_t area_;
};

} // namespace app
