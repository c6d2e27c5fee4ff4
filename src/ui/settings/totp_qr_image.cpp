/*
 * Writes the key and its names into an otpauth URI, encodes that as a QR code, and paints the
 * modules as opaque black or white squares. An encoding that fails gives an empty picture.
 */
#include "ui/settings/totp_qr_image.h"

#include <qrcodegen.h>

#include <algorithm>
#include <vector>

#include "base/text/format.h"
#include "base/text/percent.h"

namespace app {

picture_t totp_qr_image(char_view_t issuer, char_view_t account, char_view_t key, uint32_t scale) {
    const string_t name = percent_encode(issuer); // in both places: authenticators want them alike
    const string_t uri =
        string_format("otpauth://totp/%S:%S?secret=%S&issuer=%S", name, percent_encode(account), key, name);
    // Both buffers have the size for the largest version, since the encoder may choose any.
    std::vector<uint8_t> scratch(qrcodegen_BUFFER_LEN_MAX), code(qrcodegen_BUFFER_LEN_MAX);
    if (!qrcodegen_encodeText(uri.c_str(),
                              scratch.data(),
                              code.data(),
                              qrcodegen_Ecc_MEDIUM,
                              qrcodegen_VERSION_MIN,
                              qrcodegen_VERSION_MAX,
                              qrcodegen_Mask_AUTO,
                              true))
        return {};
    // A scale of 0 counts as 1, which also keeps the divisions below from dividing by zero.
    const int32_t pixels = static_cast<int32_t>(std::max(scale, 1u));
    // For example, 33 modules at scale 4 give 132 pixels a side, and pixels 4 to 7 all show module
    // 1.
    const int32_t side = qrcodegen_getSize(code.data()) * pixels;
    std::vector<uint8_t> rgba;
    rgba.reserve(static_cast<size_t>(side) * static_cast<size_t>(side) * 4);
    for (int32_t y = 0; y < side; ++y) {
        for (int32_t x = 0; x < side; ++x) {
            const uint8_t light = qrcodegen_getModule(code.data(), x / pixels, y / pixels) ? 0 : 255;
            rgba.insert(rgba.end(), {light, light, light, 255});
        }
    }
    return picture_t({side, side}, rgba.data(), side * 4);
}

} // namespace app
