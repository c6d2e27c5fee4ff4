#pragma once

#include "base/names.h"
#include "base/text/string.h"
#include "ui/toolkit/gtk_types.h"

// For the widgets of this folder only.
namespace app {

// The library that gives GTK's widgets GL. It is looked for when the first of them is made, and stays.
struct gl_library_t {
    string_t error;           // why there is none
    bool is_software = false; // there is no graphics card behind it

    struct config_t;
    struct context_t;
    struct drawable_t;
    config_t* config = nullptr;
    int (*set_capability)(GtkWidget*, config_t*, context_t* shares_with, int is_direct, int render_type);
    context_t* (*context_of)(GtkWidget*);
    int (*is_direct)(context_t*); // else each picture travels to the X server as GL's commands do
    drawable_t* (*drawable_of)(GtkWidget*);
    int (*begin)(drawable_t*, context_t*);
    void (*end)(drawable_t*);
    void (*swap_buffers)(drawable_t*);
};
const gl_library_t& gl_library();

} // namespace app
