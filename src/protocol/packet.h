#pragma once

#include <array>
#include <cstdint>

#include "base/bytes/record_io.h"
#include "base/containers/ref_ptr.h"

namespace base {

// A record that a link carries behind its one-byte type code. A class tells its type, the revision if its
// body starts with one, and its fields:
//
//   struct wake_request_t : packet_class_t<wake_request_t, 24, 0> { // type 24, revision 0
//       string_t group;
//       array_t<mac_address_t> devices;
//
//       void fields(record_io_t& io) override { io.u32(value).string(group).list(devices); }
//   };
//
// (Where many files include the header, it only declares fields(), and the .cpp lists them: that builds
// faster.)
//
// A type code means something on its own link only, so a record is recognised by its class:
//
//   if (const auto request = packet_cast<wake_request_t>(packet))
//       wake(request->devices);
//
// Once sent or received, a packet isn't changed any more, and any thread may read it.

struct packet_info_t {
    static constexpr int no_revision = -1;

    uint8_t type;
    int revision;
};

class packet_t : public ref_object_t {
public:
    static constexpr uint32_t no_sub_id = UINT32_MAX;

    ~packet_t() override;

    uint32_t value = 0; // each class gives it a meaning: the number of a request, a count, flags

    uint8_t type() const { return info_->type; }
    template <class T>
    bool is() const {
        return info_ == &T::packet_info;
    }

    void write_body(byte_writer_t& writer) const;
    void read_body(byte_reader_t& reader); // raises invalid_revision_t
    void body(record_io_t io);             // either, within another record

    // Some records carry the number that they have in their stream. A class that does names the field that
    // holds it.
    uint32_t sub_id() const;
    void set_sub_id(uint8_t id);

protected:
    explicit packet_t(const packet_info_t& info);

    virtual void fields(record_io_t& io); // a class without any says so with an empty one
    virtual uint8_t* sub_id_field() { return nullptr; }

private:
    const packet_info_t* info_; // by its address the class is known
};

// The answer to a request, which has the type code before it.
class response_packet_t : public packet_t {
public:
    result_t result;

protected:
    using packet_t::packet_t;
};

// The base is packet_t, or what the records of a family have in common beyond it.
template <class Self, uint8_t type, int revision = packet_info_t::no_revision, class Base = packet_t>
class packet_class_t : public Base {
public:
    static constexpr packet_info_t packet_info{type, revision};

protected:
    packet_class_t() : Base(packet_info) {}
};

template <class T>
ref_ptr<T> packet_cast(const ref_ptr<packet_t>& packet) { // empty when it is of another class
    return ref_ptr<T>(packet && packet->is<T>() ? static_cast<T*>(packet.get()) : nullptr);
}

// Two records that many packets contain.

struct address_entry_t {
    uint8_t kind = 0;
    uint32_t address = 0; // IPv4
    uint16_t port = 0;

    void fields(record_io_t& io) { io.u8(kind).u32(address).u16(port); }
    friend bool operator==(const address_entry_t&, const address_entry_t&) = default;
};

struct text_record_t {
    string_t text;
    std::array<uint32_t, 4> words = {};

    void fields(record_io_t& io) {
        uint8_t unused = 0;
        io.u8(unused).string(text).u32(words[0], words[1], words[2], words[3]);
    }
};

} // namespace base
