#include "services/relay_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <deque>
#include <vector>

#include "actor/run_on.h"
#include "actor/wait.h"
#include "base/crypto/digest.h"
#include "base/files/file.h"
#include "base/files/file_system.h"

namespace app {

using vorlix::file_step_t;
using vorlix::network_request_t;
using vorlix::network_response_t;
using vorlix::vorlix_client;

namespace {

constexpr uint32_t block_patience_ms = 60000;
constexpr size_t requests_at_once = 10;
constexpr size_t piece_size = 1 << 20; // written at once

const log_source_t& log() {
    static const log_source_t source("relay files");
    return source;
}

uint32_t blocks_of(const relay_file_t& file) {
    return file.size / file.block_size + (file.size % file.block_size != 0);
}

// The blocks from `next` on, in their order. It counts up with each that has been taken.
class transfer_t {
public:
    transfer_t(vorlix_client& relay, const relay_file_t& file) : relay_(relay), file_(file) {}
    ~transfer_t() {
        if (number_ != 0)
            post(file_step_t::close, 0);
    }

    bool was_cut() const { return was_cut_; } // the line, or the relay is silent
    result_t run(uint32_t& next, const callable_t<result_t(const blob_t&)>& take) {
        ref_ptr<network_response_t> answer;
        if (const result_t result = wait(post(file_step_t::open, 0), answer); !result.is_success())
            return result;
        number_ = answer->file;
        for (uint32_t asked = next; next < blocks_of(file_); ++next) {
            for (; asked < blocks_of(file_) && requests_.size() < requests_at_once; ++asked)
                requests_.push_back(post(file_step_t::block, asked));
            result_t result = wait(requests_.front(), answer);
            requests_.pop_front();
            if (result.is_success() &&
                answer->data.size() != std::min(file_.block_size, file_.size - next * file_.block_size))
                result = result_protocol_error;
            if (result.is_success())
                result = take(answer->data);
            if (!result.is_success())
                return result;
        }
        return result_success;
    }

private:
    uint32_t post(file_step_t step, uint32_t block) {
        const auto request = make_ref<network_request_t>();
        request->step = step;
        request->name = file_.name;
        request->file = number_;
        request->block = block;
        return relay_.post_request(request);
    }

    result_t wait(uint32_t id, ref_ptr<network_response_t>& answer) {
        using success_t = vorlix_client::request_success_msg_t;
        using error_t = vorlix_client::request_error_msg_t;
        const auto got = fiber::fiber_wait_if(
            [&](const fiber::msg_t& message) {
                const auto* const success = msg_cast<success_t>(message, relay_);
                const auto* const error = msg_cast<error_t>(message, relay_);
                return (success && success->id == id) || (error && error->id == id);
            },
            block_patience_ms);
        was_cut_ = got.as<error_t>() || got.timed_out;
        if (const auto* const error = got.as<error_t>())
            return error->result;
        if (!got.message)
            return got.timed_out ? result_timeout : result_quit;
        answer = packet_cast<network_response_t>(got.as<success_t>()->response);
        return answer ? answer->result : result_protocol_error;
    }

    vorlix_client& relay_;
    const relay_file_t& file_;
    uint32_t number_ = 0;
    bool was_cut_ = false;
    std::deque<uint32_t> requests_;
};

// Its first attempt may come too early. The later ones leave the relay room to get up again: thousands of
// computers may want the same file.
bool comes_back(vorlix_client& relay) {
    constexpr uint32_t patience_ms = 10 * 60 * 1000;
    constexpr vorlix::growing_time_t pause = {500, 60000, 3, 0.2};
    const fiber::deadline_t deadline(patience_ms);
    for (uint32_t ms = pause.first_ms; fiber::fiber_sleep(pause.vary(ms)) && deadline.left() > 0;
         ms = pause.next(ms)) {
        if (relay.state() == vorlix_client::state_t::closed)
            return false; // it has refused this computer, and nobody waits here
        const result_t result = relay.wait_for_line(deadline);
        if (result.is_success() || result == result_quit)
            return result.is_success();
    }
    return false;
}

// Again while the line is cut, unless it brings nothing any more.
result_t read_all(vorlix_client& relay, const relay_file_t& file, uint32_t& next,
                  const callable_t<result_t(const blob_t&)>& take) {
    constexpr uint32_t max_useless = 5;
    for (uint32_t useless = 0;;) {
        const uint32_t before = next;
        transfer_t transfer(relay, file);
        const result_t result = transfer.run(next, take);
        useless = next == before ? useless + 1 : 0;
        if (!transfer.was_cut() || useless > max_useless || !comes_back(relay))
            return result;
        log_write_l6(log(), "%S goes on at block %u of %u", file.name, next, blocks_of(file));
    }
}

bool write_through(const string_t& path) { // so that it survives a loss of power
    return fsync(fd_handle_t(open(path.c_str(), O_RDONLY | O_CLOEXEC)).fd()) == 0;
}

// What has arrived of a file, beside the place that it is for.
class part_t {
public:
    part_t(dispatcher_t& disk, const string_t& path) : disk_(disk), path_(path), part_path_(path + ".part") {}

