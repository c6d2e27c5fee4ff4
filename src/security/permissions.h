#pragma once

#include <array>
#include <cstdint>

#include "base/containers/array.h"
#include "base/names.h"

namespace app {

// What a remote user can be allowed to do on this computer. The numbers travel between computers.
enum class permission_id_t : uint32_t {
    input,
    audio,
    clipboard,
    block_input,
    sas, // the key combination that no program catches: kept and sent like the others, but never offered
    file_manager,
    lock_desk,
    record_session,
    whiteboard,
    tcp_tunnel,
    vpn,
    privacy_feature,
    clipboard_files,
    restart,
    sysinfo,
    user_pointer,
    count, // of those above
};

constexpr std::array all_permissions = [] {
    std::array<permission_id_t, static_cast<size_t>(permission_id_t::count)> ids{};
    for (uint32_t number = 0; number < ids.size(); ++number)
        ids[number] = permission_id_t{number};
    return ids;
}();

// One T for each permission. A number from outside that is none raises "index".
template <class T>
class permission_map_t {
public:
    explicit permission_map_t(const T& value = {}) { entries_.fill(value); }

    T& operator[](permission_id_t id) {
        if (static_cast<uint32_t>(id) >= entries_.size())
            throw invalid_argument_exception_t("index");
        return entries_[static_cast<uint32_t>(id)];
    }
    const T& operator[](permission_id_t id) const { return const_cast<permission_map_t&>(*this)[id]; }
    auto begin() { return entries_.begin(); }
    auto end() { return entries_.end(); }
    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }

    friend bool operator==(const permission_map_t&, const permission_map_t&) = default;

private:
    std::array<T, all_permissions.size()> entries_;
};

enum class permission_value_t : uint32_t {
    off,
    on,
    unset, // nobody has said; it grants nothing
};
using permission_values_t = permission_map_t<permission_value_t>;

array_t<permission_id_t> permission_granted_list(const permission_values_t& values);

// All three take any number; one that is no permission has no name, and "ERROR" in the log.
char_view_t permission_key_name(permission_id_t id);   // "lock_desk", as settings call it
char_view_t permission_trace_name(permission_id_t id); // "lock account"
// The setting under "kl.security." that held the permission before there were profiles: "lock_account".
char_view_t permission_legacy_key(permission_id_t id); // sas has none

} // namespace app
