#pragma once

#include <cstdint>

#include "base/containers/array.h"
#include "protocol/packet.h"
#include "protocol/peer/capabilities.h"
#include "protocol/peer/feature_state.h"

// The records that the two ends of a session exchange. The host is the computer that is seen, the viewer the
// one that sees it. Their services speak with each other until the viewer is let in; then the host's backend
// and the viewer's frontend do, and the services carry what they say.
//
// The records of a feature lie with it: those of the picture in display/.
namespace peer {

// Each record has its channel in the channel stream: the lower the number, the sooner it leaves. All of one
// channel arrive in the order in which they were sent.
class record_t : public packet_t {
public:
    virtual uint8_t channel() const = 0;

protected:
    using packet_t::packet_t;
};

template <class Self, uint8_t type, uint8_t channel_number>
class record_class_t : public packet_class_t<Self, type, packet_info_t::no_revision, record_t> {
public:
    uint8_t channel() const override { return channel_number; }
};

// From service to service, before and beside the session itself.

// The viewer asks for a session.
struct request_t : record_class_t<request_t, 0, 3> {
    uint32_t lowest_version = 1;
    uint32_t highest_version = 4;
    string_t address = "-"; // under which the viewer is known: his alias or his ID
    string_t name = "-";
    blob_t picture;
    array_t<uint32_t> numbers; // of the versions that it speaks between these; without any, all
    uint8_t flag = 0;          // nothing uses it
    version_record_t program = basic_version_record();
    string_t text; // nor this
    uint32_t viewer_id = 0;
    uint32_t channel_mask = 61;

    void fields(record_io_t& io) override;
};

struct welcome_t : record_class_t<welcome_t, 1, 3> {
    uint32_t version = 0;
    uint32_t host_id = 0;
    string_t address = "-";
    string_t name = "-";
    blob_t picture;
    version_record_t program = basic_version_record();

    void fields(record_io_t& io) override;
};

struct end_t : record_class_t<end_t, 2, 3> {
    result_t result;

    void fields(record_io_t& io) override { io.result(result); }
};

// protocol/auth.h tells how a login goes.
struct login_question_t : record_class_t<login_question_t, 3, 3> {
    enum flags_t : uint32_t {
        user_may_accept = 1,
        user_could_accept = 4, // if the program's window were open there
        user_could_accept_here = 8,
    };

    blob_t random;
    blob_t salts;
    bool may_remember = false;
    uint32_t flags = user_may_accept;

    void fields(record_io_t& io) override;
};

struct login_answer_t : record_class_t<login_answer_t, 4, 3> {
    blob_t answer;
    bool remember = false;

    void fields(record_io_t& io) override;
};

struct code_question_t : record_class_t<code_question_t, 74, 3> {
    void fields(record_io_t& /*io*/) override {}
};

struct code_answer_t : record_class_t<code_answer_t, 75, 3> {
    uint64_t number = 0;
    string_t code;

    void fields(record_io_t& io) override { io.u64(number).string(code); }
};

// What the viewer makes the token from that lets him in without the password next time.
struct remember_login_t : record_class_t<remember_login_t, 26, 3> {
    blob_t salt_and_seed;
    uint32_t number = 0;

    void fields(record_io_t& io) override { io.blob(salt_and_seed).u32(number); }
};

enum class notice_kind_t : uint8_t {
    switch_sides = 1,
    display_restarts = 2,
    display_is_back = 3,
    go_on = 4,
    elevate = 5, // the viewer wants more rights for the program there: its user decides
    switch_back = 7,
    elevate_as = 8, // the same by the name and password of one who has them
    elevation_failed = 9,
    elevation_denied = 10,
    wrong_credentials = 11,
    cannot_capture = 12,
    can_capture = 13,
    accounts = 14,       // whose login sessions there are: the viewer chooses
    choose_account = 15, // by name and domain
};

struct notice_t : record_class_t<notice_t, 24, 3> {
    enum flags_t : uint32_t {
        is_console = 1,     // of choose_account: who sits there, whatever his name
        waits_for_user = 4, // of display_restarts: he has to agree first
    };

