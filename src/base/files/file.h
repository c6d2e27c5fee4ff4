#pragma once

#include <cstdint>
#include <span>

#include "base/errors/log.h"
#include "base/threads/waitable.h"

namespace base {

enum class file_access_t { read, read_write };
enum class file_creation_t { never, if_missing, truncate }; // truncate: creates it, or empties what is there

// An open file, used by one thread at a time.
//
//   file_t file(path, file_access_t::read_write, file_creation_t::if_missing, 0600);
//   if (!file.is_open()) return errno_to_result(errno);
class file_t {
public:
    file_t() = default;
    file_t(const string_t& path, file_access_t access, file_creation_t creation = file_creation_t::never,
           uint32_t mode = 0600) {
        open(path, access, creation, mode);
    }

    // mode is for a new file only.
    bool open(const string_t& path, file_access_t access, file_creation_t creation = file_creation_t::never,
              uint32_t mode = 0600);
    void close() { fd_.close(); }
    bool is_open() const { return fd_.is_valid(); }

    uint64_t size() const; // 0, too, where it can't be told
    bool resize(uint64_t length);
    bool seek(uint64_t offset);

    // As write_fully() and read_fully().
    size_t write(std::span<const uint8_t> bytes);
    size_t write_text(char_view_t text);
    size_t read_exact(std::span<uint8_t> buffer);

private:
    log_source_t log_{"file"};
    fd_handle_t fd_;
};

// Both go on until all bytes are done, the file ends or an error comes, and return the bytes done. Where they
// are fewer, errno tells the error, or is 0.
size_t read_fully(int fd, std::span<uint8_t> buffer);
size_t write_fully(int fd, std::span<const uint8_t> bytes);

} // namespace base
