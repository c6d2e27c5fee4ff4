#pragma once

#include "ui/toolkit/control.h"

namespace app {

// How far something has been played: a thin line. Where it is clicked, it wants to go on. The
// arrow keys lead it on and back.
//
//   =========-------                              played, and on the way to an aim
class time_line_t final : public control_t {
public:
    explicit time_line_t(callable_t<void(double place)> chosen); // 0 is its beginning, 1 its end
    void set(double played, double aim);                         // in the same way

private:
    void click() override;
    bool on_arrow(GdkEventKey* event);
    void draw(cairo_t* to, extent_t size) override;

    const callable_t<void(double)> chosen_;
    double played_ = 0, aim_ = 0;
};

} // namespace app
