#pragma once

#include <string>
#include <vector>

#include "channels/files/folders.h"
#include "channels/files/name_memory.h"

namespace app {

// Finds what some names in a folder stand for, and all that is in them: a folder always before its content.
// It waits for disks, and needs no more open files for deep trees.
//
// Links are followed, or are items by themselves. One that leads nowhere, or to a folder above it, is told as
// a link; so is, behind its folder, what can't be read, and a chosen name that is gone.
//
// Returns false where `found` has: it gets the item with its path, and the folder in which it lies.
using on_found_t = callable_t<bool(const peer::file_info_t& info, int folder)>;
bool walk_files(const fd_handle_t& base, std::vector<std::string> names, links_t links,
                const on_found_t& found);

// Many paths in little memory, by their number.
class path_tree_t {
public:
    // Its folder came before it, and since then only what lies in that. False where there are too many.
    [[nodiscard]] bool add(char_view_t path);
    std::string path(uint32_t item) const;
    uint32_t count() const { return static_cast<uint32_t>(items_.size()); }

private:
    static constexpr uint32_t no_folder = UINT32_MAX;
    struct item_t {
        uint32_t folder;
        uint32_t length;
        uint64_t name; // where it begins
    };
    name_memory_t memory_; // of what follows
    std::vector<item_t> items_;
    std::string names_;
    struct open_t {
        std::string path;
        uint32_t item;
    };
    std::vector<open_t> way_; // to the newest item
};

} // namespace app
