#pragma once

#include <initializer_list>
#include <utility>

#include "base/errors/log.h"

namespace base {

// A library that the program uses only where it is installed:
//
//   dynlib_t pulse{"libpulse.so", "libpulse.so.0", "libpulse.so.0.20.0"};
//   if (auto* version = pulse.symbol<const char*()>("pa_get_library_version")) use(version());
//
// The first of the names that loads is kept; without any of them, every symbol is null.
class dynlib_t {
public:
    dynlib_t() = default;
    dynlib_t(std::initializer_list<const char*> names);
    dynlib_t(dynlib_t&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
    dynlib_t& operator=(dynlib_t&& other) noexcept {
        std::swap(handle_, other.handle_);
        return *this;
    }
    ~dynlib_t() { close(); } // its symbols end with it

    template <class T>
    T* symbol(const char* name) const {
        return reinterpret_cast<T*>(find(name));
    }
    void* native_handle() const { return handle_; }
    bool is_loaded() const { return handle_ != nullptr; }
    void close();

private:
    void* find(const char* name) const;

    log_source_t log_{"dynlib"};
    void* handle_ = nullptr;
};

} // namespace base
