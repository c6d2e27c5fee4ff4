#include "channels/files/delete_job.h"

#include <fcntl.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <cerrno>

namespace app {

delete_job_t::delete_job_t(uint32_t id, folder_t folder, const array_t<string_t>& names,
                           on_change_t on_change)
    : file_job_t(id, peer::transfer_t::kind_t::remove, std::move(on_change)), folder_(std::move(folder)) {
    transfer_.destination = folder_.path;
    for (const string_t& name : names) {
        if (is_plain_name(name))
            names_.emplace_back(name.view());
        else
            ++transfer_.failed_items;
    }
}

bool delete_job_t::identify(int folder, const std::string& name, identity_t& identity) {
    struct statx status = {};
    if (statx(folder, name.c_str(), AT_SYMLINK_NOFOLLOW, STATX_TYPE | STATX_INO | STATX_BTIME, &status) != 0)
        return false;
    identity = {.inode = status.stx_ino,
                .device = makedev(status.stx_dev_major, status.stx_dev_minor),
                .birth_ns = status.stx_btime.tv_sec * 1'000'000'000 + status.stx_btime.tv_nsec,
                .is_folder = S_ISDIR(status.stx_mode)};
    return true;
}

void delete_job_t::begin() {
    set_state(state_t::walking);
    if (const io_result_t result = open_folder(folder_, base_); result != io_ok)
        return finish(result);
    bool is_too_much = false;
    const bool is_whole =
        walk_files(base_, std::move(names_), links_t::refuse, [&](const peer::file_info_t& info, int folder) {
            identity_t identity;
            if (identify(folder, std::string(last_name(info.path)), identity)) {
                is_too_much = !paths_.add(info.path) || !memory_.take(sizeof(identity));
                if (is_too_much)
                    return false;
                found_.push_back(identity);
                count(info);
            }
            return is_wanted();
        });
    if (is_too_much)
        return finish(io_internal_error);
    if (!is_whole)
        return; // it has been cancelled
    set_state(state_t::running);
    next();
}

void delete_job_t::next() {
    for (; has_next() && is_wanted(); report_progress()) {
        const auto item = static_cast<uint32_t>(found_.size() - 1);
        if (is_for_all_) {
            remove(item);
            continue;
        }
        const std::string path = paths_.path(item);
        fd_handle_t parent;
        peer::file_info_t info;
        struct stat status = {};
        if (open_parent(base_.fd(), path, links_t::refuse, parent) == io_ok &&
            fstatat(parent.fd(), std::string(last_name(path)).c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0)
            info = describe(status, path);
        info.path = path;
        info.set_id(item);
        return ask(info, {});
    }
    if (!has_next())
        finish();
}

void delete_job_t::go_on(uint32_t /*item*/, file_choice_t choice, bool for_all) {
    is_for_all_ = for_all;
    if (choice == file_choice_t::go_on)
        remove(static_cast<uint32_t>(found_.size() - 1));
    else if (for_all)
        found_.clear();
    else
        found_.pop_back();
    next();
}

void delete_job_t::remove(uint32_t item) {
    const identity_t wanted = found_.back();
    found_.pop_back();
    const std::string path = paths_.path(item);
    const std::string name(last_name(path));
    fd_handle_t parent;
    identity_t there;
    io_result_t result = open_parent(base_.fd(), path, links_t::refuse, parent);
    if (result == io_ok) {
        if (!identify(parent.fd(), name, there))
            result = errno == ENOENT ? io_ok : last_result(); // others have removed it
        else if (there != wanted)
            result = io_already_exists;
        else if (unlinkat(parent.fd(), name.c_str(), wanted.is_folder ? AT_REMOVEDIR : 0) != 0)
            result = last_result();
    }
    ++(result == io_ok ? transfer_.done_items : transfer_.failed_items);
    if (result != io_ok)
        log_write_l5(log_, "can't delete \"%S\": %s", path, io_result_name(result));
}

} // namespace app