    notice_kind_t kind = notice_kind_t::switch_sides;
    string_t user;
    string_t password_or_domain;
    uint32_t flags = 0;
    uint32_t number = 0;
    array_t<string_t> accounts;

    void fields(record_io_t& io) override;
};

// The restart of the host's computer, after which the viewer comes back.
enum class restart_step_t : uint32_t {
    give_token = 1,
    restart = 2,
    force_restart = 3,
    token = 5, // in the record's blob
    restarts = 6,
    not_allowed = 7,
    failed = 8,
    no_way_back = 9, // for this viewer, as some hosts say
    forget_token = 10,
};

struct restart_t : record_class_t<restart_t, 31, 3> {
    static constexpr uint32_t has_failed = 2; // without it, other viewers say that it isn't allowed

    restart_step_t step = restart_step_t::give_token;
    blob_t token;
    uint32_t reason = 0;

    void fields(record_io_t& io) override { io.u32(step).optional_blob(token).u32(reason); }
};

// The host, once the viewer is in.
struct version_t : record_class_t<version_t, 32, 3> {
    version_record_t program;

    void fields(record_io_t& io) override;
};

// From the host's backend to the viewer's frontend.

struct permission_t : record_class_t<permission_t, 6, 0> {
    uint32_t feature = 0; // the right's code: see security/rights.cpp
    feature_state_t state;

    void fields(record_io_t& io) override;
};

struct monitor_info_t {
    bool is_primary = false;
    int32_t x = 0, y = 0, width = 0, height = 0;
    uint32_t scale_x = 0, scale_y = 0; // in millionths; 0 where the host doesn't tell them

    friend bool operator==(const monitor_info_t&, const monitor_info_t&) = default;
};

// The records of the screen carry the number that they have in its stream.

struct monitors_t : record_class_t<monitors_t, 8, 3> {
    uint8_t number = 0;
    array_t<monitor_info_t> monitors;

    void fields(record_io_t& io) override;
    uint8_t* sub_id_field() override { return &number; }
};

struct format_t : record_class_t<format_t, 10, 3> { // what the next pictures are of
    uint8_t monitor = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint8_t number = 0;

    void fields(record_io_t& io) override { io.u8(monitor).u32(width, height).u8(number); }
    uint8_t* sub_id_field() override { return &number; }
};

struct stream_control_t : record_class_t<stream_control_t, 67, 3> {
    enum flags_t : uint64_t {
        reset = 1,
        disable = 2,
        enable = 4,
        // From the host: the viewer may tell which pictures he has shown. Then such a record with this flag
        // comes back for each, with the picture's number. Who doesn't know the flag leaves it alone.
        shown = 8,
    };
    static constexpr uint8_t screen = 0, sound = 2;

    uint8_t stream = screen;
    uint8_t number = 0;
    uint64_t flags = 0;

    uint8_t channel() const override { return stream == sound ? 1 : 3; }
    void fields(record_io_t& io) override { io.u8(stream, number).u64(flags); }
    uint8_t* sub_id_field() override { return &number; }
};

struct monitor_t : record_class_t<monitor_t, 73, 3> { // the one with the active window
    int8_t index = -1;

    void fields(record_io_t& io) override { io.u8(index); }
};

struct pointer_place_t : record_class_t<pointer_place_t, 19, 1> {
    int32_t x = 0, y = 0; // in pixels of the picture
    bool is_idle = false; // the host's user hasn't touched his devices for a moment

    void fields(record_io_t& io) override { io.varint(x, y).boolean(is_idle); }
};

struct input_trouble_t : record_class_t<input_trouble_t, 28, 1> {
    enum code_t : uint32_t {
        pointer_refused = 2,
        pointer_works = 4,
        click_refused_again = 8,
        click_refused = 10,
        key_refused = 16,
    };
    uint32_t code = 0;

