#pragma once

#include "session/viewer/session.h"

namespace app {

// What the window calls the other computer of a session: decided here alone.
struct computer_name_t {
    string_t address; // in the address field, by which the user can call it; "" while there is none
    string_t title;   // in the tab and in questions: the name that he has given it, else its address
};
computer_name_t computer_name(const session_t& session);

string_t readable_address(const string_t& address); // an ID in groups: people read it out to others

} // namespace app
