#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "base/bytes/writer.h"
#include "base/threads/msg_loop.h"
#include "feature/quiet_session.h"
#include "ipc/packet_sender.h"
#include "protocol/registry.h"

// For tests only.
namespace app {

// One end of a session whose other end is in this process, too, without a line between them: for a feature
// that needs neither window nor X server. What it says goes through its bytes, as between computers.
template <class Feature>
class feature_end_t : public quiet_session_t {
public:
    static constexpr uint32_t data_channel = 8;

    template <class... T>
    feature_end_t(worker_pool_t& pool, config_store_t& settings, session_side_t side, T&... others)
        : side_(side), process_{.settings = settings, .pool = pool, .ui = ui, .x11 = *no_x11()},
          choices_(settings, [] {}), strand_(pool.workers()) {
        ui.start("ui");
        feature = std::make_unique<Feature>(*this, others...);
        session_feature_t& made = *feature;
        for (record_handler_t& handler : made.peer_handlers()) {
            handler.call = [this, call = handler.call](const ref_ptr<packet_t>& record) {
                return (instead_ && instead_(record)) || !is_active_ || call(record);
            };
            receiver_.add_handler(std::move(handler));
        }
    }
    virtual ~feature_end_t() {
        set_active(false);
        ui.send([this] { feature = nullptr; });
        ui.stop();
    }

    void set_other(feature_end_t* other) {
        const std::lock_guard guard(mutex_);
        other_ = other;
    }
    void set_active(bool on) {
        strand_.send([this, on] {
            if (std::exchange(is_active_, on) != on)
                static_cast<session_feature_t&>(*feature).set_active(on);
        });
    }
    // The line takes no more content of files when it has carried that.
    void set_limit(uint64_t data_bytes) {
        limit_ = data_bytes;
        strand_.send([this] {
            if (is_active_)
                static_cast<session_feature_t&>(*feature).on_line_changed();
        });
    }
    // In place of the feature, on the strand, where it returns true. None: the feature gets all again.
    void take_instead(callable_t<bool(const ref_ptr<packet_t>&)> call) {
        strand_.send([&] { instead_ = std::move(call); });
    }
    void say(const peer::record_t& record) { send(record, 0); } // as a program of its own would
    uint64_t data_bytes() const { return data_bytes_; }         // of the records with files

    session_side_t side() const override { return side_; }
    const process_t& process() const override { return process_; }
    peer_choices_t& choices() override { return choices_; }
    void send(const peer::record_t& record, uint8_t /*key*/) override {
        byte_fifo_t bytes;
        byte_writer_be_t writer(bytes);
        prot_write_typed(record, writer);
        if (record.channel() == data_channel)
            data_bytes_ += bytes.size();
        const std::lock_guard guard(mutex_);
        if (!other_)
            return;
        other_->strand_.post([other = other_, blob = blob_t(bytes.unread())] {
            other->receiver_.deliver([&](const prot_registry_t& records) {
                byte_reader_be_t reader(blob);
                reader.share(blob);
                return records.read(reader);
            });
        });
    }
    bool has_room(uint32_t channel) const override { return channel != data_channel || data_bytes_ < limit_; }
    strand_t& strand() override { return strand_; }

    msg_loop_t ui;
    std::unique_ptr<Feature> feature;

private:
    static x_dispatcher_t* no_x11() {
        alignas(x_dispatcher_t) static std::byte nothing[sizeof(x_dispatcher_t)];
        return reinterpret_cast<x_dispatcher_t*>(nothing);
    }

    const session_side_t side_;
    const process_t process_;
    peer_choices_t choices_;
    std::mutex mutex_; // guards the next one
    feature_end_t* other_ = nullptr;
    std::atomic<uint64_t> limit_ = UINT64_MAX;
    std::atomic<uint64_t> data_bytes_ = 0;
    bool is_active_ = false; // only for the strand, as the next one
    callable_t<bool(const ref_ptr<packet_t>&)> instead_;
    record_receiver_t receiver_;
    strand_t strand_;
};

} // namespace app
