#pragma once

#include "input/input_injector.h"

namespace app {

// The user decides in this process's windows what the viewers may do. While it exists, none of them clicks or
// types there: not in menus and popups either. Nor does the user himself press what a viewer has just moved
// his pointer to.
class window_protection_t {
public:
    explicit window_protection_t(input_injector_t& injector);
    ~window_protection_t();
    window_protection_t(const window_protection_t&) = delete;
    window_protection_t& operator=(const window_protection_t&) = delete;

private:
    input_injector_t& injector_;
    unsigned long hooks_[2];
};

} // namespace app
