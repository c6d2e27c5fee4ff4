#pragma once

#include "channels/files/files.h"
#include "feature/quiet_session.h"
#include "session/viewer/test_other_host.h"

// For tests only.
namespace app {

// The computer that is seen serves its files, beside the rest that a test_other_host_t does.
class test_file_host_t final : public quiet_session_t {
public:
    test_file_host_t(worker_pool_t& pool, config_store_t& settings, dispatcher_t& ui, test_other_host_t& host)
        : process_{.settings = settings, .pool = pool, .ui = ui, .x11 = *no_x11()}, choices_(settings, [] {}),
          host_(host), strand_(pool.workers()), files_(std::make_unique<files_t>(*this)) {
        std::vector<record_handler_t> handlers = feature().peer_handlers();
        for (record_handler_t& handler : handlers)
            handler.call = [this, call = handler.call](const ref_ptr<packet_t>& record) {
                strand_.post([this, call, record] {
                    if (is_active_)
                        call(record);
                });
                return true;
            };
        host.add_handlers(std::move(handlers));
    }
    ~test_file_host_t() {
        set_active(false);
        process_.ui.send([this] { files_ = nullptr; });
    }
    void set_active(bool on) {
        strand_.send([this, on] {
            if (std::exchange(is_active_, on) != on)
                feature().set_active(on);
        });
    }

private:
    session_side_t side() const override { return session_side_t::host; }
    const process_t& process() const override { return process_; }
    peer_choices_t& choices() override { return choices_; }
    void send(const peer::record_t& record, uint8_t /*key*/) override { host_.say(record); }
    strand_t& strand() override { return strand_; }
    session_feature_t& feature() { return *files_; }
    static x_dispatcher_t* no_x11() { // files need none
        alignas(x_dispatcher_t) static std::byte nothing[sizeof(x_dispatcher_t)];
        return reinterpret_cast<x_dispatcher_t*>(nothing);
    }

    const process_t process_;
    peer_choices_t choices_;
    test_other_host_t& host_;
    bool is_active_ = false; // only for the strand
    strand_t strand_;
    std::unique_ptr<files_t> files_;
};

} // namespace app
