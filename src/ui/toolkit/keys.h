#pragma once

#include <cstdint>

#include "ui/toolkit/gtk_types.h"

// For the widgets of this folder only.
namespace app {

// What counts as a key for a widget: one that goes down and up there. A key that is held down goes down again
// and again, also where the focus has moved meanwhile: it must not confirm a dialog that it opened itself.
class key_click_t {
public:
    key_click_t();
    void press(const GdkEventKey* event);
    void press_current(); // the key that GTK is handling, for "activate": an input method hasn't taken it
    bool release(const GdkEventKey* event); // whether it went down here
    void forget() { key_ = 0; }             // when the focus goes

private:
    uint32_t key_ = 0;
};

int current_event_type();                   // of what GTK is handling, or GDK_NOTHING
bool is_key_handled();                      // one that goes down, at this moment
bool is_repeated(const GdkEventKey* event); // the press that is being handled
bool is_return(uint32_t key);               // that of the keypad, too
// Control with this small letter, also where the layout has others, as Russian.
bool is_control_with(const GdkEventKey* event, uint32_t letter);

} // namespace app
