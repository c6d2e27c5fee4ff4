#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>

#include "base/bytes/record_io.h"
#include "base/errors/exception.h"
#include "base/errors/result.h"
#include "base/files/file.h"
#include "base/files/file_system.h"

namespace relay_server {

// A record that outlives the process. Each change is in its file before anybody hears of it, and the file is
// replaced as a whole: whoever is killed leaves the old record or the new one.
template <class Record>
class kept_t {
public:
    explicit kept_t(base::string_t path) : path_(std::move(path)) { // raises when it can't be read
        if (!base::path_exists(path_))
            return;
        base::file_t file(path_, base::file_access_t::read);
        if (!file.is_open())
            throw base::exception_t("File I/O error: it can't be read: " + path_);
        base::blob_t bytes = base::blob_alloc(static_cast<uint32_t>(file.size()));
        bytes.truncate(static_cast<uint32_t>(file.read_exact({bytes.writable(), bytes.size()})));
        base::byte_reader_be_t reader(bytes);
        base::record_io_t(reader).revision(revision).record(record_);
        if (reader.failed())
            throw base::exception_t("File I/O error: it is damaged: " + path_);
    }

    const Record& operator*() const { return record_; }
    const Record* operator->() const { return &record_; }

    // The call changes a copy, which counts when it returns vorlix_success and the file is written.
    template <class Change>
    base::result_t change(Change&& change) {
        Record changed = record_;
        if (const base::result_t result = change(changed); result != base::vorlix_success)
            return result;
        if (!write(changed))
            return base::vorlix_internal_error;
        record_ = std::move(changed);
        return base::vorlix_success;
    }

private:
    static constexpr uint8_t revision = 1;

    // Without fsync(), which would hold up all sessions: what a process has written, its death doesn't undo.
    bool write(const Record& record) const {
        base::byte_fifo_t bytes;
        base::byte_writer_be_t writer(bytes);
        writer.write_u8(revision);
        base::record_write(writer, record);
        const base::string_t fresh = path_ + ".new";
        const base::fd_handle_t file(open(fresh.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
        return base::write_fully(file.fd(), bytes.unread()) == bytes.size() &&
               rename(fresh.c_str(), path_.c_str()) == 0;
    }

    const base::string_t path_;
    Record record_;
};

} // namespace relay_server
