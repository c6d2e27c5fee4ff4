#pragma once

#include <atomic>
#include <ctime>
#include <deque>
#include <memory>
#include <mutex>

#include "channels/chat_log.h"
#include "config/translations.h"
#include "feature/session_feature.h"

// What the two people of a session say to each other.
namespace peer {

struct chat_t : record_class_t<chat_t, 27, 4> {
    string_t text;

    void fields(record_io_t& io) override { io.string(text); }
};

} // namespace peer

namespace app {

struct chat_entry_t {
    enum class kind_t : uint8_t {
        own,
        theirs,
        // Notices
        request_sent,
        request_received,
        request_canceled,
        request_rejected,
        session_started,
        session_closed, // its duration follows
        vpn_started,    // with both addresses
        vpn_stopped,
    };
    kind_t kind = kind_t::own;
    time_t time = 0;
    string_t author; // of what somebody has said
    string_t text;   // well-formed UTF-8 without NUL
};

// The newest entries, as many as fit. Each has a number, which stays.
class chat_history_t {
public:
    using entry_t = std::shared_ptr<const chat_entry_t>;

    void add(entry_t entry);
    uint64_t begin() const { return begin_; }
    uint64_t end() const { return begin_ + entries_.size(); }
    const entry_t& at(uint64_t number) const { return entries_[number - begin_]; }

private:
    std::deque<entry_t> entries_;
    uint64_t begin_ = 0;
    size_t size_ = 0;
};

// The same at both ends. It is there where the session is for chat, too.
//
//   chat.send("Which of the two windows do you mean?");
//
//   uint64_t seen = 0;
//   for (const auto& entry : chat.entries(seen)) ...   // whenever refresh() is called: what has come since
class chat_t : public session_feature_t {
public:
    static constexpr size_t longest_text = 65536; // bytes in one record

    chat_t(feature_session_t& session, const translations_t& texts);

    // On any thread
    bool is_there() const;
    bool can_send() const { return is_active_ && is_there(); }
    void pause();                                  // nobody is there, until it is activated anew
    [[nodiscard]] bool send(const string_t& text); // false: nobody gets it
    void add_notice(chat_entry_t::kind_t kind, const string_t& first = {}, const string_t& second = {});
    std::vector<chat_history_t::entry_t> entries(uint64_t& seen); // from that number on
    bool has_log() const;
    void open_log(
        callable_t<void(const string_t& path)> opener); // on a thread that may wait, with all of this in it

protected:
    void on_stage(stage_t stage, result_t reason) override;

private:
    std::vector<record_handler_t> peer_handlers() override {
        return {record_handler<peer::chat_t>(this, &chat_t::on_text)};
    }
    void set_active(bool on) override { is_active_ = on; }
    void on_text(const ref_ptr<peer::chat_t>& record);

    void add(chat_entry_t::kind_t kind, const string_t& author, string_t text);
    string_t peer_name() const;
    string_t log_name() const;

    feature_session_t& session_;
    const translations_t& texts_;
    chat_log_t log_;
    stage_t stage_ = stage_t::ended; // these two belong to the strand
    uint64_t start_ms_ = 0;
    std::atomic<bool> is_active_ = false;
    std::atomic<bool> is_told_ = false; // to the windows, which haven't looked yet
    std::mutex mutex_;                  // guards the history
    chat_history_t history_;
};

} // namespace app
