#pragma once

#include "base/files/test_support.h"
#include "base/threads/msg_loop.h"
#include "config/resources.h"
#include "net/test_sockets.h"
#include "relay/vorlix_client.h"

// For tests only.
namespace vorlix {

// Waits, in a fiber, until something comes true.
template <class Condition>
bool comes_true(Condition condition) {
    const deadline_t deadline(enough_time);
    while (!condition()) {
        if (deadline.left() == 0 || !fiber::fiber_sleep(5))
            return false;
    }
    return true;
}

// The settings and the identity of a computer, as its service has them. They stay in its folder.
struct test_computer_t {
    explicit test_computer_t(const scratch_dir_t& folder, const std::string& more_settings = {}) {
        disk.start("conf");
        store.add_text_layer(layer_id_t::defaults,
                             string_t(embedded_resource("defaults.txt")) + embedded_resource("network.txt"));
        store.add_text_layer(layer_id_t::custom_defaults, more_settings);
        store.add_file_layer(layer_id_t::system, folder / "system.conf", 0644);
        store.add_file_layer(layer_id_t::service, folder / "service.conf", 0600);
        store.save_on(disk);
    }

    string_t setting(const char* key) const {
        const auto found = store.read(key);
        return found ? found->text : "(none)";
    }
    void set(const char* key, const char* value) { store.write(layer_id_t::system, key, value); }

    ref_ptr<vorlix_client> make_client() { // in a fiber
        if (!identity)
            identity = identity_setup(store, disk);
        return make_ref<vorlix_client>(store, identity, receivers);
    }

    msg_loop_t disk;
    config_store_t store;
    receivers_t receivers;
    ref_ptr<identity_t> identity;
};

} // namespace vorlix
