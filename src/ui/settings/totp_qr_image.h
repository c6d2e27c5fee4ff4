#pragma once

#include "desktop/picture.h"

namespace app {

// What an authenticator reads from the screen to learn a key: its URI, as a QR code. The key is in base32,
// and each module of the code has `scale` pixels. None where the text is too long for a code.
picture_t totp_qr_image(char_view_t issuer, char_view_t account, char_view_t key, uint32_t scale);

} // namespace app
