#pragma once

#include <array>
#include <cstdint>

#include "base/containers/array.h"
#include "base/names.h"
#include "protocol/packet.h"

namespace vorlix {

// The packets of the relay network. Computers that are connected directly speak them, too. A request carries
// a number in its `value`. Its answer has the next type code and the same number, and it ends after its
// status unless that is vorlix_success (a result_success won't do):
//
//   struct alias_request_t : request_class_t<alias_request_t, 4> {
//       string_t alias;
//       void content(record_io_t& io) override { io.string(alias); }
//   };
//   struct alias_response_t : response_class_t<alias_response_t, 5> { ... the same ... };

class request_packet_t : public packet_t {
protected:
    using packet_t::packet_t;

    void fields(record_io_t& io) final {
        io.u32(value);
        content(io);
    }
    virtual void content(record_io_t& /*io*/) {}
};

class answer_packet_t : public response_packet_t {
protected:
    using response_packet_t::response_packet_t;

    void fields(record_io_t& io) final {
        io.u32(value).vorlix_status(result);
        if (result == vorlix_success)
            content(io);
        else
            failure(io);
    }
    virtual void content(record_io_t& /*io*/) {}
    virtual void failure(record_io_t& /*io*/) {}
};

template <class Self, uint8_t type, int revision = 0>
using request_class_t = packet_class_t<Self, type, revision, request_packet_t>;
template <class Self, uint8_t type, int revision = 0>
using response_class_t = packet_class_t<Self, type, revision, answer_packet_t>;

// An answer that tells nothing but its status.
template <uint8_t type>
struct status_response_t : response_class_t<status_response_t<type>, type> {};

using device_id_t = std::array<uint8_t, 16>;

} // namespace vorlix
