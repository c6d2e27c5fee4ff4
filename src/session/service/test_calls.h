#pragma once

#include "session/service/test_session.h"

// For tests only: what the people at both ends of a session do, and their windows for them.
namespace app {

// Who sits at the screen, until the end of a test.
class test_screen_t {
public:
    explicit test_screen_t(const login_session_t& session) { login_session_set(session); }
    ~test_screen_t() { login_session_set(own_login_session()); }
};

inline void prove(test_process_t& frontend, const local::login_question_t& question, const char* password,
                  bool remember = false) {
    local::login_answer_t answer;
    answer.answer = peer::password_digests_t(password, question.salts).prove(question.context).to_blob();
    answer.remember = remember;
    frontend.send(answer);
}

// What the viewer's user does when he is asked.
inline ref_ptr<local::login_question_t> type_password(test_process_t& frontend, const char* password,
                                                      bool remember = false) {
    const auto question = frontend.receive<local::login_question_t>();
    if (question)
        prove(frontend, *question, password, remember);
    return question;
}

inline void show_token(test_process_t& frontend, peer::login_kind_t kind, const blob_t& token) {
    const auto question = frontend.receive<local::login_question_t>();
    ASSERT_TRUE(question);
    local::login_answer_t answer;
    answer.answer = peer::prove_token(kind, token, question->context).to_blob();
    frontend.send(answer);
}

inline void accept(test_process_t& backend, std::initializer_list<permission_id_t> granted = {}) {
    local::permissions_t permissions;
    permissions.reason = local::permissions_t::reason_t::accepted;
    for (const permission_id_t id : granted) {
        permissions.profile.values[id] = permission_value_t::on;
        permissions.states[id].set_allowed(true);
    }
    backend.send(permissions);
}

// From the admission until both windows work.
inline ref_ptr<local::admission_t> begin(test_process_t& frontend, test_process_t& backend) {
    const auto admission = backend.receive<local::admission_t>();
    local::backend_ready_t ready;
    ready.program = peer::own_version_record();
    backend.send(ready);
    return frontend.receive<local::session_start_t>() ? admission : nullptr;
}

// Both ends of a session that goes by the password "secret".
struct proven_session_t {
    proven_session_t(test_service_t& alice, test_service_t& bob) {
        EXPECT_TRUE(access_password_set(bob.settings(), "secret"));
        frontend = alice.call(bob);
        backend = bob.next_process();
        type_password(*frontend, "secret");
        EXPECT_TRUE(begin(*frontend, *backend));
    }
    test_process_ptr_t frontend, backend;
};

// Of one that the host's user has accepted.
struct accepted_session_t {
    accepted_session_t(test_service_t& alice, test_service_t& bob,
                       std::initializer_list<permission_id_t> granted = {})
        : frontend(alice.call(bob)), backend(bob.next_process()) {
        accept(*backend, granted);
        EXPECT_TRUE(begin(*frontend, *backend));
    }
    test_process_ptr_t frontend, backend;
};

inline void send_forward(test_process_t& from, std::string bytes, uint8_t channel = 5) {
    local::session_forward_t forward;
    forward.record = blob_t(bytes_of(bytes));
    forward.channel = channel;
    from.send(forward);
}
inline std::string receive_forward(test_process_t& at, uint32_t ms = enough_time) {
    const auto forward = at.receive<local::session_forward_t>(ms);
    return forward ? std::string(text_of(forward->record)) : "nothing";
}

} // namespace app
