#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "base/containers/callable.h"
#include "base/threads/msg_loop.h"
#include "base/threads/msg_port.h"
#include "base/threads/worker_pool.h"
#include "ipc/link.h"
#include "ipc/packet_sender.h"

namespace app {

// A link for a process with a pool of workers:
//
//   ipc_channel_t channel(pool, connect_to_service(service_folder(true)));
//   channel.add_handler(record_handler<ipc::settings_page_t>(this, &tray_t::on_page));
//   channel.set_handler([this] { on_service_gone(); });
//   pool.call([&] { channel.start(); });
//   channel.send(hello);
//
// All handlers run on the workers, or on a strand of them, one at a time and in the order of the records.
// While one runs, nothing more is read, so the sender notices when they are slow. One thread, "ipc", watches
// all links of the process.
class ipc_channel_t final : public packet_sender_t {
public:
    ipc_channel_t(worker_pool_t& pool, link_end_t end)
        : ipc_channel_t(pool, std::move(end), pool.workers()) {}
    ipc_channel_t(worker_pool_t& pool, link_end_t end, dispatcher_t& handlers);
    ~ipc_channel_t() override { stop(); }

    worker_pool_t& owner() const { return pool_; }
    bool is_connected() const { return link_ && !has_ended_; }

    // Before the start.
    void set_handler(callable_t<void()> on_end) {
        on_end_ = std::move(on_end);
    } // once, after the last record
    void set_connect_handler(callable_t<void()> on_link) { on_link_ = std::move(on_link); }

    // Both on the pool's control thread; they do nothing the second time.
    void start();
    void stop(); // ends the link; when it returns, no handler runs any more

    // The oldest link that the service has opened to this process. Invalid when none waits.
    link_end_t accept() { return link_ ? link_->accept_link() : link_end_t(); }

    // On any thread, at any time. What is sent without a link, or after its end, is dropped.
    void send(const packet_t& record) override;
    uint32_t pending_output() const override { return link_ ? link_->pending_output() : 0; }
    void add_handler(record_handler_t handler) override { receiver_.add_handler(std::move(handler)); }
    void remove_handler(uint8_t type) override { receiver_.remove_handler(type); }

private:
    void on_wakeup();
    void read();

    log_source_t log_{"ipc channel"};
    worker_pool_t& pool_;
    const std::unique_ptr<link_t> link_;
    std::shared_ptr<msg_loop_t> loop_; // of all channels, between start and stop

    callable_t<void()> on_end_, on_link_;
    record_receiver_t receiver_;

    std::atomic<uint32_t> wakeups_ = 0; // that read() has still to look after
    std::atomic<bool> has_ended_ = false;
    std::atomic<bool> is_stopping_ = false;
    msg_port_t port_;
};

} // namespace app
