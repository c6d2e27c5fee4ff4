#pragma once

#include <cstdint>

#include "feature/records.h"
#include "net/endpoint.h"
#include "protocol/auth.h"
#include "protocol/packet.h"
#include "protocol/peer/capabilities.h"
#include "protocol/peer/feature_state.h"
#include "protocol/peer/records.h"
#include "session/connection_trace.h"
#include "session/profile_choice.h"

// What a service and its process for one session tell each other: the viewer's frontend, or the host's
// backend. docs/session.md shows the whole conversation. What frontend and backend say to each other goes
// through session_channel_t.
//
//   frontend:  ipc 0 >   < 12 host    < 9 question    > 10, 81 answers    < 1 session runs
//   backend:   < 2 visitor    > 44 accepted    < 13 admission    > 1 ready
//   both:      < 16 route    11 end
namespace local {

using namespace base;

// Both ways. The session is over, and this is why: the other side hears the same.
struct end_t : packet_class_t<end_t, 11, 0> {
    result_t result;

    end_t() = default;
    explicit end_t(result_t its_result) : result(its_result) {}
    void fields(record_io_t& io) override { io.result(result); }
};

// What the line between the computers takes, after each change.
struct line_t : packet_class_t<line_t, 5, 0> {
    // The backend lets the screen wait meanwhile. The frontend hears so when the other computer has been
    // silent for seconds, and tells its user.
    bool is_full = false;
    // The channels that may queue more, a bit each. Whoever has much to send stops when his own is none of
    // them.
    uint16_t room = UINT16_MAX;

    line_t() = default;
    explicit line_t(bool its_state, uint16_t its_room = UINT16_MAX) : is_full(its_state), room(its_room) {}
    void fields(record_io_t& io) override { io.boolean(is_full).u16(room); }
};

// What the services tell each other by a peer::notice_t, to the process whom it concerns, or from it.
struct notice_t : packet_class_t<notice_t, 23, 0> {
    peer::notice_kind_t kind = peer::notice_kind_t::switch_sides;
    string_t user;
    string_t password_or_domain;
    uint32_t flags = 0;

    notice_t() = default;
    explicit notice_t(peer::notice_kind_t its_kind, const string_t& its_user = {},
                      const string_t& its_other = {})
        : kind(its_kind), user(its_user), password_or_domain(its_other) {}
    void fields(record_io_t& io) override { io.u8(kind).string(user, password_or_domain).u32(flags); }
};

// --- The service to the frontend.

// The other computer is there. Whether it lets the user in shows later.
struct host_t : packet_class_t<host_t, 12, 0> {
    person_t host;
    peer::version_record_t program;

    void fields(record_io_t& io) override { io.record(host, program); }
};

// The other computer wants a proof, or a code. Each new question follows a wrong answer, or a right one that
// isn't enough. The session may also begin without an answer, when the user over there accepts.
struct login_question_t : packet_class_t<login_question_t, 9, 0> {
    enum class kind_t : uint8_t {
        login, // answered by login_answer_t. Without salts there is no password that could be asked for.
        code,  // answered by code_answer_t
    };

    kind_t kind = kind_t::login;
    blob_t context; // for login_proof(): see protocol/auth.h
    blob_t salts;
    // Under both of them tokens are kept: show none to another computer. Most are good only from this one.
    blob_t host_fingerprint, viewer_fingerprint;
    uint32_t host_id = 0; // as the relay says; 0 where it hasn't led there
    bool may_remember = false;
    uint32_t flags = 0; // peer::login_question_t::flags_t: whether a user over there is asked, or could be

    void fields(record_io_t& io) override {
        io.u8(kind).blob(context, salts, host_fingerprint, viewer_fingerprint);
        io.u32(host_id).boolean(may_remember).u32(flags);
    }
};

// A secret to keep for the next login, under both fingerprints of the question.
struct keep_token_t : packet_class_t<keep_token_t, 21, 0> {
    peer::login_kind_t kind = peer::login_kind_t::remembered;
    // restart:     the token itself
    // remembered:  the salt of the password that was right (16 bytes), then the seed for remember_token()
    blob_t token;

    void fields(record_io_t& io) override { io.u8(kind).blob(token); }
};

// The user is in: the screen, and all else that session_channel_t brings, comes now.
struct session_start_t : packet_class_t<session_start_t, 1, 0> {
    peer::version_record_t program; // what the host can do at this moment
    uint32_t channel_mask = 0;      // what the session is for: see peer::session_channel_bit_t
    // What the user here copies stays with him, until he chooses otherwise: all of it, or only files.
    bool keeps_clipboard = false, keeps_copied_files = false;

    void fields(record_io_t& io) override {
        io.record(program).u32(channel_mask).boolean(keeps_clipboard, keeps_copied_files);
    }
};

// --- The frontend to the service.

struct login_answer_t : packet_class_t<login_answer_t, 10, 0> {
    blob_t answer; // of login_proofs_t::to_blob()
    bool remember = false;

    void fields(record_io_t& io) override { io.blob(answer).boolean(remember); }
};

struct code_answer_t : packet_class_t<code_answer_t, 81, 0> {
    string_t code;

    void fields(record_io_t& io) override { io.string(code); }
};

// The restart of the other computer: give_token, whose answer is a keep_token_t, then restart or
// force_restart, or forget_token. Back come restarts, not_allowed or failed.
struct restart_t : packet_class_t<restart_t, 30, 0> {
    peer::restart_step_t step = peer::restart_step_t::give_token;

    restart_t() = default;
    explicit restart_t(peer::restart_step_t its_step) : step(its_step) {}
    void fields(record_io_t& io) override { io.u32(step); }
};

// --- The service to the backend.

// The first record of each session: who wants in.
struct visitor_t : packet_class_t<visitor_t, 2, 0> {
    person_t viewer;
    peer::version_record_t program;
    vorlix::endpoint_t address; // of his computer, when it is known
    uint32_t channel_mask = 0;
    bool is_scam = false;  // the relay warns of him
    bool is_asked = false; // the user decides; else the admission follows at once
    uint32_t service_rights =
        0; // that this computer can give thanks to its service: a bit each, by permission

    void fields(record_io_t& io) override;
};

// He is in: start the session, and answer with backend_ready_t. Any open question is settled.
struct admission_t : packet_class_t<admission_t, 13, 0> {
    app::connection_trace_kind way = app::connection_trace_kind::user;
    uint32_t channel_mask = 0;
    app::profile_choice_t profile; // a plain one: what the user has just ticked

    void fields(record_io_t& io) override { io.u8(way).u32(channel_mask).record(profile); }
};

// --- The backend to the service.

struct backend_ready_t : packet_class_t<backend_ready_t, 1, 0> {
    peer::version_record_t program; // what this computer can do at this moment
    string_t name = "-";            // of the user here: the viewer learns whom he sees
    blob_t picture;

    void fields(record_io_t& io) override { io.record(program).string(name).blob(picture); }
};

// What the viewer may do. The service keeps the newest one: if the backend dies, the next goes on with it.
struct permissions_t : packet_class_t<permissions_t, 44, 0> {
    enum class reason_t : uint8_t {
        changed = 0,
        accepted = 1, // the user lets the viewer in, with this
        asked = 2,    // he is being asked, and has granted nothing
        restored = 3, // the service, before local 13, to the backend that takes the place of a dead one
    };

    reason_t reason = reason_t::changed;
    app::permission_profile_t profile;
    app::permission_map_t<peer::feature_state_t> states;

    void fields(record_io_t& io) override;
};

} // namespace local
