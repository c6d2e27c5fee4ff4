#include "ui/toolkit/selection.h"

#include <algorithm>

namespace app {

void selection_t::clear() {
    const std::vector<selectable_t*> members = members_;
    for (selectable_t* const member : members)
        member->select(false, false);
}

void selectable_t::select(bool on, bool no_others) {
    if (on && no_others)
        selection_.clear();
    is_selected_ = on;
    auto& members = selection_.members_;
    if (!on)
        std::erase(members, this);
    else if (std::ranges::find(members, this) == members.end())
        members.push_back(this);
    on_selected(on);
}

void selectable_t::select_by_mouse(uint32_t button, bool with_control) {
    switch (button) {
    case 1:
        return with_control ? select(!is_selected_, false) : select(true, true);
    case 3:
        return select(true, !is_selected_); // a menu for all that are selected follows
    default:
        return select(false, true);
    }
}

} // namespace app
