#pragma once

#include "ui/toolkit/widget.h"

namespace app {

// What screen readers call a field that no label stands beside; see label_t::describe() for all others.
void name_field(const widget_t& field, const string_t& name);

} // namespace app
