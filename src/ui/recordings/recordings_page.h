#pragma once

#include "channels/files/local_files.h"
#include "ui/files/file_panel.h"
#include "ui/main/page.h"
#include "ui/toolkit/button.h"

namespace app {

// The recordings of this user, to be played in this window.
class recordings_page_t final : public page_t {
public:
    explicit recordings_page_t(page_frame_t& frame);
    void on_shown() override;

private:
    void play(const string_t& name);

    page_frame_t& frame_;
    string_t chosen_; // the folder, as the settings had it
    local_files_t system_;
    file_panel_t files_;
    text_link_t settings_;
    button_t close_;
};

} // namespace app
