#include "ui/toolkit/window.h"

#include <gtest/gtest.h>
#include <gtk/gtk.h>

#include "ui/test_windows.h"
#include "ui/toolkit/label.h"

namespace app {
namespace {

// Counts a signal of all widgets.
class signal_count_t {
public:
    explicit signal_count_t(const char* signal)
        : signal_(g_signal_lookup(signal, GTK_TYPE_WIDGET)),
          hook_(g_signal_add_emission_hook(signal_, 0, &signal_count_t::count, this, nullptr)) {}
    ~signal_count_t() { g_signal_remove_emission_hook(signal_, hook_); }
    int value = 0;

private:
    static gboolean count(GSignalInvocationHint* /*hint*/, guint, const GValue*, gpointer self) {
        ++static_cast<signal_count_t*>(self)->value;
        return true;
    }
    const guint signal_;
    const gulong hook_;
};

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
