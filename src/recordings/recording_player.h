#pragma once

#include <memory>

#include "base/threads/dispatcher.h"
#include "ipc/packet_sender.h"
#include "recordings/recording_format.h"

namespace app {

// A recorded session in place of the line to another computer. Behind it are the same screen and sound as in
// a real one, which get each record when its time has come:
//
//   the file    > recording_reader_t    > this    > session_channel_t    > screen, sound
//
// To go ahead, all records up to there come at once, but for the sound; to go back, all from the first one
// on, unless none has come since. So decoding alone decides how long that takes.
class recording_player_t final : public packet_sender_t {
public:
    // All calls come where the records do.
    struct screen_t {
        callable_t<void(const recording_header_t& film)> on_open; // before the first record
        callable_t<void(result_t why)> on_end;                    // it can't be played, or not any further
        callable_t<void()> on_rewind;                             // the first record comes next
        callable_t<void(bool on)> hold; // what comes now isn't shown before it has ended
    };
    recording_player_t(const string_t& path, dispatcher_t& handlers, screen_t screen);
    ~recording_player_t() override;
    void start(); // once, when all handlers are there
    void stop();  // when it returns, none runs any more

    // For the windows, on any thread.
    struct status_t {
        uint64_t position_ms = 0, length_ms = 0;
        std::optional<uint64_t> aim_ms = {}; // while it goes there
        bool is_paused = false;
    };
    status_t status() const;
    void set_paused(bool on);
    void set_speed(double factor); // there is sound at 1 only
    void seek(uint64_t to_ms);     // less than a second away, nothing happens
    void restart();                // also out of a pause

    void send(const packet_t& /*record*/) override {} // nobody is there
    uint32_t pending_output() const override { return 0; }
    void add_handler(record_handler_t handler) override;
    void remove_handler(uint8_t type) override;

private:
    class film_t;
    const std::shared_ptr<film_t> film_; // its thread may wait for a disk for longer than the player lives
};

} // namespace app
