/*
 * Checks the relay packets against bytes in hex. One helper writes a packet to a hex string, and
 * another reads such a string through a registry that has all relay packets. The two big tables
 * take each packet both ways: it is built and written, then read from the expected bytes and
 * written again. The smaller tests look at single rules: the limit of a roster query, bytes that
 * must be refused, values that stand in for missing fields, and the text for the log.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "base/bytes/encodings.h"
#include "relay/packets/all.h"

namespace vorlix {
namespace {

// The spaces in the expected strings only set the fields apart for the eye. They have to go before
// a string is compared or decoded.
std::string hex(std::string text) {
    std::erase(text, ' ');
    return text;
}

// Gives the whole packet as hex without spaces, from the type byte on, so that it can be compared
// with the output of hex. The std::string is made before the temporary behind c_str() ends.
std::string written(const packet_t& packet) {
    byte_fifo_t fifo;
    byte_writer_be_t writer(fifo);
    prot_write_typed(packet, writer);
    return blob_to_hex(blob_t(fifo.unread())).c_str();
}

// Gives null when the bytes are refused. Each call fills a registry of its own, so no test depends
// on what another has registered.
ref_ptr<packet_t> read(const std::string& bytes) {
    prot_registry_t records;
    vorlix_channel_register_packets(records);
    const blob_t blob = blob_from_hex(hex(bytes));
    byte_reader_be_t reader(blob);
    auto packet = records.read(reader);
    // A packet that was accepted must have used up its bytes; otherwise its class reads less than
    // the table says was sent. A refused one may stop anywhere, so nothing is asked of it.
    EXPECT_TRUE(!packet || reader.remaining() == 0) << reader.remaining() << " bytes are left";
    return packet;
}

// T has to be named by the caller, because it cannot be deduced from a lambda. The lambdas turn
// into plain function pointers, which works only as long as they capture nothing.
template <class T>
ref_ptr<packet_t> make(void (*fill)(T&)) {
    const auto packet = make_ref<T>();
    fill(*packet);
    return packet;
}

// What other programs send and expect: the bytes are put down by hand. A packet that is read from them has to
// give them again.
TEST(relay_packets, have_these_bytes) {
    // The first byte is the type, and the second the revision, which only the version offer lacks.
    // Requests and responses go on with a value of four bytes, and responses then with one byte
    // for the result. Numbers have their high byte first. Strings, blobs and lists begin with a
    // length or count of four bytes, unless a case says otherwise.
    const struct {
        std::string bytes;
        ref_ptr<packet_t> packet;
    } cases[] = {
        {"00 0003 0005 0001 0004", make<version_offer_packet_t>([](auto& p) {
             // The one packet here without a revision byte: 0003 follows the type at once. The
             // count of the excluded versions, 0001, has only two bytes.
             p.min_version = 3;
             p.max_version = 5;
             p.excluded = {4};
         })},
        {"01 00 0003 0006 0002 0001 0000 0165 00000001 61 0002 00000002 6f73 00000001 62",
         make<hello_packet_t>([](auto& p) {
             p.version = 3;
             p.program = {6, 2, 1};
             // 0x165 is 0x100 + 0x40 + 0x20 + 4 + 1: second text, platform, name, and two bits
             // that bring no fields. The 0000 before it is the reserved number. Bit 9 is not set,
             // so the six extra texts are left out.
             p.flags = 0x165;
             p.name = "a";
             p.platform = 2;
             p.os_text = "os";
             p.second_text = "b";
         })},
        {"02 00 00fb 075bcd15 00000001 61 0001 0002 0003 00000001 00000002 0006 0002 0001 0007"
         "03 722e74 00000001 02 0a000001 1a9f 00000001 00112233445566778899aabbccddeeff 00000001 6e",
         make<server_hello_packet_t>([](auto& p) {
             // 0xfb has all eight low bits but bit 2, so all optional fields are there except the
             // info record.
             p.flags = 0xfb;
             // 075bcd15 in the bytes.
             p.id = 123456789;
             p.alias = "a";
             p.relay_version = {1, 2, 3};
             p.program_versions = {{2, {6, 2, 1}}};
             p.number = 7;
             // The length of this string takes one byte, 03, not four.
             p.relay = "r.t";
             // One byte, four bytes of IPv4 address and two of port: 02 0a000001 1a9f, where
             // 0x1a9f is 6815.
             p.addresses = {{2, 0x0a000001, 6815}};
             p.wake_devices = {{0,
                                0x11,
                                0x22,
                                0x33,
                                0x44,
                                0x55,
                                0x66,
                                0x77,
                                0x88,
                                0x99,
                                0xaa,
                                0xbb,
                                0xcc,
                                0xdd,
                                0xee,
                                0xff}};
             p.network_id = "n";
         })},
        {"03 01 10 00000001 01 01 67 01 00000000 01 72 01 01bb", make<login_result_packet_t>([](auto& p) {
             // Written as 10, ahead of the flags. Although it is no success, the flags and the
             // relays follow, because this packet writes its result itself as an ordinary field.
             p.result = vorlix_closed;
             p.flags = p.is_final;
             // The counts and lengths in this list take one byte each: one group, named by one
             // byte 67, with one entry, whose host is 72 and whose single port is 01bb, or 443.
             p.relays.groups.push({"g", {{0, endpoint_t("r", 443)}}});
         })},
        {"04 00 00000007 00000001 61", make<alias_request_t>([](auto& p) {
             p.value = 7;
             p.alias = "a";
         })},
        {"05 00 00000007 01 00000001 61", make<alias_response_t>([](auto& p) {
             p.value = 7;
             p.result = vorlix_success;
             p.alias = "a";
         })},
        {"05 00 00000007 05", make<alias_response_t>([](auto& p) { // nothing follows a failure
             // The alias is set on purpose and must not show up: after the result 05 the packet
             // ends. The packet that is read back has no alias and still gives the same bytes.
             p.value = 7;
             p.result = vorlix_invalid_alias;
             p.alias = "a";
         })},
        {"06 01 00000001 01 075bcd15 00000001", make<resolve_request_t>([](auto& p) {
             // The kind is left at its default, id, which is the 01 before the number. The name is
             // not sent.
             p.value = 1;
             p.id = 123456789;
             p.options = 1;
         })},
        {"06 01 00000001 02 00000001 61 00000000", make<resolve_request_t>([](auto& p) {
             p.value = 1;
             // Kind 02 sends the name where the ID would be. The options are there all the same,
             // as four zero bytes.
             p.kind = resolve_request_t::kind_t::name;
             p.name = "a";
         })},
        {"07 01 00000001 01 00000001 00000009 00000001 61 00000002 abcd"
         "04 00000001 72 00000000 01 01bb 0a000001 1a9f",
         make<resolve_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             // The online bit brings the addresses. They begin with 04 and end with port 01bb, and
             // after them come the IPv4 address 0a000001 and its port 1a9f.
             p.target.flags = connect_target_t::is_online;
             p.target.id = 9;
             p.target.alias = "a";
             p.target.fingerprint = blob_from_hex("abcd");
             p.target.addresses = endpoint_t("r", 443);
             p.target.outside_address = endpoint_t(ipv4_t(10, 0, 0, 1), 6815);
         })},
        {"07 01 00000001 01 00000010 00000009 00000000 00000000", make<resolve_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             // Bit 4 alone is 0x10. Without the online bit the target ends after the fingerprint;
             // here the alias and the fingerprint are two lengths of zero.
             p.target.flags = connect_target_t::is_wakeable;
             p.target.id = 9;
         })},
        {"08 00 00000001 01 00000009 000a 00000001 01 0a000001 1b9e", make<punch_request_t>([](auto& p) {
             p.value = 1;
             // Flags take one byte in this request but four in its response.
             p.flags = p.wants_addresses;
             p.peer_id = 9;
             p.tag = 10;
             p.addresses = {{1, 0x0a000001, 7070}};
         })},
        {"09 00 00000001 01 000b 00000000 00000018 0000000000000003 0000000000000004",
         make<punch_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             p.tag = 11;
             // 0x18 is 8 + 16, so both times follow, the first one first. The list of addresses
             // before the flags is empty.
             p.flags = 0x18;
             p.first_time = 3;
             p.second_time = 4;
         })},
        {"0a 00 00000001 11 00000009 000a 00000000 0000000000000004", make<punch_offer_t>([](auto& p) {
             p.value = 1;
             // 0x11 is 1 + 16: addresses are wanted, and only the second time is sent. A time
             // takes its place in the bytes only if its bit is set, so the 4 directly follows the
             // empty list.
             p.flags = 0x11;
             p.peer_id = 9;
             p.tag = 10;
             p.second_time = 4;
         })},
        {"0b 00 00000001 01 000b 00000000", make<punch_offer_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             p.tag = 11;
         })},
        {"0c 00", make<bare_packet_t>([](auto&) {})},
        {"0d 00 000a", make<word_packet_t>([](auto& p) { p.tag = 10; })},
        {"0e 00 000a 10", make<word_status_packet_t>([](auto& p) {
             p.tag = 10;
             // The result comes last here, after the tag, which is what lets a reader accept a
             // packet that ends before it.
             p.result = vorlix_closed;
         })},
        {"0f 00 000a 0001", make<connection_flags_packet_t>([](auto& p) {
             // Up to version 2 only bit 0 goes out: 5 & 1 is 1. The refusal bit is lost with that,
             // and so the reason 7 is not sent either.
             p.protocol_version = 2;
             p.tag = 10;
             p.flags = 5;
             p.reason = 7;
         })},
        {"0f 00 000a 0005 0007", make<connection_flags_packet_t>([](auto& p) {
             // The same packet for version 3 keeps flags 5, which is 1 + 4, and so the reason
             // follows. The version itself is not among the bytes.
             p.protocol_version = 3;
             p.tag = 10;
             p.flags = 5;
             p.reason = 7;
         })},
        {"10 04 00000000 00000003 00000001 68 00000001 75 00000001 6f 40 00000001 63 08 00000400 00000001 67"
         "18 08" +
             std::string("01 0780 0438 00 0001 0001 00 0001 0001 00 0001 0001"
                         "00 0001 0001 00 0001 0001 00 0001 0001 00 0001 0001") +
             "00000001 31 00000000 00000000 00000000 00000000 00000001 36 0002",
         make<client_info_packet_t>([](auto& p) {
             // The value stays 0, which is the 00000000 after the revision.
             machine_info_t& m = p.machine;
             m.flags = 3;
             m.host_name = "h";
             m.user_name = "u";
             m.operating_system = "o";
             m.address_width = 64;
             m.cpu_model = "c";
             m.processors = 8;
             m.memory = 1024;
             m.graphics_adapter = "g";
             m.display_depth = 24;
             // With the nine below there are ten monitors. The bytes have the count 08, then this
             // one and seven of the others, as the first eight are kept in order.
             m.monitors = {{1, 1920, 1080}};
             for (int i = 0; i < 9; ++i) // two too many
                 m.monitors.push({0, 1, 1});
             // All six texts are always sent, so the four between the first and the last show up
             // as lengths of zero. The final 0002 is the default platform.
             m.texts[0] = "1";
             m.texts[5] = "6";
         })},
        {"11 00 00000005 0001 00000002 abcd", make<echo_packet_t>([](auto& p) {
             p.value = 5;
             p.flags = p.is_question;
             p.data = blob_from_hex("abcd");
         })},
        {"12 00 0003 00000001 61 00 00000001 74 00000001 00000002 00000003 00000004",
         make<info_notice_packet_t>([](auto& p) {
             // 3 is 1 + 2, so the alias and the info record both follow. The type 0x12 is the 18
             // of the class.
             p.flags = 3;
             p.alias = "a";
             p.info = {"t", {1, 2, 3, 4}};
         })},
        {"13 00 00000001 00000001 6e 00000007 00000001 61 0000000000000005 0000000000000006 00000001 "
         "00000001 "
         "74",
         make<register_request_t>([](auto& p) {
             p.value = 1;
             p.name_space = "n";
             // 7 sets all three bits: the alias, the namespace ID, and the roster ID with its
             // tags. The name of the namespace stands before the flags and is sent in any case.
             p.flags = 7;
             p.alias = "a";
             p.namespace_id = 5;
             p.roster_id = 6;
             p.roster_tags = {"t"};
         })},
        {"14 00 00000001 01 0001 00000003 614062", make<register_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             // Only the alias bit is set, so no info record follows the three bytes of a@b.
             p.flags = 1;
             p.alias = "a@b";
         })},
        {"15 00 00000001 00000009 00000000", make<pair_request_t>([](auto& p) {
             p.value = 1;
             p.id = 9;
         })},
        {"16 00 00000001 12", make<pair_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_not_supported;
         })},
        {"17 00 01 00000000 00000001 0a000001 ff000000000000000000000000000001",
         make<wake_packet_t>([](auto& p) {
             // With the default kind, 01, each entry is an IPv4 address followed by the 16 bytes
             // of the device.
             p.entries = {{0x0a000001, {0xff, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}}};
         })},
        {"17 00 02 00000000 00000001 ff000000000000000000000000000001", make<wake_packet_t>([](auto& p) {
             // With this kind, 02, the entries have no address: after the count come just the 16
             // bytes.
             p.kind = wake_packet_t::kind_t::devices;
             p.entries = {{0, {0xff, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}}};
         })},
        {"18 00 00000001 01 00000000", make<wake_request_t>([](auto& p) { p.value = 1; })},
        {"18 00 00000001 02 00000003 ff000000000000000000000000000001 00000001 001a2b3c4d5e",
         make<wake_request_t>([](auto& p) {
             p.value = 1;
             // This kind adds the device and its MAC addresses after the number. The default kind
             // in the case before ends with the number.
             p.kind = wake_request_t::kind_t::device;
             p.number = 3;
             p.device = {0xff, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};
             // Six bytes for each address, without a length of their own; only the list has a
             // count.
             p.macs = {{{0, 0x1a, 0x2b, 0x3c, 0x4d, 0x5e}}};
         })},
        {"19 00 00000001 01", make<wake_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
         })},
        {"1d 00 00000001 00000000 00000002 00000007 00000009", make<online_status_request_t>([](auto& p) {
             p.value = 1;
             // The number stays 0 and comes before the count of two.
             p.ids = {7, 9};
         })},
        {"1e 00 00000001 01 00000000 00000002 01 02", make<online_status_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             // One byte for each state, 01 and 02, in the order in which the IDs were asked.
             p.states = {online_state_t::offline, online_state_t::online};
         })},
        {"1f 00 00000001 01 00000000 00000001 66", make<network_request_t>([](auto& p) {
             p.value = 1;
             // The step is left at its default, 01, which sends the name.
             p.name = "f";
         })},
        {"1f 00 00000001 03 00000005 00000002", make<network_request_t>([](auto& p) {
             p.value = 1;
             // Each step sends just the fields it needs: this one the file and the block, closing
             // only the file.
             p.step = file_step_t::block;
             p.file = 5;
             p.block = 2;
         })},
        {"1f 00 00000001 04 00000005", make<network_request_t>([](auto& p) {
             p.value = 1;
             p.step = file_step_t::close;
             p.file = 5;
         })},
        {"20 00 00000001 01 01 00000064 00000002 00000032 00000002 abcd",
         make<network_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             // 100 bytes in 2 blocks of 50 are 64, 02 and 32 in hex, followed by the digest.
             p.size = 100;
             p.blocks = 2;
             p.block_size = 50;
             p.sha256 = blob_from_hex("abcd");
         })},
        {"20 00 00000001 01 02 00000005 00000000", make<network_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             p.step = file_step_t::open;
             p.file = 5;
         })},
        {"20 00 00000001 01 03 00000002 abcd", make<network_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             // A step with data sends only the length and the bytes; size, blocks and block size
             // belong to another step.
             p.step = file_step_t::block;
             p.data = blob_from_hex("abcd");
         })},
        {"21 00 00000001 01 00000002 00 00000001 63", make<peer_query_request_t>([](auto& p) {
             p.value = 1;
             p.platform = 2;
             p.channel = "c";
         })},
        {"22 00 00000001 01 01 00000002 0006 0002 0001 0000000000000009 00000001 66",
         make<peer_query_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             p.platform = 2;
             // Three numbers of two bytes each, while the build after them takes eight.
             p.version = {6, 2, 1};
             p.build = 9;
             p.file = "f";
         })},
        {"23 00 00000001 02 00000003 0000000000000004 00000001 74", make<tagged_value_request_t>([](auto& p) {
             p.value = 1;
             p.kind = 2;
             p.first = 3;
             p.second = 4;
             p.text = "t";
         })},
        {"24 00 00000001 01 01 00000003 00000001 74", make<tagged_value_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             p.number = 3;
             p.text = "t";
         })},
        {"25 00 00000001 00", make<record_list_request_t>([](auto& p) { p.value = 1; })},
        {"26 00 00000001 01 0001 0000000000000001 00000002 00000001 6e 00000003 00000001 74"
         "0000000000000004 0000000000000005",
         make<record_list_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             // One record: the 1, 4 and 5 take eight bytes each, the 2 and 3 take four.
             p.records = {{1, 2, "n", 3, "t", 4, 5}};
         })},
        {"27 00 00000001 0000000000000005", make<u64_request_t>([](auto& p) {
             p.value = 1;
             p.number = 5;
         })},
        {"29 00 000a 0000", make<word_pair_packet_t>([](auto& p) { p.tag = 10; })},
        {"2c 01 00000001 00000000 00 00000001 6e", make<setting_request_t>([](auto& p) {
             p.value = 1;
             p.name = "n";
         })},
        {"2c 01 00000001 00000000 01 00000001", make<setting_request_t>([](auto& p) {
             p.value = 1;
             // The tag byte tells what follows it: with 00 a name, with 01 a number of four bytes.
             p.tag = setting_request_t::tag_t::number;
             p.number = p.time;
         })},
        {"2d 01 00000001 01 00000000 00 00000001 74", make<setting_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             p.text = "t";
         })},
        {"2d 01 00000001 01 00000000 01 fffffffe", make<setting_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             p.tag = setting_response_t::tag_t::i32;
             // The member has 64 bits, but with this tag only the low 32 are sent: -2 becomes
             // fffffffe. The packet that is read back has to give the same four bytes.
             p.number = static_cast<uint64_t>(-2);
         })},
        {"2d 01 00000001 01 00000000 04 0000019000000000", make<setting_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             p.tag = setting_response_t::tag_t::u64;
             // Needs more than 32 bits, so a u64 that was cut to four bytes would fail here.
             p.number = 0x19000000000;
         })},
        {"2e 00 0001 0000000000000002 00000001 0000000000000003",
         make<server_notification_packet_t>([](auto& p) {
             // In this packet the value is the kind and takes two bytes. Kind 1 brings the list.
             p.value = 1;
             p.second = 2;
             p.numbers = {3};
         })},
        {"2e 00 0005 0000000000000002", make<server_notification_packet_t>([](auto& p) {
             p.value = 5;
             p.second = 2;
             // Set although kind 5 doesn't send it: the bytes must end after the second number.
             p.numbers = {3};
         })},
        {"2f 03 00000001 0000000000000000 00000002 656e 00000001 6d 00000066 0003",
         make<account_request_t>([](auto& p) {
             p.value = 1;
             p.language = "en";
             p.message_id = "m";
             // 0x66 in the bytes.
             p.channel = 102;
             p.number = 3;
         })},
        {"2f 03 00000001 0000000000000002 00000002 656e 0000000000000007",
         make<account_request_t>([](auto& p) {
             p.value = 1;
             // Flag 2 selects the short form, where the 7 takes eight bytes and replaces the
             // message ID, the channel and the number.
             p.flags = p.is_short;
             p.language = "en";
             p.short_number = 7;
         })},
        {"30 03 00000001 01 000000000000000f 0001 02 00000001 74 00000002 00000001 ab 00000001 6c"
         "0000000000000003 0000000000000004 0005 0006 07 08 0009 000a 0000000b 00000001 78",
         make<account_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             // 0xf sets bits 0 to 3: both times, the place and the attributes. Bit 4 is not set,
             // so the picture itself is sent and not its name.
             p.flags = 0xf;
             p.revision = 1;
             p.kind = account_response_t::kind_t::picture_with_text;
             p.text = "t";
             p.text_number = 2;
             p.picture = blob_from_hex("ab");
             p.link = "l";
             p.first_time = 3;
             p.second_time = 4;
             p.place = {5, 6};
             p.place_flags = {7, 8};
             p.numbers = {9, 10};
             p.lifetime = 11;
             p.attributes = "x";
         })},
        {"30 03 00000001 1d 00000e10 00000002", make<account_response_t>([](auto& p) {
             p.value = 1;
             // A failure that still brings two numbers: after the result 1d come 3600, which is
             // e10, and then 2. The other fields of the response are left out.
             p.result = vorlix_not_modified;
             p.lifetime = 3600;
             p.failure_number = 2;
         })},
        {"3e 00 00000001 03 0000000000000002 02 00000001 61 00000001 70 00000001 63",
         make<account_request_packet_t>([](auto& p) {
             p.value = 1;
             p.kind = account_kind_t::login;
             // The bit brings the code, which follows the name and the password.
             p.flags = p.has_code;
             p.method = account_method_t::password;
             p.name = "a", p.password = "p", p.code = "c";
         })},
        {"3e 00 00000001 08 0000000000000000 00000002 0302 00000003 010203",
         make<account_request_packet_t>([](auto& p) {
             p.value = 1;
             p.kind = account_kind_t::begin_registration;
             // Methods and digests take one byte for each element, after a count of four bytes.
             p.methods = {3, 2};
             p.digests = {1, 2, 3};
         })},
        {"3e 00 00000001 09 0000000000000000 03 00000001 07 00000001 61 00000000 00000000 01 00000000"
         "00000001 0b",
         make<account_request_packet_t>([](auto& p) {
             p.value = 1;
             p.kind = account_kind_t::registration;
             // This method sends a proof at the end. The fields in between that are not set here
             // still take their place as zeros.
             p.method = account_method_t::challenge;
             p.token = blob_from_hex("07");
             p.name = "a";
             p.choice = 1;
             p.proof = blob_from_hex("0b");
         })},
        {"3e 00 00000001 0e 0000000000000000", make<account_request_packet_t>([](auto& p) {
             p.value = 1;
             // Has no fields of its own, so the packet ends after the flags.
             p.kind = account_kind_t::refresh_token;
         })},
        {"3f 00 00000001 01 0e 00000001 07 00000e10", make<account_reply_packet_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             p.kind = account_kind_t::refresh_token;
             p.token = blob_from_hex("07");
             p.lifetime = 3600;
         })},
        {"3f 00 00000001 1f 02 03 00000000 0000000000000002 00000000 00000000 00000000 02 00000020 000003e8"
         "00000001 05 00000001 06",
         make<account_reply_packet_t>([](auto& p) {
             p.value = 1;
             // Not a success, but the fields for the next step of the login are sent all the same,
             // so a reader must not stop at this result.
             p.result = login_goes_on;
             p.kind = account_kind_t::begin_login;
             p.method = account_method_t::challenge;
             p.flags = p.needs_code;
             p.key = {2, 32, 1000, blob_from_hex("05")};
             p.nonce = blob_from_hex("06");
         })},
        {"3f 00 00000001 20 03", make<account_reply_packet_t>([](auto& p) {
             p.value = 1;
             p.result = wrong_login;
             // Here only the kind follows the result. It tells which request has failed.
             p.kind = account_kind_t::login;
         })},
        {"31 00 00000000 00000002 00000001 65", make<client_event_packet_t>([](auto& p) {
             p.kind = 2;
             p.text = "e";
         })},
        {"32 00 00000001 01 00000000 00000001 001a2b3c4d5e", make<device_request_t>([](auto& p) {
             p.value = 1;
             p.macs = {{{0, 0x1a, 0x2b, 0x3c, 0x4d, 0x5e}}};
         })},
        {"32 00 00000001 03 00000000 00000001 00000009", make<device_request_t>([](auto& p) {
             p.value = 1;
             // The kind decides what follows the number: a list of MAC addresses, a group, an ID
             // or a single byte for the flag, as the cases around this one show.
             p.kind = device_kind_t::set_group;
             p.group = {9};
         })},
        {"32 00 00000001 04 00000000 00000009", make<device_request_t>([](auto& p) {
             p.value = 1;
             p.kind = device_kind_t::wake;
             p.id = 9;
         })},
        {"32 00 00000001 06 00000000 01", make<device_request_t>([](auto& p) {
             p.value = 1;
             p.kind = device_kind_t::set_flag;
             p.flag = true;
         })},
        {"33 00 00000001 01 02 00000000 00000001 00000009", make<device_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             p.kind = device_kind_t::group;
             p.group = {9};
         })},
        {"34 00 00000000 00000001 001a2b3c4d5e", make<wol_wake_packet_t>([](auto& p) {
             p.macs = {{{0, 0x1a, 0x2b, 0x3c, 0x4d, 0x5e}}};
         })},
        {"35 00 00000001 0000000000000000 00000000 00000001 0000000000000000 00 00000001 d1 00000000"
         "00000001 74 001a2b",
         make<state_report_request_t>([](auto& p) {
             p.value = 1;
             // The number and the kind of a network are written as zeros ahead of the digest d1.
             // The empty item is a length of zero, and the three bytes 001a2b at the end have no
             // length.
             p.networks.push({blob_from_hex("d1"), {}, "t", {0, 0x1a, 0x2b}});
         })},
        {"35 00 00000001 0000000000000000 00000001", make<state_report_request_t>([](auto& p) {
             p.value = 1;
             // With a kind other than 0 not even a count of networks follows.
             p.kind = 1;
         })},
        {"39 00 0000000000000001 00000002", make<motd_packet_t>([](auto& p) {
             p.first = 1;
             p.second = 2;
         })},
        {"3a 00 00000001 0000000000000009 00000002 00000003 00000001 ab",
         make<client_notification_packet_t>([](auto& p) {
             p.value = 1;
             p.receiver = 9;
             p.first = 2;
             p.second = 3;
             p.data = blob_from_hex("ab");
         })},
        {"3c 00 00000001 0000000000000005", make<notification_query_request_t>([](auto& p) {
             p.value = 1;
             p.number = 5;
         })},
        {"3d 00 00000001 01 0000000000000001 00000001 00000002 00000001 61 00000001 62"
         "00000001 00000003 00000001 63",
         make<notification_query_response_t>([](auto& p) {
             p.value = 1;
             p.result = vorlix_success;
             // The bit brings the second list. Without it the packet would end after the
             // notifications.
             p.flags = p.has_texts;
             p.notifications = {{2, "a", "b"}};
             p.texts = {{3, "c"}};
         })},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.bytes);
        // Shows that the written layout is right. Reading is checked on its own below, from the
        // bytes of the table and not from this output.
        EXPECT_EQ(written(*c.packet), hex(c.bytes));
        const auto received = read(c.bytes);
        ASSERT_TRUE(received);
        // The version is no part of the bytes, so a packet that was read has 0 there and would
        // write only bit 0 of its flags. With 3 it writes what it has read, also in the case that
        // was sent for version 2.
        if (auto* const flags = dynamic_cast<connection_flags_packet_t*>(received.get()))
            flags->protocol_version = 3;
        // A field that is read into the wrong place, or dropped, comes out differently here.
        EXPECT_EQ(written(*received), hex(c.bytes));
    }
}

// Takes each kind of roster request and its answer through both directions. The table has only the
// part that depends on the kind; the loop puts the common start before it.
TEST(relay_packets, have_these_bytes_for_address_books) {
    using enum roster_request_kind_t;
    // The 5 is the key of the item. It is not in the fields below, because a request to add an
    // item sends none, while an update puts the key before the fields.
    const roster_item_t item = {5, "n", 9, "a", "h", "e", {"t"}, true};
    const std::string fields = "00000001 6e 00000009 00000001 61 00000001 68 00000001 65";
    // The last of these is a count or a length of 1, depending on where it stands. Its space at
    // the end is removed along with the others.
    const std::string book = "0000000000000007", key = "0000000000000005", one = "00000001 ";
    const struct {
        roster_request_kind_t kind;
        std::string request;
        std::string answer;
    } cases[] = {
        {get_rosters, "", one + book + one + "62 0003"},
        {add_roster, one + "62", book},
        {delete_roster, book, ""},
        {update_roster, book + one + "62", ""},
        {get_roster_items,
         "01" + book + "00000003 01 00000001 66 00000001 00000001 74 00 00 00000000 000001f4",
         "01 00000004 00000009" + one + key + fields + one + "00000001 74"},
        {add_roster_item, "01" + book + fields, key},
        {delete_roster_item, book + key, ""},
        {update_roster_item, "01" + book + key + fields, ""},
        {tag_roster_item, book + key + one + "74", ""},
        {untag_roster_item, book + key + one + "74", ""},
        {get_roster_tags, book + "0000000000000008", one + "00000001 74 00000002 0000000000000008"},
        {delete_roster_tag, book + one + "74", ""},
        {rename_roster_tag, book + one + "74" + one + "75", ""},
        {add_multiple_roster_items, "01" + book + one + fields, one + key + "17 00000001 78"},
        {delete_multiple_roster_items, book + one + key, one + key + "17 00000001 78"},
        {move_multiple_roster_items,
         "0000000000000001 0000000000000002" + one + key,
         one + key + "17 00000001 78"},
        {tag_multiple_roster_items, book + one + key + one + "00000001 74", one + key + "17 00000001 78"},
        {untag_multiple_roster_items, book + one + key + one + "00000001 74", one + key + "17 00000001 78"},
        {delete_multiple_roster_tags, book + one + "00000001 74", one + key + "17 00000001 78"},
        {rename_multiple_roster_tags,
         book + one + key + "00000001 6f 00000001 70",
         one + key + "17 00000001 78"},
    };
    for (const auto& c : cases) {
        // Two hex digits and the ending zero. The kind takes one byte in the packet, so it can be
        // put between the other digits as it is.
        char kind[3];
        std::snprintf(kind, sizeof(kind), "%02x", static_cast<unsigned>(c.kind));
        SCOPED_TRACE(kind);

        // Everything is filled for every kind, so a field that does not belong to a kind would
        // show up as extra bytes. The 7 is the key of the address book in the expected strings.
        roster_request_t request(c.kind, 7);
        request.value = 1;
        request.book.book_name = "b";
        request.item = item;
        request.query.filter_text = "f";
        request.query.filter_tags = {"t"};
        request.tag.tag_name = "t";
        request.tags_stamp = 8;
        request.new_tag_name = "u";
        request.items = {item};
        request.item_keys = {5};
        request.tag_names = {"t"};
        // Moving items uses these two, 1 and 2, and not the 7 from above.
        request.source_book = 1;
        request.target_book = 2;
        request.old_text = "o";
        request.new_text = "p";
        const std::string request_bytes = hex("1b 02 00000001") + kind + hex("0000000000000000" + c.request);
        EXPECT_EQ(written(request), request_bytes);

        roster_response_t answer;
        answer.value = 1;
        answer.result = vorlix_success;
        answer.kind = c.kind;
        // This is the 00000004 in the answer with the items, and it makes the list of tags follow
        // the fields of each item. The 9 after it is the next member.
        answer.list_flags = answer.has_tags;
        answer.list_word = 9;
        answer.books = {{7, "b", 3}};
        answer.items = {item};
        answer.tags = {{"t", 2}};
        answer.tags_stamp = 8;
        // One result for each key: the key in eight bytes, the result as 17, and the text x.
        answer.results = {{5, vorlix_not_found, "x"}};
        const std::string answer_bytes = hex("1c 02 00000001 01") + kind + hex("0000000000000000" + c.answer);
        EXPECT_EQ(written(answer), answer_bytes);

        // Both go through the same registry, which tells them apart by the type byte, 1b or 1c.
        for (const std::string& bytes : {request_bytes, answer_bytes}) {
            const auto received = read(bytes);
            ASSERT_TRUE(received);
            EXPECT_EQ(written(*received), bytes);
        }
    }
    // Writing again compares only bytes. Here the members of an item that was read are compared
    // with the original, which would also find two fields that are swapped both ways.
    const auto page =
        packet_cast<roster_response_t>(read("1c 02 00000001 01 05 0000000000000000 01 00000004 00000009" +
                                            one + key + fields + one + "00000001 74"));
    ASSERT_TRUE(page);
    EXPECT_EQ(page->items, array_t<roster_item_t>{item});
}

// Sends a query and reads it back, because the limit is settled on the way into the bytes. Without
// bit 0 in the flags, 0 and 501 both become 500 while a limit of 1 stays. With the bit, 0 and 1000
// go out as they are.
TEST(relay_packets, ask_for_500_items_at_most_unless_told_otherwise) {
    const struct {
        uint32_t flags, limit, sent;
    } cases[] = {{0, 0, 500}, {0, 500, 500}, {0, 501, 500}, {2, 1, 1}, {1, 0, 0}, {1, 1000, 1000}};
    for (const auto& c : cases) {
        roster_request_t request(roster_request_kind_t::get_roster_items);
        request.query.query_flags = c.flags;
        request.query.limit = c.limit;
        const auto received = packet_cast<roster_request_t>(read(written(request)));
        ASSERT_TRUE(received);
        EXPECT_EQ(received->query.limit, c.sent) << c.flags << ", " << c.limit;
        // Bit 0 is always set in what arrives, even if the caller has not set it: 0 becomes 1, and
        // 2 becomes 3.
        EXPECT_EQ(received->query.query_flags, c.flags | 1);
    }
}

// Each of these must give null, not a packet that is filled in part. In the second the string
// claims two bytes and has one; in the fifth the count is 65536 with a single byte behind it.
TEST(relay_packets, that_are_wrong_are_not_read) {
    for (const char* bytes : {
             "04 01 00000007 00000001 61",               // of another revision
             "04 00 00000007 00000002 61",               // cut off
             "1c 01 00000001 02",                        // of another revision, and failed
             "1c 02 00000001 01 05 0000000000000000 02", // items of another revision
             "17 00 02 00000000 00010000 ff",            // with more devices than bytes
             "1a 00",                                    // of no known type
         }) {
        EXPECT_FALSE(read(bytes)) << bytes;
    }
}

TEST(relay_packets, tell_what_older_relays_leave_out) {
    // The packet ends after the tag, so the result keeps its default value.
    const auto closed = packet_cast<word_status_packet_t>(read("0e 00 000a"));
    ASSERT_TRUE(closed);
    EXPECT_EQ(closed->result, result_t());
    // 0x80 sets only the bit of the network ID, whose length is zero. The reader puts a mark in
    // its place, so this packet would not give the same bytes again and cannot stand in the table
    // above.
    const auto greeting = packet_cast<server_hello_packet_t>(read("02 00 0080 00000000"));
    ASSERT_TRUE(greeting);
    EXPECT_EQ(greeting->network_id, "!empty_network_id!");
    // The bytes end after the kind 07 and a number, without a mode, and the reader takes 1 for it.
    const auto mode = packet_cast<device_response_t>(read("33 00 00000001 01 07 00000000"));
    ASSERT_TRUE(mode);
    EXPECT_EQ(mode->mode, 1);
}

TEST(relay_packets, describe_themselves_for_the_log) {
    connect_target_t target;
    target.id = 9;
    EXPECT_EQ(target.to_string(), "9 (FPR: --)");
    target.alias = "a";
    // Ten bytes, of which the text has the first six. Before this line there is neither an alias
    // nor a fingerprint, so the brackets are missing and dashes stand for the digits.
    target.fingerprint = blob_from_hex("00aabbccddeeff112233");
    EXPECT_EQ(target.to_string(), "9 (a) (FPR: 00aabbccddee)");
}

} // namespace
} // namespace vorlix
