#pragma once

#include "ui/settings/folder_setting.h"
#include "ui/settings/frame_setting.h"
#include "ui/settings/picture_preview.h"
#include "ui/settings/picture_setting.h"

namespace app {

// How this user shows himself to others, and what is kept of his sessions.
class privacy_page_t final : public settings_page_t {
public:
    explicit privacy_page_t(const settings_place_t& place);
    bool is_changed() const override { return frame_.is_changed(); }

private:
    void show_preview();

    setting_options_t<uint32_t> name_kind_;
    watched_setting_t<uint32_t> shown_name_; // which the entry uses, also when it goes
    setting_entry_t<string_t> name_;
    picture_setting_t picture_;
    setting_options_t<uint32_t> preview_;
    watched_setting_t<uint32_t> previewed_;
    picture_preview_t preview_picture_;
    folder_setting_t screenshots_;
    folder_setting_t chat_;
    frame_setting_t frame_;
};

} // namespace app