    void fields(record_io_t& io) override { io.u32(code); }
};

struct keyboard_layout_t : record_class_t<keyboard_layout_t, 29, 1> {
    bool is_known = true;
    uint32_t layout = 0;

    void fields(record_io_t& io) override;
};

struct option_t : record_class_t<option_t, 20, 1> {
    static constexpr uint8_t place_option = 2, dark_screen = 4;

    uint8_t option = 0;
    bool is_on = false;
    int32_t x = 0, y = 0; // of place_option

    uint8_t channel() const override { return option == place_option ? 3 : 1; }
    void fields(record_io_t& io) override;
};

struct command_result_t : record_class_t<command_result_t, 63, 3> {
    enum status_t : uint8_t { done, failed, forbidden, unsupported };

    uint8_t command = 0; // both are the command's own
    int32_t argument = 0;
    uint8_t status = 0;

    void fields(record_io_t& io) override { io.u8(command).u32(argument).u8(status); }
};

// From the viewer's frontend to the host's backend. Those of the input carry a number, too.

struct command_t : record_class_t<command_t, 7, 0> {
    uint8_t command = 0;
    int32_t argument = 0;

    void fields(record_io_t& io) override { io.u8(command).u32(argument); }
};

struct monitor_choice_t : record_class_t<monitor_choice_t, 9, 0> {
    uint8_t index = 0;

    void fields(record_io_t& io) override { io.u8(index); }
};

struct virtual_key_t : record_class_t<virtual_key_t, 14, 1> {
    enum flags_t : uint8_t { extended = 1, caps_lock = 2, num_lock = 4, scroll_lock = 8 };

    uint8_t number = 0;
    bool is_down = false;
    uint8_t virtual_key = 0;
    uint8_t flags = 0;

    void fields(record_io_t& io) override { io.u8(number).boolean(is_down).u8(virtual_key, flags); }
    uint8_t* sub_id_field() override { return &number; }
};

struct ctrl_alt_del_t : record_class_t<ctrl_alt_del_t, 15, 1> { // no program can press these keys itself
    uint8_t number = 0;

    void fields(record_io_t& io) override { io.u8(number); }
    uint8_t* sub_id_field() override { return &number; }
};

struct pointer_t : record_class_t<pointer_t, 16, 1> {
    enum buttons_t : uint32_t {
        left_down = 1,
        left_up = 2,
        right_down = 4,
        right_up = 8,
        middle_down = 16,
        middle_up = 32,
        no_wheel = 1024,
    };

    uint16_t x = 0, y = 0; // on the monitor that the viewer sees
    int16_t wheel = 0;     // above 0 is up
    uint32_t buttons = 0;
    uint8_t number = 0;

    void fields(record_io_t& io) override;
    uint8_t* sub_id_field() override { return &number; }
};

struct key_t : record_class_t<key_t, 30, 1> {
    enum class op_t : uint8_t { key, char_key, character };
    enum flags_t : uint16_t { caps_lock = 1, num_lock = 2, scroll_lock = 4, release = 8 };

    uint8_t number = 0;
    op_t op = op_t::key;
    uint16_t key = 0; // what it means whatever the keyboard: the host's input knows the codes
    uint16_t flags = 0;
    uint32_t code_point = 0;

    void fields(record_io_t& io) override { io.u8(number, op).u16(key, flags).u32(code_point); }
    uint8_t* sub_id_field() override { return &number; }
};

struct text_t : record_class_t<text_t, 78, 1> { // to be typed
    uint8_t number = 0;
    uint32_t reserved = 0;
    string_t text;

    void fields(record_io_t& io) override { io.u8(number).u32(reserved).string(text); }
    uint8_t* sub_id_field() override { return &number; }
};

struct touch_t : record_class_t<touch_t, 68, 1> {
    uint8_t number = 0;
    blob_t event; // no X server takes it

    void fields(record_io_t& io) override;
    uint8_t* sub_id_field() override { return &number; }
};

} // namespace peer
