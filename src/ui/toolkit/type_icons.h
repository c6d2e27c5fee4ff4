#pragma once

#include "channels/files/records.h"
#include "desktop/picture.h"

namespace app {

// The desktop's pictures for types of files, or one of our own where it has none. The size is that at 96 dpi:
// on a denser screen a picture has more pixels. Hidden ones are half transparent.
picture_t file_type_icon(const peer::file_info_t& entry, int32_t size); // by its name alone
picture_t folder_icon(int32_t size);
picture_t text_file_icon(int32_t size);

} // namespace app
