#pragma once

#include "ui/main/own_address.h"

namespace app {

// What a session's end looks like to its user.
struct end_reason_t {
    result_t result;
    const char* name; // its texts are "kl.dlg.closed.NAME.title" and ".message"; null: none of its own
    const char* drawing;
    bool may_retry = false; // it may be better at once
};

// Every result has one. What failed for a trouble of this computer reads as that.
const end_reason_t& find_end_reason(result_t result, own_trouble_t trouble);

} // namespace app
