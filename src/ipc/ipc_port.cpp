/*
 * Turns what arrives on a link into messages for an actor or a fiber, on the scheduler's thread.
 * Before start(), receive_record() fetches single records; afterwards read() delivers them as
 * messages that count their own bytes until they are destroyed. Too many unread bytes pause the
 * reading, and destroyed messages resume it. Apart from that, all ports of one user add to a
 * common sum, and a port that finds it too high ends its link.
 */
#include "ipc/ipc_port.h"

#include <algorithm>
#include <array>
#include <utility>

#include "actor/scheduler.h"
#include "base/system/platform.h"
#include "base/text/format.h"

namespace app {

using vorlix::blob_msg_t;
using vorlix::close_msg_t;
using vorlix::record_msg_t;
using vorlix::writable_msg_t;

namespace {

constexpr uint32_t max_unread = 1 << 20;
constexpr uint32_t record_overhead = 256; // of memory, for the message and the record's object

// A link reads so much before all others get their turn: 64 small records, or one large one.
constexpr uint32_t read_at_once = 64 * record_overhead;

} // namespace

// A role number past the table is shown as unknown, so pid 812 with role number 9 gives "812
// (unknown)".
string_t ipc_process_t::to_string() const {
    constexpr std::array names = {
        "unknown", "service", "backend", "frontend", "control", "global settings", "settings"};
    const auto number = static_cast<size_t>(role);
    string_t text = string_format("%i (%s", handle.pid, names[number < names.size() ? number : 0]);
    if (role == ipc::role_t::backend || role == ipc::role_t::control)
        text += string_format(":%u", login_session);
    return text + ")";
}

// What the messages of a port hold, which may outlive it. They all stay on its thread.
struct ipc_port_t::intake_t {
    // Null once the port is destroyed; messages and posted calls check it before they touch the
    // port.
    ipc_port_t* port;
    const std::shared_ptr<user_t> user;
    uint64_t unread = 0;
    bool is_paused = false;
    bool reads_later = false;

    // A negative amount takes away: the sum is unsigned and wraps, so adding -356 to 1000 leaves
    // 644.
    void add(int64_t bytes) {
        unread += bytes;
        if (user)
            user->memory += bytes;
    }
};

template <class Notice>
struct ipc_port_t::counted_t : Notice {
    template <class Content>
    counted_t(ipc_port_t& port, Content content, size_t size)
        : Notice(&port, std::move(content), 0, 0), intake(port.intake_),
          bytes(static_cast<int64_t>(size + record_overhead)) {
        intake->add(bytes);
    }
    // Reading resumes at half the limit, 524288 bytes, rather than just below it, so a slow reader
    // doesn't make the port stop and go with each message.
    ~counted_t() override {
        intake->add(-bytes);
        if (intake->is_paused && intake->unread <= max_unread / 2)
            read_later(intake);
    }

