#include "ui/toolkit/window.h"

#include <gtest/gtest.h>

#include "ui/test_windows.h"
#include "ui/toolkit/label.h"
#include "ui/toolkit/test_signals.h"

namespace app {
namespace {

TEST(window, draws_nothing_before_it_has_its_place) {
    test_windows();
    window_t window({.title = "test", .size = {300, 200}}, label("text"));
    for (int i = 0; i < 3; ++i) {
        signal_count_t mapped("map-event"), drawn("expose-event");
        window.show();
        while (mapped.value == 0) {
            EXPECT_EQ(drawn.value, 0);
            gtk_main_iteration();
        }
        while (drawn.value == 0)
            gtk_main_iteration();
        window.hide();
    }
}

} // namespace
} // namespace app
