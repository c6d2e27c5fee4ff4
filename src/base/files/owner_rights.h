#pragma once

#include <cstdint>
#include <vector>

#include "base/text/string.h"

namespace base {

// In a folder of their own, users can put links, fifos and locks in the place of any file, at any moment. So
// root works there with the rights of that user, and can reach nothing that the user couldn't:
//
//   const owner_rights_t rights(path);
//   const fd_handle_t file(open(path.c_str(), ...));
//
// They are those of whoever owns the first folder on the way to the path that isn't root's. They hold for
// this thread, until the object goes; what is open stays open. Meanwhile no fiber waits, and no thread is
// started, which would keep them. For any other process than root's, and in root's own folders, nothing
// changes.
class owner_rights_t {
public:
    explicit owner_rights_t(const string_t& path); // raises where the system doesn't give them
    ~owner_rights_t();
    owner_rights_t(const owner_rights_t&) = delete;
    owner_rights_t& operator=(const owner_rights_t&) = delete;

    bool are_borrowed() const { return are_borrowed_; }

private:
    void give_back();

    bool are_borrowed_ = false;
    std::vector<uint32_t> groups_; // root's own
};

} // namespace base
