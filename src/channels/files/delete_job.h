#pragma once

#include <vector>

#include "channels/files/file_job.h"
#include "channels/files/file_walk.h"

namespace app {

// Deletes what has been chosen in a folder, and all that is in it: of links, only themselves. It asks before
// each item until an answer is for all. What has taken an item's name since it was chosen stays.
class delete_job_t final : public file_job_t {
public:
    delete_job_t(uint32_t id, folder_t folder, const array_t<string_t>& names, on_change_t on_change);

private:
    // Which file it is, whatever its name.
    struct identity_t {
        uint64_t inode = 0;
        uint64_t device = 0;
        int64_t birth_ns = 0; // numbers of files come back
        bool is_folder = false;
        bool operator==(const identity_t&) const = default;
    };
    static bool identify(int folder, const std::string& name, identity_t& identity);

    void begin() override;
    void go_on(uint32_t item, file_choice_t choice, bool for_all) override;
    void next(); // until it has to ask
    void remove(uint32_t item);
    bool has_next() const { return !found_.empty(); }

    const folder_t folder_;
    std::vector<std::string> names_;
    fd_handle_t base_;
    path_tree_t paths_;
    std::vector<identity_t> found_; // a folder before its content, so they go from the end
    bool is_for_all_ = false;
};

} // namespace app
