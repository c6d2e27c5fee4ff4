#pragma once

#include <cstdint>
#include <string>
#include <unordered_set>
#include <vector>

#include "base/errors/log.h"
#include "channels/files/folders.h"
#include "channels/files/name_memory.h"

namespace app {

// What comes from another computer into one folder of this one. Names and content are a stranger's; nothing
// he sends lands outside, or where a link leads.
//
//   arriving_files_t files(folder);
//   files.make_folder(info);                   // its path: "photos"
//   arriving_file_t file(files, info);         // "photos/one.jpg": only into folders that came before it
//   if (file.open() == io_ok && file.write(bytes) == io_ok && file.finish(replaces) == io_ok) ...
//   files.finish();
//
// Until a file is whole it lies beside its place under a name of its own, ".one.jpg.HASH.part", with mode
// 0600. It stays there when the object goes, and the next try finds it.
//
// All of it waits for disks: see disk_thread_t. One thread at a time.
class arriving_files_t {
public:
    explicit arriving_files_t(fd_handle_t folder) : base_(std::move(folder)) {}

    // What is at that place already, by itself: a link as one. io_file_not_found where nothing is.
    io_result_t find(char_view_t path, peer::file_info_t& info) const;

    // io_already_exists where there is one: enter_folder() puts into that what follows.
    io_result_t make_folder(const peer::file_info_t& source);
    io_result_t enter_folder(const peer::file_info_t& source);

    // The folders that were made get their times and modes, when nothing more is written in them. To be
    // called before the object goes.
    void finish();

private:
    friend class arriving_file_t;
    struct made_t {
        string_t path;
        uint64_t device, inode;
    };
    static uint64_t memory_of(const peer::file_info_t& folder);
    io_result_t parent_of(char_view_t path, fd_handle_t& parent) const;
    void fill(const peer::file_info_t& source, const struct stat& status, uint32_t mode);
    void reopen_folder(const peer::file_info_t& source, const fd_handle_t& parent, const struct stat& status);

    const log_source_t log_{"arriving files"};
    const fd_handle_t base_;
    name_memory_t memory_; // of the next two
    std::vector<made_t> made_;
    std::unordered_set<std::string> folders_; // into which something may be put
};

bool is_arriving_file(char_view_t name); // one that isn't whole yet, by its name

class arriving_file_t {
public:
    arriving_file_t(const arriving_files_t& files, peer::file_info_t source)
        : files_(files), source_(std::move(source)) {}
    arriving_file_t(const arriving_file_t&) = delete;
    arriving_file_t& operator=(const arriving_file_t&) = delete;

    uint64_t kept() const; // so many bytes lie here from an earlier try
    io_result_t open(); // io_file_busy while somebody else writes it. Bytes are added to those that are there
    // Instead of that: what has its place already, only to compare it. Nothing takes it away.
    io_result_t open_old();
    bool is_open() const { return file_.is_valid(); }
    uint64_t size() const { return size_; }

    io_result_t read(uint64_t offset, std::span<uint8_t> bytes) const;
    io_result_t write(std::span<const uint8_t> bytes);
    io_result_t cut(uint64_t size); // what is behind was wrong

    // With the source's times and mode it takes its place. io_already_exists where something else has, unless
    // it replaces that; a folder is never replaced.
    io_result_t finish(bool replaces);
    void discard();

private:
    bool has_own_name() const;

    const arriving_files_t& files_;
    const peer::file_info_t source_;
    fd_handle_t parent_, file_;
    bool is_old_ = false;
    uint64_t size_ = 0;
};

} // namespace app
