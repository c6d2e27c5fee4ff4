#include "channels/clipboard_payload.h"

#include <algorithm>

#include "base/bytes/compression.h"
#include "base/bytes/xxh32.h"
#include "base/text/utf8.h"

namespace peer {

void clipboard_payload_t::fields(record_io_t& io) {
    io.u8(flags).u32(size).blob(data);
    if (io.more())
        io.u32(turn);
}

} // namespace peer

namespace app {

using peer::clipboard_payload_t;

namespace {

constexpr uint32_t step = 256 << 10; // takes milliseconds
constexpr char32_t first_pair = 0x10000;

// UTF-16, little-endian, with a NUL behind it.
class utf16_writer_t {
public:
    explicit utf16_writer_t(byte_fifo_t& output) : output_(output) {}
    void write(char32_t c) {
        if (c < first_pair)
            return write_unit(c);
        write_unit(0xD800 + ((c - first_pair) >> 10));
        write_unit(0xDC00 + ((c - first_pair) & 0x3FF));
    }

private:
    void write_unit(uint32_t unit) {
        uint8_t* const place = output_.reserve(2);
        place[0] = static_cast<uint8_t>(unit);
        place[1] = static_cast<uint8_t>(unit >> 8);
        output_.commit(2);
    }
    byte_fifo_t& output_;
};

std::string utf8_from_utf16(std::span<const uint8_t> bytes, const callable_t<bool()>& is_wanted) {
    std::string text;
    text.reserve(bytes.size() / 2);
    const auto unit = [&](size_t i) -> char32_t {
        return i + 1 < bytes.size() ? static_cast<char32_t>(bytes[i] | bytes[i + 1] << 8) : 0;
    };
    for (size_t i = 0; i + 1 < bytes.size(); i += 2) {
        char32_t c = unit(i);
        const char32_t next = unit(i + 2);
        if (c >= 0xD800 && c < 0xDC00 && next >= 0xDC00 && next < 0xE000) {
            c = first_pair + ((c - 0xD800) << 10) + (next - 0xDC00);
            i += 2;
        }
        utf8_append(text, c);
        if (i % step == 0 && !is_wanted())
            break;
    }
    return text;
}

} // namespace

copied_t::copied_t(kind_t its_kind, blob_t its_bytes, string_t its_origin)
    : kind(its_kind), bytes(std::move(its_bytes)),
      origin(std::move(its_origin)), id{.size = bytes.size(), .hash = xxh32(bytes, 0)} {}

ref_ptr<clipboard_payload_t> pack(const copied_t& copied, const callable_t<bool()>& is_wanted) {
    byte_fifo_t packed;
    deflate_stream_t deflate(packed);
    auto payload = make_ref<clipboard_payload_t>();
    const auto add = [&](std::span<const uint8_t> bytes) {
        deflate.write(bytes);
        payload->size += static_cast<uint32_t>(bytes.size());
        return payload->size <= clipboard_payload_t::max_size && is_wanted();
    };
    const bool is_picture = copied.kind == copied_t::picture;
    // A text may be twice as large as UTF-16, and then too large.
    if (is_picture || copied.bytes.size() >= clipboard_payload_t::max_size / 2) {
        payload->flags = is_picture ? clipboard_payload_t::png : clipboard_payload_t::utf8;
        if (is_picture)
            deflate.set_level(Z_NO_COMPRESSION); // it is compressed
        for (chunk_iterator_t part(copied.bytes, step, false); part.valid(); part.next()) {
            if (!add(part.current()))
                return nullptr;
        }
    } else {
        payload->flags = clipboard_payload_t::utf16;
        const char_view_t text = text_of(copied.bytes);
        byte_fifo_t units;
        utf16_writer_t writer(units);
        for (size_t i = 0; i < text.size();) {
            writer.write(utf8_decode(text, i));
            if (units.size() >= step || i == text.size()) {
                if (i == text.size())
                    writer.write(0);
                if (!add(units.unread()))
                    return nullptr;
                units.consume(units.size());
            }
        }
    }
    deflate.write_flush({}, Z_FINISH);
    payload->data = blob_t(packed.unread());
    return payload;
}

std::optional<copied_t> unpack(const clipboard_payload_t& payload, const callable_t<bool()>& is_wanted) {
    static const log_source_t log("clipboard");
    if (payload.size > clipboard_payload_t::max_size) {
        log_write_l5(log, "%u bytes are too many", payload.size);
        return {};
    }
    if (!is_wanted())
        return {};
    byte_fifo_t packed;
    packed.append(payload.data);
    inflate_stream_t inflate(packed);
    byte_fifo_t plain;
    while (plain.size() < payload.size) {
        const uint32_t most = std::min(step, payload.size - plain.size());
        const uint32_t count = inflate.read({plain.reserve(most), most});
        plain.commit(count);
        if (count == 0) {
            log_write_l5(log, "there are %u bytes in place of %u", plain.size(), payload.size);
            return {};
        }
        if (!is_wanted())
            return {};
    }
    switch (payload.flags) {
    case clipboard_payload_t::png: {
        constexpr uint8_t signature[] = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'};
        if (plain.size() < std::size(signature) ||
            !std::ranges::equal(plain.unread().first(std::size(signature)), signature))
            return {};
        return copied_t(copied_t::picture, blob_t(plain.unread()));
    }
    case clipboard_payload_t::utf8:
    case clipboard_payload_t::utf16: {
        std::string text = payload.flags == clipboard_payload_t::utf16
                               ? utf8_from_utf16(plain.unread(), is_wanted)
                               : std::string(text_of(plain.unread()));
        if (text.ends_with('\0'))
            text.pop_back();
        return copied_t(copied_t::text, blob_t(bytes_of(text)));
    }
    default:
        log_write_l5(log, "the flags %u are not known", payload.flags);
        return {};
    }
}

} // namespace app
