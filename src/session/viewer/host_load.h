#pragma once

#include <atomic>

#include "feature/session_feature.h"

namespace app {

// A viewer's: hosts with other systems tell when their network or their disk is busy. Then it isn't the line
// that makes him wait.
class host_load_t final : public session_feature_t {
public:
    explicit host_load_t(feature_session_t& session) : session_(session) {}
    bool is_network_busy() const { return is_network_busy_; }
    bool is_disk_busy() const { return is_disk_busy_; }

private:
    std::vector<record_handler_t> peer_handlers() override;
    void set_active(bool on) override;
    void set(std::atomic<bool>& which, bool on);

    feature_session_t& session_;
    std::atomic<bool> is_network_busy_ = false, is_disk_busy_ = false;
};

} // namespace app
