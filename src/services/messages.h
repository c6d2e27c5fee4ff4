#pragma once

#include <map>
#include <vector>

#include "base/threads/timers.h"
#include "config/setting.h"
#include "ipc/service_port.h"
#include "services/message_records.h"
#include "services/msg_channel.h"

namespace app {

// The relay's messages, for the windows of one process, on their thread:
//
//   messages.subscribe(msg_channel_t::session_end, this, [this] { refresh(); });
//   if (const msg_channel_t* const message = messages.get(msg_channel_t::session_end)) show(*message);
//
// All of a user's processes keep them in his settings, with the pictures beside: what one has been told, none
// asks for again. The relay is asked for what isn't there, for what is too old, and when it has told of news.
class msg_channel_store {
public:
    // It outlives all subscribers.
    msg_channel_store(lasting_sender_t& service, config_store_t& settings, dispatcher_t& ui,
                      dispatcher_t& workers);

    // The call comes whenever get() gives something else.
    void subscribe(uint32_t channel, const void* owner, callable_t<void()> changed);
    void unsubscribe(const void* owner);

    const msg_channel_t* get(uint32_t channel) const; // null where there is nothing to show
    void ask(uint32_t channel);                       // there is news, whatever is kept
    void close(uint32_t channel);                     // the user has seen enough of this message
    // What the user does with a message. The relay hears of it if the message asks for that.
    void report(msg_channel_t::event_t event, const msg_channel_t& message);

private:
    enum : uint32_t { off, open, closed }; // the states of a channel. The administrator may set the first

    struct subscriber_t {
        const void* owner;
        uint32_t channel;
        callable_t<void()> changed;
    };

    using messages_t = std::map<uint32_t, msg_channel_t>; // by their channels

    // On the thread of the windows
    void load();
    void look_after(); // asks for what is missing, and wakes up when something gets old
    uint32_t state(uint32_t channel) const;
    void set_state(uint32_t channel, uint32_t state);

    // On a worker
    messages_t read(const string_t& text, const string_t& language, const messages_t& known) const;
    void keep(const ipc::message_answer_t& answer, const string_t& language);
    string_t keep_new(const msg_channel_t& message, const blob_t& picture);
    string_t prolonged(uint32_t channel, const string_t& language, uint64_t end) const;

    const log_source_t log_{"messages"};
    config_store_t& settings_;
    messages_t messages_;
    std::map<uint32_t, uint64_t> next_questions_; // by their channels, in microseconds since 1970
    std::map<uint32_t, uint64_t> shown_;          // when, by their channels and monotonic_ms()
    string_t asked_in_;                           // this language
    std::vector<subscriber_t> subscribers_;
    uint32_t loads_ = 0;
    bool is_loaded_ = false;
    service_port_t service_;
    posix_timer_t clock_;
    setting_t<bool> are_wanted_;
    setting_t<string_t> language_;
    setting_t<string_t> data_;
    setting_t<string_t> states_;
    service_port_t workers_; // behind the settings, which its calls read on another thread
};

} // namespace app
