#pragma once

#include "ui/settings/controls.h"
#include "ui/settings/picture_preview.h"
#include "ui/toolkit/file_dialog.h"
#include "ui/toolkit/popup.h"

namespace app {

// What stands behind the desktop while somebody else sees it: the user's own picture, a colour or another
// picture.
class wallpaper_setting_t final : public row_t {
public:
    explicit wallpaper_setting_t(const settings_place_t& place);

private:
    enum mode_t : uint32_t { unchanged, color, picture };
    void show();

    watched_setting_t<uint32_t> mode_;
    watched_setting_t<color_t> color_;
    watched_setting_t<string_t> path_;
    setting_options_t<uint32_t> options_;
    button_t choose_;
    row_t colors_{{.spacing = 10}};
    std::vector<std::unique_ptr<color_swatch_t>> swatches_;
    color_swatch_t shown_color_;
    picture_preview_t preview_;
    file_dialog_t dialog_;
};

} // namespace app
