#pragma once

#include <map>
#include <memory>
#include <vector>

#include "base/threads/timers.h"
#include "config/setting.h"
#include "ipc/service_port.h"
#include "roster/records.h"

namespace app {

enum class presence_t : uint8_t { unknown, offline, online, not_monitored };

// Who is online, for windows, on their thread:
//
//   watch_ = states.watch({123456789}, [this](const auto& found) { show(found.at(123456789)); });
//
// The call comes as soon as that is known, and after each change, for as long as the watch lives. Where the
// relay hasn't told it for a minute, it is unknown.
class online_states_t {
public:
    using found_t = std::map<uint32_t, presence_t>; // of each ID
    using call_t = callable_t<void(const found_t&)>;

    // A process has one, which outlives all watches: they share the service's answers.
    online_states_t(lasting_sender_t& service, config_store_t& settings, dispatcher_t& ui,
                    uint32_t patience_ms = 60000);

    class watch_t {
    public:
        ~watch_t();
        watch_t(const watch_t&) = delete;
        watch_t& operator=(const watch_t&) = delete;

    private:
        friend class online_states_t;
        watch_t(online_states_t& states, uint32_t number) : states_(states), number_(number) {}
        online_states_t& states_;
        const uint32_t number_;
    };
    [[nodiscard]] std::unique_ptr<watch_t> watch(const std::vector<uint32_t>& ids, call_t call);

private:
    struct list_t {
        array_t<uint32_t> ids;
        call_t call;
        found_t found = {};
    };

    void ask(uint32_t number, const array_t<uint32_t>& ids);
    void ask_all();
    void on_states(const ref_ptr<ipc::online_states_t>& news);
    void set(uint32_t number, const callable_t<presence_t(uint32_t index)>& state_of);
    void set_all(presence_t state);

    const uint64_t patience_us_;
    std::map<uint32_t, list_t> lists_;
    uint32_t last_number_ = 0;
    service_port_t service_;
    posix_timer_t silence_;
    setting_t<bool> is_wanted_;
};

} // namespace app
