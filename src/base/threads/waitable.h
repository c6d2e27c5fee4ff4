#pragma once

#include <cstdint>
#include <utility>

namespace base {

enum class wait_result_t : int32_t { signalled, timed_out, failed };

// What a poller can watch.
class waitable_t {
public:
    virtual ~waitable_t() = default;

    virtual int fd() const = 0;   // -1 when there is nothing to wait for
    virtual void acknowledge() {} // by the poller, when it has found it readable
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
