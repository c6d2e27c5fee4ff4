#include "recordings/recording_queue.h"

#include "base/errors/exception.h"
#include "base/files/directories.h"
#include "base/files/paths.h"
#include "base/files/user_rights.h"
#include "base/system/user.h"

namespace app {

namespace {

constexpr uint64_t most_waiting = 64 << 20;
constexpr uint64_t most_waiting_of_all = 4 * most_waiting; // where disks hang for many sessions
constexpr size_t enough_to_write = 64 << 10;               // in one call

std::atomic<uint64_t> waiting_of_all = 0; // bytes of this process's recordings

} // namespace

recording_queue_t::recording_queue_t(order_t order, callable_t<void()> on_end)
    : shared_(std::make_shared<shared_t>()) {
    shared_->on_end = std::move(on_end);
    const bool has_thread = disk_.post([shared = shared_, order = std::move(order)] {
        bool is_open = false;
        try {
            const string_t folder = order.folder.is_empty() ? recordings_dir() : order.folder;
            recording_header_t header = order.header;
            if (const auto user = find_user(order.user_id))
                header.local_name = user->name;
            take_user_rights(order.user_id);
            is_open = path_is_absolute(folder) && shared->writer.open(folder, order.name, header);
        } catch (const exception_t& error) {
            log_write_l4("recording", "%S", error.message());
        }
        if (!is_open)
            shared->end();
    });
    if (!has_thread)
        shared_->end();
}

recording_queue_t::~recording_queue_t() {
    pass_on();
    (void)disk_.post([shared = shared_, flags = flags_] { shared->end(flags); });
}

void recording_queue_t::shared_t::end(uint64_t flags) {
    writer.finish(flags);
    if (const auto told = std::exchange(on_end, {}))
        told();
}

uint8_t* recording_queue_t::add(const recorded_t& head, std::span<const uint8_t> record) {
    if (waiting() + record.size() > most_waiting || waiting_of_all > most_waiting_of_all)
        return nullptr;
    if (gathered_.size() + record.size() > enough_to_write)
        pass_on();
    uint8_t bytes[recorded_t::longest_written];
    gathered_.insert(gathered_.end(), bytes, bytes + head.write(bytes));
    gathered_.insert(gathered_.end(), record.begin(), record.end());
    return gathered_.data() + gathered_.size() - record.size();
}

void recording_queue_t::pass_on() {
    if (gathered_.empty())
        return;
    shared_->waiting += gathered_.size();
    waiting_of_all += gathered_.size();
    const auto part = std::make_shared<std::vector<uint8_t>>(std::move(gathered_));
    gathered_ = {};
    gathered_.reserve(enough_to_write + recorded_t::longest_written);
    (void)disk_.post([shared = shared_, part, flags = flags_] {
        if (shared->on_end && !shared->writer.write(*part))
            shared->end(flags);
        shared->waiting -= part->size();
        waiting_of_all -= part->size();
    });
}

} // namespace app
