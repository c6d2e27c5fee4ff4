#pragma once

#include "base/processes/login_session.h"
#include "config/setting.h"
#include "feature/service_subject.h"
#include "roster/discovery.h"

namespace app {

// Searches the local networks, and tells the windows who is there. The relay network gives the key for that:
// so there is no search before the first connection to it.
class discovery_service_t final : public service_subject_t {
public:
    discovery_service_t(service_process_t& process, ipc_record_table_t& table);
    ~discovery_service_t() override;

private:
    FIBER_MSG(changed_msg_t); // a setting, or who sits here
    FIBER_MSG(asked_msg_t);   // by a window

    struct user_t {
        string_t name;
        blob_t picture;
    };
    struct window_t {
        ipc_port_t* port;
        bool is_begun = false;
        std::vector<uint32_t> news = {}; // who has changed since it was told
    };

    void run();
    void ask_for_key();
    void update();
    std::optional<discovery_t::settings_t> wanted() const;
    ipc::neighbour_t own() const;
    void on_changed(uint32_t id);
    void tell_all();
    bool tell(window_t& window) const; // false when it has to read first

    const log_source_t log_{"discovery"};
    service_process_t& process_;
    const ref_ptr<vorlix::vorlix_client> relay_;
    std::map<uint32_t, user_t> users_; // by their user IDs
    std::vector<window_t> windows_;

    string_t key_;
    uint32_t key_request_ = 0;
    std::optional<discovery_t::settings_t> settings_; // with which it searches
    std::unique_ptr<discovery_t> discovery_;
    fiber::timer_t news_timer_{false};
    bool is_telling_ = false; // the timer runs
    bool is_first_news_ = true;

    const ref_ptr<fiber::fiber_t> fiber_;
    const callable_t<void()> on_setting_;
    setting_t<bool> has_discovery_, is_enabled_, is_hidden_;
    setting_t<uint32_t> id_;
    setting_t<string_t> alias_, network_id_;
    setting_t<string_t> group_;
    setting_t<uint32_t> port_, repeat_interval_, repeat_limit_, buffer_interval_, port_range_, verbose_;
    std::optional<login_session_observer_t> login_observer_;
};

} // namespace app
