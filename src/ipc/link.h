#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <span>

#include "base/bytes/blob.h"
#include "base/bytes/fifo.h"
#include "base/errors/log.h"
#include "ipc/link_end.h"
#include "ipc/link_output.h"
#include "protocol/packet.h"
#include "protocol/registry.h"

namespace app {

struct link_ring_t;

// The core of both fronts, ipc_channel_t and ipc_port_t: records between two processes of this computer.
//
//   send() -> output -> a ring of 1 MiB in shared memory -> receive()         and the same the other way
//
// A ring has one writer and one reader, so it needs no lock. The socket only carries a byte to wake the other
// end, when that sleeps, and new links from the service. It closes when a process dies, however it dies.
//
// The other end may be hostile, and write to all of the memory at any time.
class link_t {
public:
    static constexpr uint32_t max_record = 64 << 20;
    static constexpr uint32_t max_output = 64 << 20; // who lets so much wait loses the link

    explicit link_t(link_end_t end);

    // On any thread. Records that come after the link's end are dropped.
    void send(const packet_t& record);
    uint32_t pending_output() const; // bytes for which the ring has no room yet
    void end();                      // both ends find it so, once they have read what is in the ring

    // One thread watches the socket, and calls this whenever it can be read.
    struct news_t {
        bool has_ended = false; // nothing more will be written: stop watching
        bool has_room = false;  // all output has left, after some had to wait
        bool has_links = false;
    };
    news_t on_wakeup();
    fd_handle_t& socket() { return socket_; }

    // One thread at a time. The next record, with its type code, which stays valid until the next call; empty
    // when no more has come as a whole. Then a wakeup follows, unless prepare_sleep() says that something has
    // come meanwhile.
    std::span<const uint8_t> receive();
    blob_t received() const; // the same, to keep
    bool prepare_sleep();
    void nap(); // waits for a moment, since an answer often comes sooner than other threads could wake for it
    ref_ptr<packet_t> read(const prot_registry_t& records) const; // that record; what can't be read is logged
    uint32_t pending_input() const { return large_filled_; }      // of a record that hasn't come as a whole

    // Whether the other end has said something to this process itself that hasn't been received: it waits
    // behind what is to be passed on, or was lost with the link.
    bool has_unheard() const;

    // The service opens a new link to the same process. Invalid when 32 wait there.
    link_end_t open_link();
    link_end_t accept_link(); // in that process, the oldest; invalid when none waits
    bool is_other_gone() const;

private:
    bool flush();
    uint32_t write_ring(std::span<const uint8_t> bytes);
    uint32_t read_ring(std::span<uint8_t> to);
    std::span<const uint8_t> next_record();
    bool fill_buffer();
    bool fill_large();
    void wake(std::atomic<uint32_t>& sleeps);
    static void nap(std::atomic<uint32_t>& sleeps, const std::atomic<uint32_t>& position, uint32_t known);
    void break_off(const char* reason);

    log_source_t log_{"link"};
    const bool is_service_;
    fd_handle_t socket_;
    const shared_memory_t memory_;
    std::atomic<bool> has_ended_ = false;

    mutable std::mutex send_mutex_; // for the next six
    link_ring_t& out_;
    uint32_t written_ = 0;
    uint32_t out_read_ = 0;  // the reader's position, as last seen
    byte_fifo_t record_out_; // the one that is being sent, but for its large blobs
    link_output_t output_;   // what the ring has no room for
    bool is_waiting_ = false;

    // The reader's. Small records are cut out of the buffer, a large one gets a block of its own.
    link_ring_t& in_;
    uint32_t read_ = 0;
    uint32_t in_written_ = 0; // the writer's position, as last seen
    bool is_rest_ = false;    // up to there, since the other end is gone
    std::unique_ptr<uint8_t[]> buffer_;
    uint32_t buffer_start_ = 0;
    uint32_t buffer_end_ = 0;
    uint32_t large_size_ = 0;
    uint32_t large_filled_ = 0;
    blob_t large_;
    std::span<const uint8_t> received_; // the last record
    uint32_t heard_ = 0;                // of those for this process itself
    bool is_broken_ = false;

    std::mutex links_mutex_; // for the next two
    std::deque<link_end_t> new_links_;
    uint32_t links_waiting_ = 0; // at the other end
};

} // namespace app
