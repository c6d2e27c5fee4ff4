#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <type_traits>

#include "base/bytes/reader.h"
#include "base/bytes/writer.h"
#include "base/errors/result.h"

namespace base {

// Writes or reads the fields of a record, which lists them once for both, in the order of the wire:
//
//   struct monitor_t {
//       uint16_t width = 0, height = 0;
//       string_t name;
//       array_t<uint32_t> rates;
//       uint8_t shape = 0;
//       uint32_t radius = 0;
//
//       void fields(record_io_t& io) {
//           io.u16(width, height).string(name).list(rates).u8(shape);
//           if (shape == 1) // what stands in front has been read by now
//               io.u32(radius);
//       }
//   };
//
//   record_write(writer, monitor);
//   record_io_t(reader).record(monitor); // then ask reader.failed()
//
// While it writes, a listing leaves the record as it is: others may be reading it.
class record_io_t {
public:
    explicit record_io_t(byte_writer_t& writer) : writer_(&writer) {}
    explicit record_io_t(byte_reader_t& reader) : reader_(&reader) {}

    // Each method names the form on the wire. The member may be signed, an enum or wider than that.
    template <class... T>
    record_io_t& u8(T&... fields) {
        return (number<uint8_t>(fields), ..., *this);
    }
    template <class... T>
    record_io_t& u16(T&... fields) {
        return (number<uint16_t>(fields), ..., *this);
    }
    template <class... T>
    record_io_t& u32(T&... fields) {
        return (number<uint32_t>(fields), ..., *this);
    }
    template <class... T>
    record_io_t& u64(T&... fields) {
        return (number<uint64_t>(fields), ..., *this);
    }
    template <class... T>
    record_io_t& varint(T&... fields) { // of 32 bits, or of 64 for a member of that size
        return (variable(fields), ..., *this);
    }
    template <class... T>
    record_io_t& boolean(T&... fields) {
        static_assert((std::is_same_v<T, bool> && ...));
        return u8(fields...);
    }

    template <class... T>
    record_io_t& string(T&... fields) { // u32 count, then the bytes, as for a blob
        return (text(fields), ..., *this);
    }
    record_io_t& string_sized(string_t& field, uint32_t count_bits); // 8 or 16
    template <class... T>
    record_io_t& blob(T&... fields) {
        return (block(fields), ..., *this);
    }
    record_io_t& optional_blob(blob_t& field);    // a bool, then the blob if there is one
    record_io_t& bytes(std::span<uint8_t> field); // without a count

    record_io_t& result(result_t& field);        // category as u8, code as u32
    record_io_t& vorlix_status(result_t& field); // the code as u8, or 0 for a result of another category

    template <class... T>
    record_io_t& record(T&... records) {
        return (records.fields(*this), ..., *this);
    }

    template <class T>
    record_io_t& own_form(T& field) { // of what writes and reads itself, as an endpoint
        writer_ ? field.write(*writer_) : field.read(*reader_);
        return *this;
    }

    // An array_t behind a u32 count. Its entries are records, texts, blobs, results, byte arrays,
    // or numbers in the width of their type. What else they are is told:
    //   io.list(keys, [&](auto& key) { io.varint(key); })
    struct by_type_t {};
    template <class List, class Each = by_type_t>
    record_io_t& list(List& entries, Each each = {}) {
        return list_sized(entries, 32, each);
    }
    template <class List, class Each = by_type_t>
    record_io_t& list_sized(List& entries, uint32_t count_bits, Each each = {});

    // The revision byte of a format. Another one than ours raises invalid_revision_t.
    record_io_t& revision(uint8_t ours);

    // For fields at the end that older senders leave out. Always true when writing.
    bool more() const { return writer_ || reader_->remaining() > 0; }

    // For what is done by hand. One of the two is null.
    byte_reader_t* reader() const { return reader_; }
    byte_writer_t* writer() const { return writer_; }

private:
    template <class Wire, class T>
    void number(T& field) {
        static_assert(sizeof(T) >= sizeof(Wire), "the member can't hold what is read");
        using signed_t = std::make_signed_t<Wire>;
        auto value = static_cast<std::conditional_t<std::is_signed_v<T>, signed_t, Wire>>(field);
        if (writer_)
            return writer_->write_number(value);
        reader_->read_number(value);
        field = static_cast<T>(value);
    }
    template <class T>
    void variable(T& field) {
        uint64_t value = static_cast<std::conditional_t<(sizeof(T) > 4), uint64_t, uint32_t>>(field);
        if (writer_) {
            writer_->write_varint64(value);
            return;
        }
        reader_->read_varint64(value);
        field = static_cast<T>(value);
    }
    void text(string_t& field);
    void block(blob_t& field);
    uint32_t count(uint32_t held, uint32_t count_bits); // returns how many entries to go through

    template <class T>
    void entry(T& field) {
        if constexpr (std::is_class_v<T>)
            record(field);
        else if constexpr (sizeof(T) == 1)
            u8(field);
        else if constexpr (sizeof(T) == 2)
            u16(field);
        else if constexpr (sizeof(T) == 4)
            u32(field);
        else
            u64(field);
    }
    void entry(string_t& field) { string(field); }
    void entry(blob_t& field) { blob(field); }
    void entry(result_t& field) { result(field); }
    template <size_t n>
    void entry(std::array<uint8_t, n>& field) {
        bytes(field);
    }

    byte_writer_t* writer_ = nullptr;
    byte_reader_t* reader_ = nullptr;
};

template <class T>
void record_write(byte_writer_t& writer, const T& record) {
    record_io_t(writer).record(const_cast<T&>(record));
}

template <class List, class Each>
record_io_t& record_io_t::list_sized(List& entries, uint32_t count_bits, Each each) {
    const auto go_through = [&](auto& field) {
        if constexpr (std::is_same_v<Each, by_type_t>)
            entry(field);
        else
            each(field);
    };
    uint32_t left = count(writer_ ? entries.count() : 0, count_bits);
    if (writer_) {
        for (auto& field : entries) {
            if (left-- == 0)
                break;
            go_through(field);
        }
        return *this;
    }
    entries.clear();
    for (; left > 0 && !reader_->failed(); --left) { // so no more entries are made than bytes were sent
        if constexpr (requires { entries.push({}); })
            go_through(entries.push({}));
        else
            go_through(entries.append({}));
    }
    return *this;
}

} // namespace base
