#pragma once

#include <cstdint>
#include <span>

#include "base/errors/io_result.h"
#include "base/errors/log.h"
#include "base/threads/waitable.h"

namespace base {

enum class file_access_t { read, read_write };
enum class file_creation_t { never, if_missing, truncate }; // truncate: creates it, or empties what is there
enum class seek_from_t { start, current, end };

// An open file, used by one thread at a time.
//
//   file_t file(path, file_access_t::read_write, file_creation_t::if_missing, 0600);
//   if (!file.is_open()) return file.last_error();
//
// What fails returns false, 0 or a short count. The reason stays in last_error() until the next open(), so a
// row of calls can be judged once at its end. Only read() and write_all() raise file_io_exception_t.
class file_t {
public:
    file_t() = default;
    file_t(string_t path, file_access_t access, file_creation_t creation = file_creation_t::never,
           uint32_t mode = 0600) {
        open(std::move(path), access, creation, mode);
    }
    ~file_t() { close(); }

    // mode is for a new file only.
    bool open(string_t path, file_access_t access, file_creation_t creation = file_creation_t::never,
              uint32_t mode = 0600);
    void close();
    bool is_open() const { return fd_.is_valid(); }
    const string_t& path() const { return path_; } // "" when closed
    fs_error_t last_error() const { return last_error_; }

    // Against other processes, and against other file_t objects of this one. Waits for the lock.
    bool lock(bool exclusive);
    bool unlock();

    uint64_t size();
    bool truncate() { return resize(0); }
    bool resize(uint64_t length);
    uint64_t tell();
    bool seek(int64_t offset, seek_from_t from = seek_from_t::start);

    size_t write(std::span<const uint8_t> bytes);
    size_t write_text(char_view_t text);
    void write_all(std::span<const uint8_t> bytes);
    size_t read_exact(std::span<uint8_t> buffer); // less only at the end of the file or on an error
    size_t read(std::span<uint8_t> buffer); // what is there; raises at the end and while an error stands

    // In microseconds, of which the file keeps the seconds. A mode of -1 leaves the permissions alone.
    void set_times(int64_t access, int64_t modification, int32_t mode = -1);

private:
    bool succeeds(bool done); // records errno where it isn't

    log_source_t log_{"file"};
    fs_error_t last_error_ = io_ok;
    string_t path_;
    fd_handle_t fd_;
};

// Both go on until all bytes are done, the file ends or an error comes, and return the bytes done. Where they
// are fewer, errno tells the error, or is 0.
size_t read_fully(int fd, std::span<uint8_t> buffer);
size_t write_fully(int fd, std::span<const uint8_t> bytes);

} // namespace base
