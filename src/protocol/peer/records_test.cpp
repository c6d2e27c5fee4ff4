/*
 * Checks the session's records, and the small values around them, against bytes and texts written
 * out by hand. all_records() makes the registry that picks a class by a packet's first byte.
 * filled() makes a record to write, body_of() writes it without that byte, and read_as() reads
 * such a body straight into a given class. The records are tested in both directions, then in the
 * shorter forms of older programs, then with random bytes. The tests of capabilities, feature
 * states, channel masks and file paths do without these helpers.
 */
#include "protocol/peer/records.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "base/bytes/encodings.h"
#include "base/errors/exception.h"
#include "protocol/peer/channels.h"
#include "protocol/peer/file_path.h"
#include "protocol/registry.h"

namespace peer {
namespace {

// The type byte isn't part of the body, so a test that goes through the registry has to put it in
// front itself.
blob_t body_of(const packet_t& record) {
    byte_fifo_t bytes;
    byte_writer_be_t writer(bytes);
    record.write_body(writer);
    return blob_t(bytes.unread());
}

// Fields that the function leaves alone keep their defaults, so a test names just what matters to
// it, and the expected bytes show the defaults too.
template <class T>
ref_ptr<T> filled(const std::function<void(T&)>& fill) {
    const auto record = make_ref<T>();
    fill(*record);
    return record;
}

// Takes a body without its type byte. A body that ends too soon fails the test but still gives a
// record; bytes left over aren't noticed here.
template <class T>
ref_ptr<T> read_as(const char* hex) {
    const blob_t bytes = blob_from_hex(hex);
    byte_reader_be_t reader(bytes);
    const auto record = make_ref<T>();
    record->read_body(reader);
    EXPECT_FALSE(reader.failed()) << hex;
    return record;
}

// A new record has to be added here as well: the form test can't read back a type that the
// registry lacks, and the random test skips it.
prot_registry_t all_records() {
    prot_registry_t records;
    records.set<request_t>();
    records.set<welcome_t>();
    records.set<end_t>();
    records.set<login_question_t>();
    records.set<login_answer_t>();
    records.set<code_question_t>();
    records.set<code_answer_t>();
    records.set<remember_login_t>();
    records.set<notice_t>();
    records.set<restart_t>();
    records.set<version_t>();
    records.set<permission_t>();
    records.set<monitors_t>();
    records.set<format_t>();
    records.set<stream_control_t>();
    records.set<monitor_t>();
    records.set<pointer_place_t>();
    records.set<input_trouble_t>();
    records.set<keyboard_layout_t>();
    records.set<option_t>();
    records.set<command_result_t>();
    records.set<command_t>();
    records.set<monitor_choice_t>();
    records.set<virtual_key_t>();
    records.set<ctrl_alt_del_t>();
    records.set<pointer_t>();
    records.set<key_t>();
    records.set<touch_t>();
    records.set<text_t>();
    return records;
}

// Put down by hand, since both ends use the same class: a mistake in it would go unnoticed.
TEST(peer_records, have_their_form_on_the_wire) {
    // Each body is in hex without the type byte. Numbers have their highest byte first, and
    // strings and blobs a length of four bytes. Varints go in groups of seven bits, the lowest
    // first: 1024 is 8008, and -1 is ffffffff0f.
    struct {
        ref_ptr<packet_t> record;
        const char* body;
    } const cases[] = {
        {filled<request_t>([](auto& r) {
             r.address = "ann";
             r.name = "Ann";
             // These two end up in one number of eight bytes near the end, after the program and
             // the empty text.
             r.viewer_id = 7;
             r.channel_mask = 125;
             // Capabilities 3 take eight bytes; the platform 2 and the version 6.2.1 take two
             // bytes each.
             r.program = {capability_flags_t(3), 2, 6, 2, 1};
         }),
         "00000001"
         "00000004"
         "00000003616e6e"
         "00000003416e6e"
         "00"
         "00000000"
         "00"
         "0000000000000003"
         "0002000600020001"
         "00000000"
         "000000070000007d"
         "00000000"},
        {filled<welcome_t>([](auto& r) {
             // Address and name stay "-", which is the 2d after each length of 1.
             r.version = 4;
             r.host_id = 9;
             // A picture that is there has a byte 01 before its length; the request above has none
             // and writes a single 00.
             r.picture = blob_t(bytes_of("x"));
             r.program = {capability_flags_t(1), 2, 6, 2, 1};
         }),
         "00000004"
         "00000009"
         "000000012d"
         "000000012d"
         "010000000178"
         "0000000000000001"
         "0002000600020001"
         "00000000"},
        {filled<end_t>([](auto& r) { r.result = tramix_user_close; }), "0500000004"},
        {filled<login_question_t>([](auto& r) {
             r.random = blob_t(bytes_of("rr"));
             r.salts = blob_t(bytes_of("s"));
             r.may_remember = true;
             // That is user_may_accept (1) with user_could_accept_here (8).
             r.flags = 9;
         }),
         "000000027272"
         "0000000173"
         "01"
         "00000009"},
        {filled<login_answer_t>([](auto& r) { r.remember = true; }), "0000000001"},
        {make_ref<code_question_t>(), ""},
        {filled<code_answer_t>([](auto& r) { r.code = "012345"; }), "000000000000000000000006303132333435"},
        {filled<remember_login_t>([](auto& r) { r.salt_and_seed = blob_t(bytes_of("ab")); }),
         "00000002616200000000"},
        {filled<notice_t>(
             [](auto& r) { r.kind = notice_kind_t::display_restarts, r.flags = notice_t::waits_for_user; }),
         "0200000004"},
        {filled<notice_t>(
             [](auto& r) { r.kind = notice_kind_t::elevate_as, r.user = "a", r.password_or_domain = "b"; }),
         "08"
         "0000000161"
         "0000000162"
         "00000000"},
        {filled<notice_t>(
             [](auto& r) { r.kind = notice_kind_t::accounts, r.number = 1, r.accounts = {"a"}; }),
         "0e"
         "00000000"
         "00000001"
         "000000010000000161"},
        {filled<restart_t>([](auto& r) { r.step = restart_step_t::token, r.token = blob_t(bytes_of("t")); }),
         "00000005"
         "010000000174"
         "00000000"},
        {filled<version_t>([](auto& r) {
             // The major number isn't 0, so the flags are 1 and 6.2.1 follows them.
             r.program = {capability_flags_t(1), 2, 6, 2, 1};
         }),
         "0000000000000001"
         "0002"
         "00000001"
         "000600020001"},
        {filled<version_t>([](auto& r) {
             // With a major number of 0 the flags are 0, and the 2 and the 1 aren't written at
             // all.
             r.program = {capability_flags_t(1), 2, 0, 2, 1};
         }),
         "0000000000000001"
         "0002"
         "00000000"},
        {filled<permission_t>([](auto& r) { r.feature = 5, r.state = feature_state_t(11); }),
         "000000050000000b"},
        {filled<monitors_t>([](auto& r) {
             // After the number 3 there are 26 bytes, which fits neither of the shorter forms, so
             // both scales are read back.
             r.number = 3, r.monitors = {{true, -1, 0, 800, 600, 1, 2}};
         }),
         "0301"
         "01"
         "ffffffff"
         "00000000"
         "00000320"
         "00000258"
         "00000001"
         "00000002"},
        {filled<format_t>([](auto& r) { r.monitor = 1, r.width = 800, r.height = 600, r.number = 4; }),
         "01000003200000025804"},
        {filled<stream_control_t>(
             [](auto& r) { r.stream = 2, r.number = 5, r.flags = stream_control_t::reset; }),
         "02050000000000000001"},
        {make_ref<monitor_t>(), "ff"},
        {filled<pointer_place_t>([](auto& r) { r.x = -1, r.y = 2, r.is_idle = true; }), "ffffffff0f0201"},
        {filled<input_trouble_t>([](auto& r) { r.code = input_trouble_t::key_refused; }), "00000010"},
        {filled<keyboard_layout_t>([](auto& r) { r.layout = 12; }), "010000000c"},
        {filled<keyboard_layout_t>([](auto& r) { r.is_known = false; }), "00"},
        {filled<option_t>([](auto& r) { r.option = option_t::dark_screen, r.is_on = true; }), "0401"},
        {filled<option_t>([](auto& r) { r.option = option_t::place_option, r.x = 1, r.y = -1; }),
         "020000000001ffffffff"},
        {filled<command_result_t>([](auto& r) { r.command = 13, r.argument = -2, r.status = 1; }),
         "0dfffffffe01"},
        {filled<command_t>([](auto& r) { r.command = 13, r.argument = -2; }), "0dfffffffe"},
        {filled<monitor_choice_t>([](auto& r) { r.index = 1; }), "01"},
        {filled<virtual_key_t>(
             [](auto& r) { r.number = 1, r.is_down = true, r.virtual_key = 65, r.flags = 2; }),
         "01014102"},
        {filled<ctrl_alt_del_t>([](auto& r) { r.number = 200; }), "c8"},
        {filled<pointer_t>(
             [](auto& r) { r.x = 1, r.y = 2, r.wheel = -1, r.buttons = pointer_t::no_wheel, r.number = 6; }),
         "00010002ffff800806"},
        {filled<key_t>([](auto& r) {
             // The operation char_key is 1, and release is the flag 8. The code point of "a" is
             // 0x61, in four bytes.
             r.number = 1, r.op = key_t::op_t::char_key, r.key = 0x1E, r.flags = key_t::release,
             r.code_point = 'a';
         }),
         "0101001e000800000061"},
        {filled<text_t>([](auto& r) { r.text = "hi"; }), "0000000000000000026869"},
        {filled<touch_t>([](auto& r) { r.number = 1, r.event = blob_t(bytes_of("xyz")); }), "0178797a"},
    };
    const prot_registry_t records = all_records();
    for (const auto& [record, body] : cases) {
        // The registry needs the type first to choose the class, so it goes in front of the body
        // as two hex digits.
        const blob_t bytes = blob_from_hex(string_format("%02x", record->type()) + body);
        EXPECT_EQ(blob_to_hex(body_of(*record)), body) << int(record->type());
        byte_reader_be_t reader(bytes);
        const auto read = records.read(reader);
        // This has to end the test, since the next lines use the record.
        ASSERT_TRUE(read) << int(record->type());
        // Records are compared by what they write, so no class needs a comparison of its own. A
        // field that was read wrongly shows up as a different byte.
        EXPECT_EQ(body_of(*read), body_of(*record)) << int(record->type());
        EXPECT_EQ(reader.remaining(), 0u) << int(record->type());
    }
}

TEST(peer_records, of_older_programs_end_earlier) {
    // Versions 1 to 1, "-" twice and no picture: the body ends at the first io.more(), so the
    // program and the mask keep their defaults.
    const auto request = read_as<request_t>("0000000100000001000000012d000000012d00");
    EXPECT_EQ(request->program, basic_version_record());
    EXPECT_EQ(request->channel_mask, 61u);
    // The same bytes fit a welcome, where the first two numbers are the version and the host's ID.
    EXPECT_EQ(read_as<welcome_t>("0000000100000001000000012d000000012d00")->program, basic_version_record());

    // Two empty blobs, with nothing after their lengths.
    const auto question = read_as<login_question_t>("0000000000000000");
    EXPECT_FALSE(question->may_remember);
    EXPECT_EQ(question->flags, login_question_t::user_may_accept);

    const auto moved = read_as<pointer_t>("00010002");
    EXPECT_EQ(moved->x + moved->y, 3);
    // One byte behind the place is the number, not the start of a wheel.
    EXPECT_EQ(read_as<pointer_t>("0001000209")->number, 9);
    // The body ends after the platform, so no flags are read and no version is expected.
    EXPECT_EQ(read_as<version_t>("00000000000000010002")->program.major, 0);

    // x and y are 0. With the byte for is_primary in front, this makes the 17 bytes that a monitor
    // has without scales.
    const string_t place = "00000000000000000000000300000002"; // 3 by 2 pixels
    const string_t scale = "00000005";
    // Two monitors leave 35, 43 or 51 bytes after the number 7, and the length alone tells how
    // many scales each has. A wrong guess would begin the second monitor at the wrong byte.
    for (uint32_t scales = 0; scales <= 2; ++scales) {
        const string_t one =
            "01" + place + string_t(scales > 0 ? scale : "") + string_t(scales > 1 ? scale : "");
        const auto read = read_as<monitors_t>(("0702" + one + one).c_str());
        const monitor_info_t expected = {true, 0, 0, 3, 2, scales > 0 ? 5u : 0u, scales > 1 ? 5u : 0u};
        EXPECT_EQ(read->monitors, (array_t<monitor_info_t>{expected, expected})) << scales;
    }
}

// Some old programs leave out the flag behind the list.
TEST(peer_records, know_the_old_form_of_a_request) {
    // Versions 2 to 2, then a list with the one number 2, and right behind it the capabilities. If
    // a flag were read there, it would swallow their first byte and 5 would become 0x500. The last
    // line has the flag 1 and the second version that it announces, which is read and dropped.
    const char old_form[] = "0000000200000002000000012d000000012d00"
                            "0000000100000002"
                            "0000000000000005"
                            "0002000500000001"
                            "00000000"
                            "0000000100000002"
                            "00000001000300040005";
    const auto request = read_as<request_t>(old_form);
    EXPECT_EQ(request->program.capabilities.word(), 5u);
    EXPECT_EQ(request->program.major, 5);
}

TEST(peer_records, choose_the_channel_of_an_option) {
    // The channel follows from the option's value, so it is to be asked for after the option is
    // set. A new one has option 0 and goes by channel 1.
    option_t option;
    EXPECT_EQ(option.channel(), 1);
    option.option = option_t::place_option;
    EXPECT_EQ(option.channel(), 3);
}

// Arbitrary bytes from the other computer: whatever they are, a record or none comes of them, and what was
// read is written the same way again.
TEST(peer_records, survive_any_bytes) {
    // The fixed seed gives the same bytes in each run, so a failure can be repeated.
    std::mt19937 random(7);
    const prot_registry_t records = all_records();
    for (uint32_t round = 0; round < 60000; ++round) {
        std::vector<uint8_t> bytes(1 + random() % 60);
        // About two bytes in three are 0 to 3. Lengths and counts are often small then, and more
        // records get past their first fields than with evenly spread bytes.
        for (uint8_t& byte : bytes)
            byte = random() % 3 ? random() % 4 : random();
        // Types up to 79 cover all that are registered, the highest being 78; the gaps between
        // them are skipped below.
        bytes[0] %= 80;
        if (!records.has(bytes[0]))
            continue;
        byte_reader_be_t reader(bytes);
        const auto record = records.read(reader);
        if (!record)
            continue;
        // What was written is the measure, not the random bytes: a reading may drop some of them,
        // such as a second version, or leave some unread.
        const blob_t written = body_of(*record);
        byte_reader_be_t again(written);
        record->read_body(again);
        EXPECT_EQ(body_of(*record), written) << int(record->type());
    }
}

TEST(capabilities, have_names) {
    EXPECT_EQ(capabilities_to_string(capability_flags_t(0)), "");
    EXPECT_EQ(capabilities_to_string(capability_flags_t(9)), "sound_src, keyboard2");
    // Bit 20 has no name and is written as its number, as is 41 below, next to the named 40.
    EXPECT_EQ(capabilities_to_string(capability_flags_t(1ull << 20)), "20");
    EXPECT_EQ(capabilities_to_string(capability_flags_t(1ull << 40 | 1ull << 41)),
              "block_session_record, 41");
}

TEST(capabilities, are_announced_as_the_settings_allow) {
    EXPECT_EQ(own_version_record().capabilities.word(), 0x36B78CFD9Fu);
    EXPECT_EQ(basic_version_record().capabilities.word(), 0x7B7u);

    // Gives the bits in which the announced word differs from the full one, so 0 means no
    // difference. A bit too many shows as well as one too few. Each call has a store of its own,
    // so no setting reaches the next case.
    const auto announced = [](const char* settings, capability_flags_t missing = {}) {
        config_store_t store;
        store.add_text_layer(layer_id_t::defaults, settings);
        return announced_version_record(store, missing).capabilities.word() ^ 0x36B78CFD9F;
    };
    // Some of the bits are above 31, so the shift needs 64 bits.
    const auto bit = [](uint32_t number) { return uint64_t{1} << number; };
    const char all_on[] = "kl.features.quality_adaptive=true\n";
    EXPECT_EQ(announced(all_on), 0u);
    // Without any settings bit 37 is missing. The cases below therefore start from all_on, so that
    // each shows just the bits of its own setting.
    EXPECT_EQ(announced(""), bit(37));
    const string_t with = all_on;
    // The joined string is a temporary, but it lives until the whole statement ends, so c_str()
    // holds during the call.
    EXPECT_EQ(announced((with + "kl.features.connect=false\n").c_str()), bit(4));
    EXPECT_EQ(announced((with + "kl.features.accept=false\n").c_str()), bit(4));
    EXPECT_EQ(announced((with + "kl.features.two_factor_auth=false\n").c_str()), bit(29));
    EXPECT_EQ(announced((with + "kl.features.file_manager=false\n").c_str()), bit(18) | bit(19));
    // Bit 40 isn't in the full word: switching this feature off adds it, while the other settings
    // here take bits away.
    EXPECT_EQ(announced((with + "kl.features.sess_record=false\n").c_str()), bit(40));
    // The second argument takes out a capability, here bit 25, whatever the settings say.
    EXPECT_EQ(announced(all_on, capability_flags_t::of(capability_t::privacy_feature)), bit(25));
}

TEST(feature_state, keeps_four_facts) {
    feature_state_t state;
    EXPECT_EQ(state.to_string(), "(forbidden supported)");
    state.set_enabled(false);
    // Disabled (4) and supported (8). Switching off leaves a mark of its own, unlike the untouched
    // state before it.
    EXPECT_EQ(state.value(), 12u);
    EXPECT_EQ(state.to_string(), "(disabled forbidden supported)");
    state.set_enabled(true);
    state.set_allowed(true);
    // Allowed (1), enabled (2) and supported (8): switching on has cleared the 4.
    EXPECT_EQ(state.value(), 11u);
    EXPECT_TRUE(state.is_active());
    state.set_supported(false);
    // One missing fact is enough, though the feature is still enabled and allowed.
    EXPECT_FALSE(state.is_active());
    EXPECT_EQ(state.to_string(), "(enabled allowed unsupported)");
}

TEST(channel_mask, is_written_for_the_log) {
    EXPECT_EQ(channel_mask_to_string(0), "invalid");
    EXPECT_EQ(channel_mask_to_string(0x21), "tramix, input");
    EXPECT_EQ(channel_mask_to_string(0x100), "8");
    EXPECT_EQ(channel_mask_to_string(0x301), "tramix, 8 9");
    // The highest bit is the last that the loop reaches.
    EXPECT_EQ(channel_mask_to_string(0x80000000), "31");
}

TEST(file_path, is_split_at_its_last_separator) {
    // The joined path can differ from the first one: "/c.txt" loses its separator, "a\b" gets the
    // other one, and "a/b/" has no name and so gives nothing.
    const struct {
        const char *path, *directory, *name, *joined;
    } cases[] = {
        {"a/b/c.txt", "a/b", "c.txt", "a/b/c.txt"},
        {"c.txt", "", "c.txt", "c.txt"},
        {"/c.txt", "", "c.txt", "c.txt"},
        {"a/b/", "a/b", "", ""},
        {"a\\b", "a", "b", "a/b"},
        {"", "", "", ""},
    };
    for (const auto& [path, directory, name, joined] : cases) {
        file_path_record_t record;
        path_split(path, record);
        EXPECT_EQ(record.directory, directory) << path;
        EXPECT_EQ(record.name, name) << path;
        EXPECT_EQ(path_join(record), joined) << path;
    }

    // The folder decides before the name: "a" comes before "b", although "z" comes after "a".
    file_path_record_t first, second;
    path_split("a/z", first);
    path_split("b/a", second);
    EXPECT_LT(first, second);
}

} // namespace
} // namespace peer
