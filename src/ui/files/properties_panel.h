#pragma once

#include <vector>

#include "channels/files/file_system.h"
#include "ui/toolkit/dialog.h"
#include "ui/toolkit/progress.h"

namespace app {

// What files and folders are and how much is in them, in place of the list in which they are selected.
class properties_panel_t final : public dialog_t {
public:
    properties_panel_t(file_system_t& files, const std::vector<peer::file_info_t>& selection); // at least one

private:
    void on_sum(const files_sum_t& sum);

    label_t status_{"", wrapped};
    spinner_t spinner_;
    label_t size_;
    file_call_t measuring_;
};

} // namespace app
