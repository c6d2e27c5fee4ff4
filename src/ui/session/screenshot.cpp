#include "ui/session/screenshot.h"

#include <vector>

#include "base/files/directories.h"
#include "base/files/file.h"
#include "base/files/file_system.h"
#include "base/files/paths.h"
#include "base/system/dates.h"
#include "desktop/picture.h"

namespace app {

string_t screenshot_path(const config_store_t& settings) {
    constexpr uint32_t custom_folder = 2;
    string_t name = "Kelvane " + time_stamp_ms() + ".png";
    name.replace_char(':', '-'); // other systems take no colon
    const string_t folder = settings.read_text("kl.privacy.scrshot.path");
    const bool is_custom = settings.read_uint32("kl.privacy.scrshot.path_cfg").value_or(1) == custom_folder;
    return is_custom && !folder.is_empty() ? path_join(folder, name) : pictures_path({}, name);
}

bool save_screenshot(const surface_t& picture, const string_t& path) {
    std::vector<uint8_t> rgba;
    rgba.reserve(size_t{4} * picture.width() * picture.height());
    for (int32_t y = 0; y < picture.height(); ++y) {
        for (int32_t x = 0; x < picture.width(); ++x) {
            const uint8_t* const pixel = picture.pixel(x, y); // blue comes first
            rgba.insert(rgba.end(), {pixel[2], pixel[1], pixel[0], 255});
        }
    }
    const blob_t png = picture_t(picture.size(), rgba.data(), 4 * picture.width()).to_png();
    file_t file(path, file_access_t::read_write, file_creation_t::truncate, 0600);
    if (!file.is_open())
        return false;
    const bool is_whole = !png.is_empty() && file.write({png.data(), png.size()}) == png.size();
    if (!is_whole)
        (void)file_remove(path);
    return is_whole;
}

} // namespace app
