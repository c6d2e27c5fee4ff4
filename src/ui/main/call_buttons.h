#pragma once

#include "config/setting.h"
#include "ui/application.h"
#include "ui/toolkit/layout.h"

namespace app {

// Other ways to call a computer than to see it, as small buttons beside "Connect". Each is a row of the table
// in call_buttons.cpp.
class call_buttons_t final : public row_t {
public:
    enum class place_t { page, bar };
    // The call gets the channels that such a session has.
    call_buttons_t(application_t& application, place_t place, callable_t<void(uint32_t channels)> call);
    void refresh(); // which of them can be used
    static bool can_use_vpn(const application_t& application);

private:
    struct button_t {
        size_t row;
        std::unique_ptr<widget_t> widget;
    };
    application_t& application_;
    std::vector<button_t> buttons_;
};

} // namespace app