    const std::shared_ptr<intake_t> intake;
    const int64_t bytes;
};

ipc_port_t::ipc_port_t(link_end_t end, ipc_process_t process, std::shared_ptr<user_t> user)
    : link_(std::move(end)), process_(process), user_(std::move(user)),
      intake_(std::make_shared<intake_t>(intake_t{this, user_})) {
    if (user_)
        ++user_->links;
    // Watching begins here, before start(), so is_watched_ also tells read() and receive_record()
    // whether the other end is still there.
    scheduler().watch_add(link_.socket(), poll_read, [this](uint32_t) { on_wakeup(); });
}

ipc_port_t::~ipc_port_t() {
    stop();
    unwatch();
    // Messages still held give back their own bytes later through the intake. Only the link's
    // buffers are taken off the user's sum here.
    intake_->port = nullptr;
    if (user_) {
        --user_->links;
        user_->memory -= counted_memory_;
    }
}

void ipc_port_t::unwatch() {
    if (!std::exchange(is_watched_, false))
        return;
    scheduler().watch_remove(link_.socket());
    // The handler is moved out before it runs, so it is called once at most.
    if (on_end_)
        std::exchange(on_end_, nullptr)();
}

void ipc_port_t::on_wakeup() {
    const link_t::news_t news = link_.on_wakeup();
    if (news.has_ended)
        unwatch();
    // The end counts as well as room, or a sender waiting for writable_msg_t would never wake
    // after the other end has gone.
    if ((news.has_room || news.has_ended) && std::exchange(is_writable_wanted_, false))
        port_actor_t::send<writable_msg_t>();
    if (is_started_)
        read();
    else
        port_actor_t::send<wakeup_msg_t>();
    count_memory();
}

// Waits for one record without start(). Null means the deadline passed, the link ended or the
// record couldn't be read. The end is noted before receive(), so records that came in ahead of it
// are still returned.
ref_ptr<packet_t> ipc_port_t::receive_record(fiber::deadline_t deadline) {
    bind_current_loop();
    ref_ptr<packet_t> record;
    for (;;) {
        const bool was_last = !is_watched_;
        const auto bytes = link_.receive();
        count_memory();
        if (!bytes.empty())
            record = link_.read(records());
        if (!bytes.empty() || was_last)
            break;
        if (!link_.prepare_sleep())
            port_actor_t::send<wakeup_msg_t>(); // others have their turn first
        if (!fiber::fiber_wait_for<wakeup_msg_t>(*this, deadline).message)
            break;
    }
    purge();
    unbind_loop();
    return record;
}

void ipc_port_t::start() {
    record_port_t::start();
    is_started_ = true;
    read();
}

void ipc_port_t::read() {
    const uint64_t begin = intake_->unread;
    intake_->is_paused = false;
    // The share is measured in counted bytes. Records of 100 bytes count 356 each: 46 make 16376,
    // still under 16384, so the 47th is read too and then others have their turn.
    while (!has_closed_ && intake_->unread - begin < read_at_once) {
        if (is_watched_ && intake_->unread >= max_unread) { // who has gone has left little, and then the end
            intake_->is_paused = true;
            return;
        }
        const bool was_last = !is_watched_;
        const auto record = link_.receive();
        if (!record.empty()) {
            deliver(record);
        } else if (was_last) {
            has_closed_ = true;
            port_actor_t::send<close_msg_t>();
        } else if (link_.prepare_sleep()) {
            return;
        } else {
            break; // more often follows at once, and then nobody needs to wake us
        }
    }
    if (!has_closed_)
        read_later(intake_);
}

void ipc_port_t::read_later(const std::shared_ptr<intake_t>& intake) {
    if (!intake->port || std::exchange(intake->reads_later, true))
        return;
    // One call is posted however many messages are destroyed meanwhile. It holds the intake, not
    // the port, and clears reads_later first so that read() can post the next one.
    intake->port->scheduler().post_call([intake] {
        intake->reads_later = false;
        if (intake->port) {
            intake->port->read();
            intake->port->count_memory();
        }
    });
}

void ipc_port_t::deliver(std::span<const uint8_t> record) {
    // The first byte is the record's type, so the record mustn't be empty. Types not registered
    // here are passed on as raw bytes.
    if (!records().has(record.front()))
        port_actor_t::send(make_ref<counted_t<blob_msg_t>>(*this, link_.received(), record.size()));
    else if (auto read = link_.read(records()))
        port_actor_t::send(make_ref<counted_t<record_msg_t>>(*this, std::move(read), record.size()));
    else
        end(); // both ends are of the same version, so this is nobody's mistake
}

void ipc_port_t::send(const packet_t& record) {
    link_.send(record);
    count_memory();
}

// Several requests made while output is pending are answered by one message.
void ipc_port_t::request_writable() {
    if (link_.pending_output() == 0)
        port_actor_t::send<writable_msg_t>();
    else
        is_writable_wanted_ = true;
}

uint64_t ipc_port_t::max_user_memory() {
    constexpr uint64_t least = 256 << 20, most = uint64_t{2} << 30;
    // A quarter of the memory, within bounds: 4 GiB gives 1 GiB, 16 GiB is cut to 2 GiB and 512
    // MiB is raised to 256 MiB.
    static const uint64_t found = std::clamp(system_total_ram() / 4, least, most);
    return found;
}

void ipc_port_t::count_memory() {
    if (!user_)
        return;
    const uint64_t memory = uint64_t{link_.pending_output()} + link_.pending_input();
    // Replaces this port's former share in the user's sum by the present one: from 5000 to 3000
    // bytes, the sum falls by 2000.
    user_->memory += memory - std::exchange(counted_memory_, memory);
    if (user_->memory > max_user_memory() && is_watched_) {
        log_write_l4(log_, "%S has too much waiting", process_.to_string());
        end();
    }
}

ref_ptr<ipc_port_t> ipc_port_t::open_link() {
    link_end_t end = link_.open_link();
    // The new port shares the user, so opening more links doesn't raise the limit.
    return end.is_valid() ? make_ref<ipc_port_t>(std::move(end), process_, user_) : nullptr;
}

} // namespace app
