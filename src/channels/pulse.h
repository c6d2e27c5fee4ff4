#pragma once

#include <vector>

#include "base/names.h"
#include "base/threads/dispatcher.h"
#include "base/threads/thread.h"
#include "channels/pulse_library.h"

namespace app {

struct sound_device_t {
    string_t name; // by which settings know it
    string_t description;
    uint32_t number = 0;
    string_t monitor; // of an output: the source that gives what is played there
};

// What is plugged in, as the sound server has told last. All is empty without one.
struct sound_devices_t {
    struct list_t {
        std::vector<sound_device_t> all;
        string_t standard; // the server's choice, for whoever has made none

        const sound_device_t* find(const string_t& name) const;
        bool has_same(const list_t& other) const;
        // Whoever chooses the device that is the standard wants the standard, at every moment.
        string_t to_setting(const string_t& name) const { return name == standard ? string_t() : name; }
    };
    list_t outputs;
    list_t sources; // microphones, and what the outputs play

    struct visitor_t { // the sound of another computer, as this program plays it
        uint32_t output;
        string_t fingerprint;
    };
    std::vector<visitor_t> visitors;
};

// A process's only connection to the sound server, and the thread "sound" on which all that concerns it runs:
// nobody else ever waits for the server. It is connected while it has users; a new server is found within a
// second, and none is ever started.
//
//   pulse_t pulse;
//   pulse.add(page);              > page.on_devices(), now and after each change
//   pulse.known().outputs
class pulse_t final : public dispatcher_t {
public:
    class user_t {
    public:
        virtual void on_devices() = 0; // on "sound"

    protected:
        ~user_t() = default;
    };

    pulse_t();
    ~pulse_t() override; // after its users
    pulse_t(const pulse_t&) = delete;
    pulse_t& operator=(const pulse_t&) = delete;

    bool is_installed() const { return loop_; } // else it does nothing at all
    bool is_current() const override { return thread_.is_self(); }

    // On any thread
    void add(user_t& user);
    void remove(user_t& user); // when it returns, no call to it runs any more

    // Only on "sound"
    const sound_devices_t& known() const { return devices_; }
    bool is_settled() const;       // for a while, nothing was plugged in or out, or became the standard
    void look_within(uint64_t ms); // asks the server anew

private:
    friend class pulse_stream_t;

    void wake(bool was_empty) override;
    void run();
    void look();
    void connect();
    void disconnect();
    void ask();
    void done(pa_operation* question) const;
    void tell(sound_devices_t devices);

    const log_source_t log_{"sound"};
    const pulse_library_t* const library_;
    pa_mainloop* const loop_;

    // Only for "sound"
    sound_devices_t devices_;
    std::vector<user_t*> users_;
    pa_context* context_ = nullptr;
    uint64_t look_at_ms_ = 0; // 0: never
    uint64_t changed_ms_ = 0;
    bool is_asking_ = false;
    sound_devices_t answers_;
    bool is_ending_ = false;
    thread_t thread_{callable_t<void()>(this, &pulse_t::run)};
};

} // namespace app
