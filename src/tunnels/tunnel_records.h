#pragma once

#include "protocol/peer/records.h"
#include "tunnels/tunnel_rules.h"

// What the services of two computers tell each other about tunnels, and a service and its window.
//
//   viewer                      host
//   55 (0), 54 request    >
//                         <     55 (0), 54 acknowledge     both listen now
//   51 connect            >                                from either side
//   52 data, 52 ...       <>    55 for what has been taken
//   52 without bytes      <>    one direction is over
//                         <     57 the ports that the host can't open, whenever they have changed
//
// All but 55 go through the one channel, so that none overtakes another.
namespace peer {

template <class Self, uint8_t type, uint8_t channel_number>
struct tunnel_record_t : packet_class_t<Self, type, 0, record_t> {
    uint8_t channel() const override { return channel_number; }
};

// A program has connected to a port of the sender's side. The one who accepts it chooses the number, whose
// upper half is his own.
struct tunnel_connect_t : tunnel_record_t<tunnel_connect_t, 51, 6> {
    string_t host;
    uint16_t port = 0;
    uint64_t connection = 0;

    void fields(record_io_t& io) override { io.string(host).u16(port).u64(connection); }
};

struct tunnel_data_t : tunnel_record_t<tunnel_data_t, 52, 6> {
    uint32_t number = 0; // of the record in its direction, from 0
    uint64_t connection = 0;
    blob_t data;

    void fields(record_io_t& io) override { io.u32(number).u64(connection).blob(data); }
};

struct tunnel_close_t : tunnel_record_t<tunnel_close_t, 53, 6> { // both directions
    uint64_t connection = 0;

    void fields(record_io_t& io) override { io.u64(connection); }
};

struct tunnel_config_t : tunnel_record_t<tunnel_config_t, 54, 6> {
    enum kind_t : uint8_t { request = 0, acknowledge = 1 };

    kind_t kind = request;
    app::tunnel_config_t config; // as the receiver sees it

    void fields(record_io_t& io) override { io.u8(kind).record(config); }
};

// Behind the acknowledgement, unless there are none. Some hosts never tell, and some viewers don't listen.
struct tunnel_taken_t : tunnel_record_t<tunnel_taken_t, 57, 6> {
    array_t<uint16_t> ports;

    void fields(record_io_t& io) override { io.list(ports); }
};

// So many more bytes may come for the connection. For number 0: this side counts, and each connection begins
// with so many. Then a connection's ends are told one by one.
struct tunnel_credit_t : tunnel_record_t<tunnel_credit_t, 55, 2> {
    uint64_t connection = 0;
    uint32_t bytes = 0;

    uint8_t channel() const override { return connection ? 2 : 6; } // the latter ahead of the rules
    void fields(record_io_t& io) override { io.u64(connection).u32(bytes); }
};

} // namespace peer

namespace local {

// The window to its service: the rules that are to run. None end all tunnels.
struct tunnel_rules_t : packet_class_t<tunnel_rules_t, 66, 0> {
    app::tunnel_config_t config;

    void fields(record_io_t& io) override { io.record(config); }
};

// And back, whenever that has changed.
struct tunnel_ports_t : packet_class_t<tunnel_ports_t, 66, 0> {
    bool is_running = false;       // both sides have the rules
    array_t<uint16_t> listening;   // of this computer
    array_t<uint16_t> taken;       // by another program, or not for this user
    array_t<uint16_t> shared;      // by another session, which leads them to the same place
    array_t<uint16_t> taken_there; // as `taken`, of the other computer

    void fields(record_io_t& io) override {
        io.boolean(is_running).list(listening).list(taken).list(shared).list(taken_there);
    }
};

} // namespace local
