#pragma once

#include <vector>

#include "channels/chat.h"
#include "ui/toolkit/bubble_list.h"

namespace app {

// What two people have said, each entry in a bubble. However much it holds, only the newest are laid out, and
// earlier ones when somebody scrolls up to them.
class conversation_t : public bubble_list_t {
public:
    conversation_t();
    void add(const std::vector<chat_history_t::entry_t>& entries);

private:
    using number_t = uint64_t; // in the history

    number_t first_before(number_t end) const;
    std::vector<bubble_t> bubbles(number_t begin, number_t end) const;
    void show_earlier();

    chat_history_t history_;
    number_t first_shown_ = 0; // up to its end
};

} // namespace app
