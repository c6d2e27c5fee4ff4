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

// Of a call for which the other user was asked, for as long as that computer has patience. Its network is
// fine.
inline constexpr end_reason_t no_answer{result_timeout, "no_answer", "monitor_unplugged", true};

// Every result has one. What failed for a trouble of this computer reads as that.
const end_reason_t& find_end_reason(result_t result, own_trouble_t trouble);

} // namespace app
