#include "roster/discovery_message.h"

#include <algorithm>

#include "base/crypto/cipher.h"
#include "base/crypto/digest.h"
#include "base/crypto/secrets.h"
#include "base/system/platform.h"
#include "base/system/random.h"
#include "base/text/display_text.h"
#include "base/text/format.h"
#include "base/text/utf8.h"

namespace app {

namespace {

constexpr uint16_t marks[] = {23017, 3};
constexpr uint32_t key_size = 16, vector_size = 16, digest_size = 32, start_size = 4;

// Anybody in the network writes them.
string_t shown_name(const string_t& claimed) {
    constexpr size_t max_text = 255;
    return utf8_cut(harmless_line(claimed), max_text);
}

} // namespace

void discovery_datagram_t::fields(record_io_t& io) {
    constexpr uint32_t max_picture = 64 << 10;
    constexpr char nobody[] = "-"; // whose name isn't told
    string_t user = sender.user.is_empty() ? string_t(nobody) : sender.user;
    uint32_t unused = 0;
    uint64_t unused_number = 0;
    string_t unused_text;
    io.u16(revision).u32(flags, version[0], version[1], version[2]).u16(port).string(network_id);
    io.u32(unused).u64(unused_number).string(user).u32(sender.id).string(sender.alias, unused_text);
    io.blob(sender.picture).u8(sender.system).string(sender.computer, prefix);
    if (io.writer())
        return;
    sender.user = user == nobody ? string_t() : shown_name(user);
    sender.computer = shown_name(sender.computer);
    if (shown_name(sender.alias) != sender.alias) // it would pass for another one
        sender.alias = {};
    if (sender.picture.is_empty() || sender.picture.size() > max_picture)
        sender.picture = {};
}

string_t discovery_datagram_t::to_string() const {
    const string_t names[] = {"", "hidden", "response_needed", "hidden, response_needed"};
    return string_format("Revision %u, flags [%S], Kelvane v%u.%u.%u, port: %u, network ID: %S",
                         revision,
                         names[flags & (hidden | response_needed)],
                         version[0],
                         version[1],
                         version[2],
                         port,
                         network_id) +
           string_format(
               "; cid: %u, alias: %S, os: %S, comp_name: %S, user_name: %S, prefix: %S, picture size: %u",
               sender.id,
               sender.alias,
               os_name(sender.system),
               sender.computer,
               sender.user,
               prefix,
               sender.picture.size());
}

discovery_seal_t::discovery_seal_t(char_view_t key) : key_(pbkdf2_sha256(key, key_size)) {}

blob_t discovery_seal_t::close(discovery_datagram_t datagram) const {
    byte_fifo_t body, start;
    byte_writer_be_t writer(body), start_writer(start);
    record_write(writer, datagram);
    for (const uint16_t mark : marks)
        start_writer.write_u16(mark);
    const blob_t vector = random_blob(vector_size);
    const blob_t plain = blob_concat({sha256_blob(body.unread()), blob_t(body.unread())});
    const blob_t sealed = aes_encrypt(key_, vector, plain);
    if (!sealed.is_set())
        return {};
    return blob_concat({blob_t(start.unread()), vector, sealed});
}

std::optional<discovery_datagram_t> discovery_seal_t::open(std::span<const uint8_t> message) const {
    byte_reader_be_t reader(message);
    for (const uint16_t mark : marks) {
        uint16_t found = 0;
        reader.read_u16(found);
        if (found != mark)
            return {};
    }
    const auto vector = reader.read_span(vector_size);
    if (reader.failed() || message.size() > max_message)
        return {};
    const blob_t plain = aes_decrypt(key_, vector, message.subspan(start_size + vector_size));
    if (plain.size() < digest_size)
        return {};
    const std::span<const uint8_t> body = plain.bytes().subspan(digest_size);
    if (!std::ranges::equal(sha256_blob(body).bytes(), plain.bytes().first(digest_size)))
        return {};
    byte_reader_be_t fields(body);
    discovery_datagram_t datagram; // what a shorter body leaves out stays empty
    record_io_t(fields).record(datagram);
    return datagram;
}

} // namespace app
