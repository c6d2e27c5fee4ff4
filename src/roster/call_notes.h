#pragma once

#include <memory>

#include "feature/session_feature.h"
#include "roster/contacts.h"

namespace app {

// Enters each call among the user's contacts, once the other computer has answered, and knows how he calls
// it. A viewer's.
class call_notes_t final : public session_feature_t {
public:
    call_notes_t(feature_session_t& session, std::shared_ptr<contacts_t> contacts);

    // The name that he has given it; "" for none. On the thread of the windows.
    string_t name() const;

private:
    void on_stage(stage_t stage, result_t reason) override;

    feature_session_t& session_;
    const std::shared_ptr<contacts_t> contacts_; // of all sessions, on the thread of the windows
    msg_port_t ui_;
};

} // namespace app
