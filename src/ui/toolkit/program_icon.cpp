#include "ui/toolkit/program_icon.h"

#include "config/custom_build.h"

namespace app {

picture_t program_icon(const drawing_t& usual) {
    const auto custom = find_builtin_blob("custom_icon");
    const picture_t picture =
        custom ? decode_picture({reinterpret_cast<const uint8_t*>(custom->data()), custom->size()})
               : picture_t();
    return picture.is_set() ? picture : to_picture(usual);
}

} // namespace app
