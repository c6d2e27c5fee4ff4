#pragma once

#include "ui/settings/controls.h"
#include "ui/toolkit/file_dialog.h"

namespace app {

// Where files of one kind are stored: in the usual folder, in one that the user chooses, or perhaps nowhere.
class folder_setting_t final : public column_t {
public:
    struct style_t {
        const char* choice_key; // the numbers below
        const char* folder_key;
        string_t usual_folder;
        string_t nowhere = {}; // the texts of the options; without one there is no such option
        string_t usual = {};
        string_t custom = {};
        const char* choose = "kl.cfg.priv.button.choose";
    };
    folder_setting_t(const settings_place_t& place, const style_t& style);

private:
    enum choice_t : uint32_t { nowhere, usual, custom };
    void show();
    void ask();
    void take(const string_t& folder);
    string_t folder() const;

    const settings_place_t place_;
    const string_t usual_folder_;
    watched_setting_t<uint32_t> choice_;
    watched_setting_t<string_t> folder_;
    radio_group_t group_;
    radio_option_t nowhere_, usual_, custom_;
    button_t choose_;
    text_link_t path_;
    file_dialog_t dialog_;
};

} // namespace app
