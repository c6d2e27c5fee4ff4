#pragma once

#include <array>
#include <cstdint>

#include "base/errors/log.h"
#include "protocol/packet.h"

namespace base {

// The classes of records that one end of a link accepts, by their type code.
class prot_registry_t {
public:
    template <class T>
    void set() {
        makers_[T::packet_info.type] = &make<T>;
    }
    template <class T>
    bool add() { // false when the type has another class, which stays
        auto& maker = makers_[T::packet_info.type];
        if (!maker)
            maker = &make<T>;
        return maker == &make<T>;
    }
    void clear(uint32_t type);
    bool has(uint8_t type) const { return makers_[type] != nullptr; }

    // Reads the type code and the body. An unknown type, a wrong revision and a body that is too short are
    // logged and give none; what else the class raises goes on to the caller.
    ref_ptr<packet_t> read(byte_reader_t& reader) const;
    // Whether the record that comes next is of a known type. The reader stays where it is.
    bool can_read(byte_reader_t& reader) const;

private:
    template <class T>
    static ref_ptr<packet_t> make() {
        return make_ref<T>();
    }

    log_source_t log_{"records"};
    std::array<ref_ptr<packet_t> (*)(), 256> makers_ = {};
};

// Writes the type code and the body, and returns how many bytes they take.
uint32_t prot_write_typed(const packet_t& record, byte_writer_t& writer);

} // namespace base
