#include "ui/toolkit/program_icon.h"

#include "config/custom_build.h"

namespace app {

picture_t program_icon(const drawing_t& usual) {
    const picture_t picture = custom_picture("custom_icon");
    return picture.is_set() ? picture : to_picture(usual);
}

picture_t custom_picture(char_view_t name) {
    const auto custom = find_builtin_blob(name);
    return custom ? decode_picture({reinterpret_cast<const uint8_t*>(custom->data()), custom->size()})
                  : picture_t();
}

} // namespace app
