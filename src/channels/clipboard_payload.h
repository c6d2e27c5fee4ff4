#pragma once

#include <compare>
#include <optional>

#include "base/bytes/blob.h"
#include "base/names.h"
#include "protocol/peer/records.h"

namespace app {

// What somebody has copied.
struct copied_t {
    enum kind_t : uint8_t { nothing, text, picture, files };

    // Contents that are the same have the same one at each computer.
    struct id_t {
        uint32_t size = 0, hash = 0;
        friend auto operator<=>(const id_t&, const id_t&) = default;
    };

    copied_t() = default;
    copied_t(kind_t its_kind, blob_t its_bytes, string_t its_origin = {});

    kind_t kind = nothing;
    blob_t bytes;    // UTF-8, a PNG, or of files a "text/uri-list"
    string_t origin; // the fingerprint of the computer from which it came; "" for this one
    id_t id;
};

} // namespace app

namespace peer {

// The same on its way to the other computer.
struct clipboard_payload_t : record_class_t<clipboard_payload_t, 17, 7> {
    enum flags_t : uint8_t { // who doesn't know one drops the record
        seen = 0,            // nothing is copied: it answers one with that turn
        holds = 1,           // nor here: it tells which copy its end has now
        utf8 = 2,
        utf16 = 4,
        png = 8,
    };

    // Before compression. More is neither sent nor taken: so each record fits through the links of a
    // process, too, however badly it can be compressed.
    static constexpr uint32_t max_size = 64'000'000;

    uint8_t flags = seen;
    uint32_t size = 0; // before compression
    blob_t data;
    uint32_t turn = 0; // see clipboard_t; other programs leave it out

    void fields(record_io_t& io) override;
};

} // namespace peer

namespace app {

// Both take seconds for the largest. They ask now and then whether somebody still wants it, and give nothing
// when nobody does, or when there is too much, or it is malformed.
ref_ptr<peer::clipboard_payload_t> pack(const copied_t& copied, const callable_t<bool()>& is_wanted);
std::optional<copied_t> unpack(const peer::clipboard_payload_t& payload, const callable_t<bool()>& is_wanted);

} // namespace app
