#pragma once

#include <cstdint>
#include <span>

#include "base/containers/callable.h"
#include "base/errors/log.h"
#include "base/text/string.h"

namespace base {

enum class ipc_object_kind_t : int32_t { unnamed, global, local, numbered };

// Names what the processes of an installation share: memory, mutexes and events. The scope is the program's
// short name, which stands in front of all its objects.
class ipc_object_name_t {
public:
    explicit ipc_object_name_t(string_t scope) : scope_(std::move(scope)) {}
    // The value counts for a numbered object only; number 0 makes it a global one.
    ipc_object_name_t(ipc_object_kind_t kind, string_t name, string_t scope, int32_t value = 0);

    ipc_object_name_t with_suffix(char_view_t suffix) const; // "name_suffix"
    string_t full_name() const;                              // "scope_name"

    ipc_object_kind_t kind() const { return kind_; }
    const string_t& scope() const { return scope_; }
    void set_scope(string_t scope) { scope_ = std::move(scope); }
    int32_t value() const { return value_; }
    bool is_set() const { return kind_ != ipc_object_kind_t::unnamed; }

    friend bool operator==(const ipc_object_name_t&, const ipc_object_name_t&) = default;

private:
    ipc_object_kind_t kind_ = ipc_object_kind_t::unnamed;
    string_t name_;
    string_t scope_;
    int32_t value_ = 0;
};

// Memory that several processes map. The object outlives them all, until somebody removes its file from
// /dev/shm. What stands in it may come from any local user: trust neither its size nor its content.
class shared_memory_t {
public:
    shared_memory_t() = default;
    ~shared_memory_t() { close(); }
    shared_memory_t(const shared_memory_t&) = delete;
    shared_memory_t& operator=(const shared_memory_t&) = delete;

    // Each closes this object first, and leaves it closed when it returns false. New memory is zero. What
    // exists already keeps its own size.
    //
    // prepare runs while every other process that opens the object waits. One that died may have left the
    // memory sized but not prepared: prepare looks at it, not at was_created().
    bool open_or_create(const ipc_object_name_t& name, uint32_t size,
                        const callable_t<void()>& prepare = nullptr);
    // Fails where the object exists, and removes it, so that the next call makes a fresh one.
    bool create(const ipc_object_name_t& name, uint32_t size);
    bool open_existing(const ipc_object_name_t& name);
    void close();

    bool is_valid() const { return data_ != nullptr; }
    void* data() const { return data_; }
    size_t size() const { return size_; }
    std::span<uint8_t> bytes() const { return {static_cast<uint8_t*>(data_), size_}; }
    bool was_created() const { return was_created_; } // by the last open
    void set_quiet(bool quiet) { is_quiet_ = quiet; } // about a creation that fails

private:
    bool map(int fd, uint32_t size_if_new);

    log_source_t log_{"shared_memory"};
    void* data_ = nullptr;
    size_t size_ = 0;
    bool was_created_ = false;
    bool is_quiet_ = false;
};

} // namespace base
