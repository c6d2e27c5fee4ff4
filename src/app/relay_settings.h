#pragma once

#include "config/setting.h"
#include "link/node.h"
#include "session/service/service_records.h"

namespace app {

// The settings that the relay network fixes for this computer, for all of its processes. They hold while the
// relay is out of reach, too: system.conf has a copy.
class relay_settings_t {
public:
    // The call gets each change, to pass it on to the other processes.
    relay_settings_t(config_store_t& store, ref_ptr<vorlix::vorlix_client> client,
                     callable_t<void(const ipc::managed_values_t&)> publish);

    void run(); // on a fiber of its own, which ends first

    bool is_on() const { return is_on_.get(); }
    const ipc::managed_values_t& current() const { return current_; } // all of them

private:
    using answer_t = vorlix::notification_query_response_t;

    void fetch();
    bool change(const answer_t& part); // false when it doesn't belong to what is here
    void load_copy();
    void save_copy(const answer_t& all);

    log_source_t log_{"relay settings"};
    config_store_t& store_;
    const ref_ptr<vorlix::vorlix_client> client_;
    const callable_t<void(const ipc::managed_values_t&)> publish_;
    const setting_t<bool> is_on_{store_, layer_id_t::none, "kl.features.vorlix_config_layer"};
    ipc::managed_values_t current_;
};

} // namespace app
