#pragma once

#include <string>

#include "base/bytes/encodings.h"
#include "base/system/clocks.h"
#include "base/test_desktop.h"
#include "security/two_factor.h"

// For tests only.
namespace app {

// Somebody's phone: it reads a QR code from the screen, and makes the codes.
struct authenticator_t {
    explicit authenticator_t(const test_desktop_t& desktop) {
        const std::string screen = desktop.path("screen.png");
        EXPECT_TRUE(eventually([&] { // the code may not be painted yet
            desktop.save_screenshot(screen);
            uri = desktop.run(
                {"sh", "-c", "zbarimg --quiet --raw -Sdisable -Sqrcode.enable " + screen + " || true"});
            return !uri.empty();
        }));
        const size_t start = uri.find("secret=") + 7;
        key = uri.substr(start, uri.find('&', start) - start);
    }
    std::string code(int64_t lead_s) const {
        const uint64_t time = wall_clock_us() + static_cast<uint64_t>(lead_s * 1'000'000);
        return totp_codes(base32_decode(blob_t(bytes_of(char_view_t(key)))), time).at(1).c_str();
    }
    std::string uri, key;
};

} // namespace app
