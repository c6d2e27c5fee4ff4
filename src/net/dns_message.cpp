/*
 * Writes the question for a host's IPv4 address and finds that address in the answer. The caller
 * keeps the bytes of dns_question(), since both other functions need them. dns_is_answer() has to
 * accept a datagram before dns_read_answer() sees it, because the latter skips as many bytes as
 * the question has without looking at them.
 */
#include "net/dns_message.h"

#include <algorithm>

#include "base/bytes/reader.h"
#include "base/bytes/writer.h"
#include "base/containers/string_lists.h"
#include "base/text/ascii.h"

namespace vorlix {

namespace {

constexpr uint16_t is_response = 0x8000;
constexpr uint16_t recursion_desired = 0x0100;
constexpr uint16_t response_code = 0x000F;
constexpr uint16_t address_record = 1;
constexpr uint16_t internet = 1;

constexpr uint32_t header_size = 12;
constexpr uint32_t max_label = 63;
constexpr uint32_t max_name = 255;

// Reads the first 8 of the header's 12 bytes; the two counts behind them aren't needed. Whoever
// goes on reading has to set the position himself.
struct header_t {
    uint16_t id = 0, flags = 0, questions = 0, answers = 0;

    explicit header_t(byte_reader_t& reader) {
        reader.read_u16(id);
        reader.read_u16(flags);
        reader.read_u16(questions);
        reader.read_u16(answers);
    }
};

// A name is a row of labels behind their lengths, up to a length of 0 or a reference of two bytes.
// A datagram that ends too early stops the loop by failed(), which the caller has to check.
void skip_name(byte_reader_t& reader) {
    uint8_t length = 0;
    do {
        length = 0;
        reader.read_u8(length);
        if (length > max_label) { // the rest of the name stands elsewhere
            reader.read_u8(length);
            return;
        }
        reader.read_span(length);
    } while (length > 0 && !reader.failed());
}

} // namespace

// For "a.test" the name becomes 1, "a", 4, "test", 0, and the whole question has 12 + 8 + 4 = 24
// bytes. An empty blob means that the host can't be asked for.
blob_t dns_question(const string_t& host, uint16_t id) {
    byte_fifo_t fifo;
    byte_writer_be_t writer(fifo);
    for (const uint16_t field : {id, recursion_desired, uint16_t{1}, uint16_t{0}, uint16_t{0}, uint16_t{0}})
        writer.write_u16(field);

    string_array_t labels;
    string_split(host, labels, '.', false);
    for (const string_t& label : labels) {
        // A greater length would be read as a reference to another place.
        if (label.length() > max_label)
            return {};
        writer.write_string_sized(label, 8);
    }
    writer.write_u8(0);
    if (labels.is_empty() || writer.size() > header_size + max_name)
        return {};
    writer.write_u16(address_record);
    writer.write_u16(internet);
    return blob_t(fifo.unread());
}

// `question` must be a blob of dns_question() that isn't empty, as its header is cut off here.
bool dns_is_answer(std::span<const uint8_t> datagram, std::span<const uint8_t> question) {
    if (datagram.size() < question.size())
        return false;
    byte_reader_be_t reader(datagram), asked(question);
    const header_t header(reader);
    const auto question_of = [&](std::span<const uint8_t> bytes) { // letters may come back in the other case
        // Lengths are at most 63 and "A" is 65, so lowering the case changes letters only.
        return ascii_to_lower(text_of(bytes.first(question.size()).subspan(header_size)));
    };
    return header.id == header_t(asked).id && header.flags & is_response && header.questions == 1 &&
           question_of(datagram) == question_of(question);
}

// `out` changes only on success. If there are several addresses, the last one wins.
result_t dns_read_answer(std::span<const uint8_t> answer, std::span<const uint8_t> question, ipv4_t& out) {
    byte_reader_be_t reader(answer);
    const header_t header(reader);
    if (header.flags & response_code)
        return result_invalid_address;

    ipv4_t found;
    reader.set_position(static_cast<uint32_t>(question.size()));
    for (uint32_t left = header.answers; left > 0; --left) {
        uint16_t type = 0, kind = 0, size = 0;
        uint32_t seconds_to_live = 0;
        skip_name(reader);
        reader.read_u16(type);
        reader.read_u16(kind);
        reader.read_u32(seconds_to_live);
        reader.read_u16(size);
        const auto data = reader.read_span(size);
        // A count that promises more records than the datagram holds ends here, even if an address
        // was found before.
        if (reader.failed())
            return result_protocol_error;
        // Aliases, for example, stand among the addresses and are passed over.
        if (type != address_record || kind != internet)
            continue;
        if (data.size() != 4)
            return result_protocol_error;
        found = ipv4_t(data[0], data[1], data[2], data[3]);
    }
    if (found.is_zero())
        return vorlix_no_dns_entry;
    out = found;
    return result_success;
}

} // namespace vorlix
