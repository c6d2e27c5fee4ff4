#include "base/errors/log.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <mutex>
#include <utility>
#include <vector>

#include "base/text/utf8.h"

namespace base {

namespace {

constexpr off_t max_file_size = 1048576;
constexpr off_t kept_file_size = 943719;
constexpr size_t max_message = 1023;
constexpr size_t max_line = 1151;

constexpr const char* log_level_names[] = {
    "invalid", "explode", "auth", "crash", "error", "warning", "info", "debug"};

std::atomic<bool> is_switched_on = true;
std::atomic<uint32_t> threshold = 6;
thread_local int32_t context_id = 0;

void write_at(int fd, off_t position, char_view_t bytes) {
    while (!bytes.empty()) {
        const ssize_t written = pwrite(fd, bytes.data(), bytes.size(), position);
        if (written < 0) {
            if (errno == EINTR)
                continue;
            std::fprintf(stderr, "Write failed (%d)\n", errno);
            return;
        }
        position += written;
        bytes.remove_prefix(written);
    }
}

class logger_t {
public:
    void set_path(const string_t& path) {
        const std::lock_guard guard(mutex_);
        path_ = path;
        if (fd_ >= 0)
            close(std::exchange(fd_, -1));
    }
    string_t path() {
        const std::lock_guard guard(mutex_);
        return path_;
    }
    void set_role(const char* role) {
        const std::lock_guard guard(mutex_);
        role_ = view_substr(char_view_t(role), 0, 15);
    }
    string_t role() {
        const std::lock_guard guard(mutex_);
        return role_;
    }

    // Under the file lock the end of the file stands still, for this process and the others. The descriptor
    // isn't opened for appending: then the kernel would append what belongs to the front when the file is
    // cut.
    bool write(char_view_t line) {
        const std::lock_guard guard(mutex_);
        if (!open_file())
            return false;
        TEMP_FAILURE_RETRY(flock(fd_, LOCK_EX));
        append(line);
        flock(fd_, LOCK_UN);
        return true;
    }

private:
    void append(char_view_t line) {
        struct stat state;
        if (fstat(fd_, &state) != 0) {
            std::fprintf(stderr, "ERROR: %d\n", errno);
            return;
        }
        write_at(fd_, state.st_size, line);
        const off_t size = state.st_size + static_cast<off_t>(line.size());
        if (size > max_file_size)
            keep_newest(size);
    }

    // Deleted or renamed. Where this thread has a user's rights, it may not see the file.
    bool is_elsewhere() const {
        struct stat own, named;
        if (fstat(fd_, &own) != 0)
            return false;
        if (stat(path_.c_str(), &named) != 0)
            return errno == ENOENT;
        return own.st_ino != named.st_ino || own.st_dev != named.st_dev;
    }

    bool open_file() {
        struct stat state;
        if (fd_ >= 0 && !is_elsewhere())
            return true;
        // Nobody else may open it: whoever can read a file can lock it, and would stop this process. Whoever
        // deletes it, or renames it as logrotate does, wants to see in a new one what comes now.
        const int fresh = open(path_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
        if (fresh >= 0) {
            if (fd_ >= 0)
                close(fd_);
            fd_ = fresh;
            if (fstat(fd_, &state) == 0 && S_ISREG(state.st_mode)) // not /dev/null
                fchmod(fd_, 0600);                                 // an older one
            return true;
        }
        if (fd_ >= 0) // its folder has gone, too
            return true;
        std::fprintf(stderr, "Could not create the logfile (%d)\n", errno);
        std::fputs("Logging error.", stderr);
        return false;
    }

    void keep_newest(off_t size) {
        std::vector<char> newest(kept_file_size);
        size_t read = 0;
        while (read < newest.size()) {
            const off_t position = size - kept_file_size + static_cast<off_t>(read);
            const ssize_t n = pread(fd_, newest.data() + read, newest.size() - read, position);
            if (n < 0 && errno == EINTR)
                continue;
            if (n <= 0)
                return;
            read += n;
        }
        write_at(fd_, 0, {newest.data(), newest.size()});
        if (ftruncate(fd_, kept_file_size) != 0)
            std::fprintf(stderr, "ERROR: %d\n", errno);
    }

    std::recursive_mutex mutex_;
    string_t path_;
    string_t role_;
    int fd_ = -1;
};

logger_t& logger() {
    static auto* const writer = new logger_t; // records may come until the very end of the process
    return *writer;
}

string_t record_line(const log_source_t& source, uint32_t level, char_view_t message) {
    timeval now;
    gettimeofday(&now, nullptr);
    tm utc;
    gmtime_r(&now.tv_sec, &utc);
    char thread_name[16] = "";
    prctl(PR_GET_NAME, thread_name);

    // One record is one line, whatever a peer put into its texts.
    string_t text = utf8_cut(message, max_message);
    text.replace_char('\n', ' ');
    text.replace_char('\r', ' ');

    string_t line = string_format("%7s %04i-%02i-%02i %02i:%02i:%02i.%03i %10s %6s %6u %6llu %4s %32s - %s",
                                  log_level_names[level],
                                  utc.tm_year + 1900,
                                  utc.tm_mon + 1,
                                  utc.tm_mday,
                                  utc.tm_hour,
                                  utc.tm_min,
                                  utc.tm_sec,
                                  now.tv_usec / 1000,
                                  logger().role(),
                                  char_view_t(thread_name) == "kelvane" ? "main" : thread_name,
                                  ::getpid(),
                                  gettid(),
                                  context_id ? string_format("%i", context_id) : string_t(),
                                  source.name(),
                                  text);
    return utf8_cut(line, max_line - 1) + string_t("\n");
}

} // namespace

void log_set_file_path(const string_t& path) {
    logger().set_path(path);
}

string_t log_file_path() {
    return logger().path();
}

void log_set_threshold(uint32_t level) {
    threshold = level;
}

void log_set_switch(bool on) {
    is_switched_on = on;
}

void log_set_role(const char* role) {
    logger().set_role(role);
}

void log_context_id_set(int32_t id) {
    context_id = id;
}

bool log_is_wanted(uint32_t level) {
    return is_switched_on.load(std::memory_order_relaxed) &&
           level <= threshold.load(std::memory_order_relaxed);
}

void log_write_record(const log_source_t& source, uint32_t level, char_view_t message) {
    const int error = errno; // the caller may want to report it too
    if (logger().write(record_line(source, level, message)) && level == 1)
        std::abort();
    errno = error;
}

void log_separator() {
    if (is_switched_on)
        logger().write(" * * * * * * * * * * * * * * * * * *\n");
}

} // namespace base
