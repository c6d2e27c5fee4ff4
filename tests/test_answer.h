#pragma once

#include <gtest/gtest.h>

#include <string>

#include "base/system/clocks.h"
#include "base/test_desktop.h"

// For tests only.
namespace app {

// Writes into the field of a dialog that has come unasked, until that takes it: not before there has been no
// key for half a second, on a busy machine later.
template <class Condition>
void answer(test_desktop_t& desktop, const std::string& text, Condition is_taken) {
    EXPECT_TRUE(eventually([&] {
        sleep_ms(700);
        if (is_taken()) // late: what is asked next wants another answer
            return true;
        desktop.press("ctrl+a");
        desktop.type(text);
        desktop.press("Return");
        for (int wait = 0; wait < 50 && !is_taken(); ++wait)
            sleep_ms(100);
        return is_taken();
    }));
}

} // namespace app
