#pragma once

#include "ui/toolkit/choice_box.h"
#include "ui/toolkit/dialog.h"
#include "ui/toolkit/entry.h"

namespace app {

// Asks which of the profiles is meant, how it is to be called, or both.
class profile_dialog_t final : public dialog_t {
public:
    struct question_t {
        string_t title;
        string_t confirm;     // on the button
        string_array_t names; // to choose from; with none, there is only the new name
        bool asks_for_name = true;
        callable_t<string_t(uint32_t chosen, const string_t& name)> apply; // "", or what is wrong with it
    };
    explicit profile_dialog_t(question_t question);
    void grab_focus() override;

private:
    void check();
    void confirm();

    const question_t question_;
    choice_box_t choice_;
    entry_t name_;
    label_t error_{"", {.color = rgb(128, 0, 0), .wraps = true}};
    button_t confirm_;
    button_t cancel_;
};

} // namespace app
