#pragma once

#include "channels/files/file_job.h"
#include "ui/toolkit/dialog.h"

namespace app {

struct file_question_t {
    callable_t<void(file_choice_t choice, bool for_all)> answer;
    callable_t<void()> cancel; // the whole transfer
};

// What a transfer asks about one of its items: whether to delete it, to replace a file, or to copy a folder
// into another. The focus is on "Cancel".
std::unique_ptr<dialog_t> file_question_dialog(const peer::transfer_t& transfer, file_question_t question);

} // namespace app