    result_t has_whole(const blob_t& sha256, bool& is_there) {
        return run([&] {
            is_there = file_digest(path_, hash_algorithm_t::sha256) == sha256;
            return result_t(result_success);
        });
    }
    result_t open(uint32_t block_size, uint32_t& blocks) {
        return run([&] {
            if (!file_.open(part_path_, file_access_t::read_write, file_creation_t::if_missing, 0600))
                return result_of_file();
            blocks = static_cast<uint32_t>(file_.size() / block_size);
            file_.resize(uint64_t{blocks} * block_size);
            file_.seek(uint64_t{blocks} * block_size);
            return result_t(result_success);
        });
    }
    result_t add(const blob_t& block) {
        const auto bytes = block.bytes();
        waiting_.insert(waiting_.end(), bytes.begin(), bytes.end());
        return waiting_.size() < piece_size ? result_t(result_success) : run([&] { return write(); });
    }
    result_t keep() { // for the next line, or the next start
        return run([&] { return write(); });
    }
    result_t finish(const blob_t& sha256) {
        return run([&] {
            const result_t written = write();
            if (!written.is_success())
                return written;
            if (file_digest(part_path_, hash_algorithm_t::sha256) != sha256) {
                drop();
                return result_t(result_hash_mismatch);
            }
            const bool is_there = write_through(part_path_) &&
                                  std::rename(part_path_.c_str(), path_.c_str()) == 0 &&
                                  write_through(path_.substr(0, static_cast<int32_t>(path_.rfind("/"))));
            return is_there ? result_t(result_success) : errno_to_result(errno);
        });
    }

private:
    result_t run(const callable_t<result_t()>& call) {
        result_t result = result_quit;
        fiber::fiber_run_on(disk_, [&] { result = call(); });
        return result;
    }
    result_t write() {
        const bool is_whole = file_.write(waiting_) == waiting_.size();
        waiting_.clear();
        if (is_whole)
            return result_success;
        const result_t result = result_of_file();
        drop(); // others need the room
        return result;
    }
    void drop() {
        file_.close();
        (void)file_remove(part_path_);
    }
    static result_t result_of_file() { return errno_to_result(errno ? errno : ENOSPC); }

    dispatcher_t& disk_;
    const string_t path_, part_path_;
    file_t file_;
    std::vector<uint8_t> waiting_;
};

} // namespace

result_t relay_file_find(vorlix_client& relay, const string_t& name, uint32_t max_size, relay_file_t& file) {
    const auto request = make_ref<network_request_t>();
    request->name = name;
    ref_ptr<network_response_t> answer;
    const result_t result = relay.request_wait(request, answer);
    if (!result.is_success())
        return result;
    file = {name, answer->size, answer->block_size, answer->sha256};
    if (file.size > max_size)
        return result_limit_exceeded;
    const bool is_possible = file.size > 0 && file.block_size > 0 && file.block_size <= UINT16_MAX;
    return is_possible ? result_t(result_success) : result_t(result_protocol_error);
}

result_t relay_file_fetch(vorlix_client& relay, dispatcher_t& disk, const relay_file_t& file,
                          const string_t& path, const callable_t<void(uint32_t)>& progress) {
    part_t part(disk, path);
    bool is_there = false;
    result_t result = part.has_whole(file.sha256, is_there);
    if (!result.is_success() || is_there)
        return result;

    uint32_t next = 0;
    result = part.open(file.block_size, next);
    const uint32_t first = next;
    if (result.is_success())
        result = read_all(relay, file, next, [&](const blob_t& block) {
            if (progress)
                progress(static_cast<uint32_t>(uint64_t{100} * next / blocks_of(file)));
            return part.add(block);
        });
    if (!result.is_success()) {
        (void)part.keep();
        return result;
    }
    result = part.finish(file.sha256);
    if (result != result_hash_mismatch || first == 0)
        return result;
    log_write_l6(log(), "what was there of %S was of another one", file.name); // and is gone now
    return relay_file_fetch(relay, disk, file, path, progress);
}

result_t relay_file_read(vorlix_client& relay, const string_t& name, uint32_t max_size, blob_t& content) {
    relay_file_t file;
    result_t result = relay_file_find(relay, name, max_size, file);
    std::vector<blob_t> blocks;
    uint32_t next = 0;
    if (result.is_success())
        result = read_all(relay, file, next, [&](const blob_t& block) {
            blocks.push_back(block);
            return result_t(result_success);
        });
    if (!result.is_success())
        return result;
    content = blob_concat(blocks);
    return sha256_blob(content) == file.sha256 ? result_t(result_success) : result_t(result_hash_mismatch);
}

} // namespace app
