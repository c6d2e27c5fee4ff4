#pragma once

#include "ui/toolkit/gtk_types.h"

namespace app {

// Beside widget_t: a field for text. An input method may still hold a part of what shows there already: of a
// Korean word, that is the last syllable until the next key.
class composed_t {
public:
    virtual void finish_input() = 0; // takes it into the text

protected:
    ~composed_t() = default;
};

// For the widgets of this folder only.
void set_composed(GtkWidget* field, composed_t* by);
void finish_composed(GtkWidget* beside); // in the field that has the focus in the same window

} // namespace app
