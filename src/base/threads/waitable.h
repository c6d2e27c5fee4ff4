#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace base {

// Which workers of a pool have nothing to do. Each has a slot, its number.
class slot_table_t {
public:
    explicit slot_table_t(uint32_t count) : is_idle_(count ? count : 1) {}

    uint32_t count() const { return static_cast<uint32_t>(is_idle_.size()); }
    void set_idle(uint32_t slot, bool on);

    // Wakes an idle worker, which counts as busy from then on. While all are busy, nothing happens.
    void wake_one(const std::function<void(uint32_t slot)>& wake);

private:
    std::mutex mutex_;
    std::vector<bool> is_idle_;
};

enum class wait_result_t : int32_t { signalled, timed_out, failed };

// What a poller can watch: a descriptor, or an event that other processes signal and that keeps a descriptor
// for each worker of a pool, so that a signal wakes only one.
class waitable_t {
public:
    virtual ~waitable_t() = default;

    virtual int fd() const = 0; // -1 when there is nothing to wait for
    virtual int fd_for(uint32_t /*slot*/) const { return fd(); }
    virtual void acknowledge(uint32_t /*slot*/) {} // by the poller, when it has found the slot readable
    virtual void set_slots(std::shared_ptr<slot_table_t> /*workers*/) {}
    bool is_valid() const { return fd() >= 0; }
};

// Somebody else's descriptor.
class fd_waitable_t : public waitable_t {
public:
    explicit fd_waitable_t(int fd = -1) : fd_(fd) {}
    void set_fd(int fd) { fd_ = fd; }
    int fd() const override { return fd_; }

private:
    int fd_;
};

// A descriptor with one owner, which closes it.
class fd_handle_t : public waitable_t {
public:
    explicit fd_handle_t(int fd = -1) : fd_(fd) {}
    fd_handle_t(fd_handle_t&& other) noexcept : fd_(other.release()) {}
    fd_handle_t& operator=(fd_handle_t&& other) noexcept {
        reset(other.release());
        return *this;
    }
    ~fd_handle_t() override { close(); }

    int fd() const override { return fd_; }
    int release() { return std::exchange(fd_, -1); }
    void close() { reset(-1); }
    void reset(int fd);

private:
    int fd_;
};

} // namespace base
