#pragma once

#include "base/errors/result.h"
#include "base/names.h"

namespace app {

// What a session's end looks like to its user.
struct end_reason_t {
    result_t result;
    const char* name; // its texts are "kl.dlg.closed.NAME.title" and ".message"; null: none of its own
    const char* drawing;
    bool may_retry = false; // it may be better at once
};

// Every result has one. Without a network, whatever failed for want of it reads as that.
const end_reason_t& find_end_reason(result_t result, bool has_network);

} // namespace app
