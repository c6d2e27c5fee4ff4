#pragma once

#include <initializer_list>

namespace base {

// A library that the program uses only where it is installed:
//
//   const dynlib_t pulse{"libpulse.so", "libpulse.so.0", "libpulse.so.0.20.0"};
//   if (auto* version = pulse.symbol<const char*()>("pa_get_library_version")) use(version());
//
// The first of the names that loads is kept; without any of them, every symbol is null. It is never closed:
// its threads and types may outlive every user.
class dynlib_t {
public:
    dynlib_t(std::initializer_list<const char*> names);

    template <class T>
    T* symbol(const char* name) const {
        return reinterpret_cast<T*>(find(name));
    }
    bool is_loaded() const { return handle_ != nullptr; }

private:
    void* find(const char* name) const;

    void* handle_ = nullptr;
};

} // namespace base
