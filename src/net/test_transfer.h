#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstring>
#include <vector>

#include "actor/timer.h"
#include "net/channel_stream.h"
#include "net/test_frames.h"

// For tests only: a large transfer on one channel of a connection, and small records on another.
namespace vorlix {

constexpr uint8_t small_channel = 0;
constexpr uint8_t bulk_channel = 3;

struct transfer_t {
    result_t result = result_closed; // of the connection; success once everything has come
    uint64_t bytes = 0;              // of the large transfer, all in their place
    std::vector<double> delays;      // of the small records in milliseconds, sorted

    double delay(double part) const {
        return delays.empty() ? 0
                              : delays[static_cast<size_t>(part * static_cast<double>(delays.size() - 1))];
    }
};

struct small_record_t {
    uint32_t number = 0;
    int64_t moment = std::chrono::steady_clock::now().time_since_epoch().count();
};

// The n-th record of the large transfer.
inline std::vector<uint8_t> bulk_record(uint32_t number) {
    std::vector<uint8_t> record(1 + number * 7919 % 32768);
    for (size_t i = 0; i < record.size(); ++i)
        record[i] = static_cast<uint8_t>(number + i * (number % 251));
    return record;
}

// Returns when the other end has everything, or with the way in which the connection has ended.
inline result_t send_transfer(ref_ptr<stream_t> connection, uint64_t bytes) {
    const auto frames = make_ref<stream_frames_t>(std::move(connection));
    const auto stream = make_ref<channel_stream_t>(frames);
    stream->apply_window();
    frames->set_receiving(true);

    uint32_t bulk_number = 0, small_number = 0;
    fiber::timer_t timer;
    timer.start(1);
    for (uint64_t sent = 0;;) {
        while (sent < bytes && stream->block_limit() > bulk_channel) {
            const auto record = bulk_record(bulk_number++);
            stream->write_block(record, bulk_channel);
            sent += record.size();
            if (sent >= bytes)
                stream->write_block({}, bulk_channel);
        }
        const auto message = fiber::fiber_receive();
        if (!message)
            return result_quit;
        if (msg_cast<fiber::timer_t::expired_msg_t>(*message, timer)) {
            if (sent >= bytes) // what comes behind the end would have the other one close with a reset
                continue;
            const small_record_t record{small_number++};
            stream->write_block({reinterpret_cast<const uint8_t*>(&record), sizeof(record)}, small_channel);
            timer.start(1);
        } else if (const auto* const closed = msg_cast<framed_stream_t::close_msg_t>(*message, *frames)) {
            return closed->result;
        } else if (msg_cast<blob_msg_t>(*message, *stream)) {
            return result_success;
        }
    }
}

inline transfer_t receive_transfer(ref_ptr<stream_t> connection) {
    const auto frames = make_ref<stream_frames_t>(std::move(connection));
    const auto stream = make_ref<channel_stream_t>(frames);
    frames->set_receiving(true);

    transfer_t transfer;
    uint32_t bulk_number = 0;
    while (const auto message = fiber::fiber_receive()) {
        if (const auto* const closed = msg_cast<framed_stream_t::close_msg_t>(*message, *frames)) {
            transfer.result = closed->result;
            break;
        }
        const auto* const record = msg_cast<blob_msg_t>(*message, *stream);
        if (!record)
            continue;
        if (record->channel == small_channel) {
            small_record_t small;
            std::memcpy(&small, record->bytes.data(), std::min<size_t>(sizeof(small), record->bytes.size()));
            if (small.number != transfer.delays.size()) {
                transfer.result = result_hash_mismatch;
                break;
            }
            transfer.delays.push_back(static_cast<double>(small_record_t().moment - small.moment) / 1e6);
        } else if (record->bytes.is_empty()) {
            transfer.result = result_success;
            stream->write_block({}, small_channel);
            break;
        } else if (!std::ranges::equal(record->bytes.bytes(), bulk_record(bulk_number++))) {
            transfer.result = result_hash_mismatch;
            break;
        } else {
            transfer.bytes += record->bytes.size();
        }
    }
    std::ranges::sort(transfer.delays);
    return transfer;
}

} // namespace vorlix
