/*
 * Moves records from a link to handlers that run on a worker pool. The shared "ipc" thread calls
 * on_wakeup(), which only notes news, raises wakeups_ and posts read() when the count was zero.
 * read() drains the link and sets the count back to zero when nothing is left, so no second read()
 * is queued while one is at work. Past the batch limit it posts itself again and leaves the count
 * alone.
 */
#include "ipc/ipc_channel.h"

#include <mutex>
#include <utility>

#include "base/errors/call_logged.h"

namespace app {

namespace {

// So the others on its worker get their turn while a link never falls silent.
constexpr uint32_t records_at_once = 64;

// The static pointer is weak, so the loop lives as long as some channel holds it, and the next
// start() after that makes a new one.
std::shared_ptr<msg_loop_t> shared_loop() {
    static std::mutex mutex;
    static std::weak_ptr<msg_loop_t> shared;
    const std::lock_guard guard(mutex);
    std::shared_ptr<msg_loop_t> loop = shared.lock();
    if (!loop) {
        loop = std::make_shared<msg_loop_t>();
        loop->start("ipc");
        shared = loop;
    }
    return loop;
}

} // namespace

ipc_channel_t::ipc_channel_t(worker_pool_t& pool, link_end_t end, dispatcher_t& handlers)
    : pool_(pool), link_(end.is_valid() ? std::make_unique<link_t>(std::move(end)) : nullptr),
      port_(handlers) {}

void ipc_channel_t::send(const packet_t& record) {
    if (link_)
        link_->send(record);
}

void ipc_channel_t::start() {
    if (!link_ || loop_)
        return;
    port_.open();
    loop_ = shared_loop();
    loop_->watch_add(link_->socket(), callable_t<void()>(this, &ipc_channel_t::on_wakeup));
}

void ipc_channel_t::stop() {
    if (!loop_)
        return;
    loop_->watch_remove(link_->socket());
    is_stopping_ = true;
    port_.close();
    link_->end();
    loop_.reset();
}

void ipc_channel_t::on_wakeup() {
    const link_t::news_t news = link_->on_wakeup();
    if (news.has_links && on_link_)
        port_.post(on_link_);
    if (news.has_ended) {
        // has_ended_ is set before wakeups_ goes up, so a read() about to sleep fails its exchange
        // and looks again.
        loop_->watch_remove(link_->socket());
        has_ended_ = true;
    }
    if (wakeups_++ == 0)
        port_.post([this] { read(); });
}

void ipc_channel_t::read() {
    uint32_t seen = wakeups_;
    bool may_nap = false;
    for (uint32_t count = 0; !is_stopping_; ++count) {
        if (count == records_at_once)
            return port_.post([this] { read(); });

        // Taken before receive(): were it taken after, the last records and the end could both
        // come in between, and an empty result would pass for the end.
        const bool was_last = has_ended_;
        if (!link_->receive().empty()) {
            call_logged(log_, [&] {
                receiver_.deliver([&](const prot_registry_t& records) { return link_->read(records); });
            });
            may_nap = true;
        } else if (was_last) {
            if (on_end_)
                call_logged(log_, on_end_);
            return; // and leaves wakeups_ as it is, so nothing reads any more
        } else if (std::exchange(may_nap, false)) {
            link_->nap();
        } else if (link_->prepare_sleep() && wakeups_.compare_exchange_strong(seen, 0)) {
            return;
        }
    }
}

} // namespace app
