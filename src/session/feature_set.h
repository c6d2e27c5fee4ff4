#pragma once

#include "feature/session_feature.h"
#include "ipc/session_channel.h"

namespace app {

// The features of one session, in its process. It belongs to the session's strand, but for what says
// otherwise.
class feature_set_t {
public:
    using stage_t = session_feature_t::stage_t;
    using states_t = permission_map_t<peer::feature_state_t>;

    feature_set_t(feature_session_t& session, const feature_list_t& makers);
    ~feature_set_t(); // once no call comes any more

    // On any thread
    template <class T>
    T* find() const {
        for (const auto& entry : entries_) {
            if (T* const found = dynamic_cast<T*>(entry->feature.get()))
                return found;
        }
        return nullptr;
    }
    template <class T>
    std::vector<T*> find_all() const {
        std::vector<T*> all;
        for (const auto& entry : entries_) {
            if (T* const found = dynamic_cast<T*>(entry->feature.get()))
                all.push_back(found);
        }
        return all;
    }
    bool supports(permission_id_t permission) const;
    std::optional<bool> choice(permission_id_t permission) const;
    bool can_choose(permission_id_t permission) const;

    void add_handlers(session_channel_t& peer, packet_sender_t& service); // of each link
    void set_stage(stage_t stage, result_t reason = result_success);
    void update(const states_t& states); // each is active, or not, when that returns
    void stop();                         // none is
    void choose(permission_id_t permission, bool on);

    // Nothing where no feature knows the command.
    std::optional<session_feature_t::answer_t> on_command(const peer::command_t& command);
    void on_command_result(const peer::command_result_t& result);
    void on_line_changed() { tell_active(&session_feature_t::on_line_changed); }
    void on_monitor_changed() { tell_active(&session_feature_t::on_monitor_changed); }

private:
    struct entry_t {
        std::unique_ptr<session_feature_t> feature;
        bool is_active = false;
    };
    void tell_active(void (session_feature_t::*call)());

    const log_source_t log_{"features"};
    std::vector<std::unique_ptr<entry_t>> entries_;
    states_t states_;
};

} // namespace app
