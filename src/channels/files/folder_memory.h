#pragma once

#include "feature/peer_choices.h"

namespace app {

// In which folder and order a viewer has left the files of his computer, or of the other one.
class folder_memory_t {
public:
    folder_memory_t(peer_choices_t& choices, bool is_here);

    string_t folder() const; // "": none
    uint32_t order() const { return order_.get(); }
    void set(const string_t& folder, uint32_t order);

private:
    peer_setting_t<string_t> folder_;
    peer_setting_t<uint32_t> order_;
};

} // namespace app
