#pragma once

#include <memory>
#include <stdexcept>

#include "base/bytes/reader.h"
#include "display/frame_exchange.h"
#include "display/picture_coder.h"
#include "display/picture_decoder.h"
#include "display/remote_picture.h"
#include "display/test_pictures.h"
#include "protocol/registry.h"

// For tests and benchmarks: a capture, a coder, the wire and the viewer, with a clock that the test moves.
namespace app {

class test_line_t {
public:
    coding_settings_t settings;
    uint64_t now_ms = 10000;
    uint64_t bytes = 0;
    uint32_t room = UINT32_MAX; // for each frame
    picture_coder_t coder;

    // The frame isn't changed any more, as long as the line may have it.
    void show(const surface_t& frame, uint64_t after_ms = 33) {
        now_ms += after_ms;
        coder.tidy(now_ms);
        if (frame.size() != size_) {
            size_ = frame.size();
            producer_ = std::make_unique<frame_producer_t>("test");
            consumer_ = producer_->create_consumer();
            rates_ = change_rate_map_t(size_, now_ms); // the consumer's run by the real clock
            coder.restart();
        }
        producer_->submit(frame);
        const bool is_new = consumer_->fetch();
        if (is_new)
            rates_.count(consumer_->changed(), now_ms);
        rates_.end_period(now_ms);
        if (is_new)
            transmit(consumer_->changed(), consumer_->moved());
        else
            transmit(block_map_t(size_), block_map_t(size_));
    }
    bool rest() { // false when half a second isn't enough, or a minute where there is little room
        for (int i = 0; i < (room == UINT32_MAX ? 10 : 1200) && coder.has_more(); ++i) {
            now_ms += 50;
            transmit(block_map_t(size_), block_map_t(size_));
        }
        return !coder.has_more();
    }
    const surface_t& seen() const { return picture_->shown(); }

private:
    void transmit(const block_map_t& changed, const block_map_t& moved) {
        if (coder.begin(consumer_->frame(), settings)) {
            decoder_.restart(size_);
            if (!picture_ || picture_->size() != size_)
                picture_ = make_ref<remote_picture_t>(size_);
        }
        picture_coder_t::batches_t received;
        for (const auto& batch : coder.code(
                 {consumer_->frame(), changed, moved, consumer_->displacement(), rates_, room}, now_ms))
            received.push_back(carry(*batch));
        if (received.empty())
            return;
        block_map_t drawn(size_);
        if (!decoder_.decode(received, picture_->shown(), picture_->hidden(), drawn))
            throw std::runtime_error("a frame can't be read");
        picture_->show(drawn);
    }
    ref_ptr<peer::batch_t> carry(const peer::batch_t& batch) {
        byte_fifo_t wire;
        byte_writer_be_t writer(wire);
        bytes += prot_write_typed(batch, writer);
        byte_reader_be_t reader(wire);
        prot_registry_t records;
        records.set<peer::batch_t>();
        const auto copy = packet_cast<peer::batch_t>(records.read(reader));
        if (!copy || reader.remaining() > 0)
            throw std::runtime_error("a batch isn't read as it was written");
        return copy;
    }

    extent_t size_;
    std::unique_ptr<frame_producer_t> producer_;
    std::unique_ptr<frame_consumer_t> consumer_;
    change_rate_map_t rates_;
    picture_decoder_t decoder_;
    ref_ptr<remote_picture_t> picture_;
};

} // namespace app
