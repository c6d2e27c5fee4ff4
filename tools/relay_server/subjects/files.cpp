#include <unistd.h>

#include <algorithm>

#include "base/crypto/digest.h"
#include "base/system/platform.h"
#include "relay_server/subject.h"

namespace relay_server {
namespace {

constexpr uint32_t max_open_files = 16; // by one computer
constexpr uint32_t max_digests = 16;
constexpr uint32_t block_size = 32 << 10;

uint32_t blocks_of(uint64_t size) {
    return static_cast<uint32_t>((size + block_size - 1) / block_size);
}

// The files of shelf_t, and which of them is the newest version of the program.
class files_t final : public subject_t {
public:
    explicit files_t(relay_t& relay) : subject_t(relay) {
        answers(&files_t::give_version);
        answers(&files_t::give);
    }
    void forget(const client_t& client) override { open_files_.erase(client.number); }

private:
    // A large file's digest takes seconds, in which sessions go on.
    struct digest_t {
        uint64_t client = 0;
        file_t file;
        network_response_t answer;
        hash_t hash{hash_algorithm_t::sha256};
    };

    result_t give_version(client_t& /*client*/, const peer_query_request_t& request,
                          peer_query_response_t& answer) {
        answer.platform = request.platform;
        return request.platform == platform_linux && relay_.shelf().read_version(answer) ? vorlix_success
                                                                                         : vorlix_not_found;
    }

    std::optional<result_t> give(client_t& client, const network_request_t& request,
                                 network_response_t& answer) {
        answer.step = request.step;
        if (request.step == file_step_t::info)
            return describe(client, request);
        std::map<uint32_t, fd_handle_t>& files = open_files_[client.number];
        if (request.step == file_step_t::open) {
            fd_handle_t file(
                open(relay_.shelf().file_path(request.name).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
            if (!file.is_valid())
                return vorlix_not_found;
            if (files.size() >= max_open_files)
                return vorlix_overload;
            answer.file = files.empty() ? 1 : files.rbegin()->first + 1;
            answer.second = blocks_of(static_cast<uint64_t>(lseek(file.fd(), 0, SEEK_END)));
            files.emplace(answer.file, std::move(file));
            return vorlix_success;
        }
        const auto file = files.find(request.file);
        if (file == files.end())
            return vorlix_invalid_key;
        if (request.step == file_step_t::close) {
            files.erase(file);
            return vorlix_success;
        }
        answer.data = blob_alloc(block_size);
        const ssize_t count =
            pread(file->second.fd(), answer.data.writable(), block_size, off_t{request.block} * block_size);
        answer.data.truncate(static_cast<uint32_t>(std::max<ssize_t>(count, 0)));
        return count > 0 ? vorlix_success : vorlix_end_of_stream;
    }

    std::optional<result_t> describe(client_t& client, const network_request_t& request) {
        if (digests_ >= max_digests)
            return vorlix_overload;
        const auto digest = std::make_shared<digest_t>();
        if (!digest->file.open(relay_.shelf().file_path(request.name), file_access_t::read) ||
            digest->file.size() > UINT32_MAX)
            return vorlix_not_found;
        digest->client = client.number;
        network_response_t& answer = digest->answer;
        answer.value = request.value;
        answer.result = vorlix_success;
        answer.size = static_cast<uint32_t>(digest->file.size());
        answer.blocks = blocks_of(answer.size);
        answer.block_size = block_size;
        ++digests_;
        go_on(digest);
        return std::nullopt;
    }

    void go_on(const std::shared_ptr<digest_t>& digest) {
        std::vector<uint8_t> piece(1 << 20);
        piece.resize(digest->file.read_exact(piece));
        digest->hash.update(piece);
        client_t* const client = relay_.find(digest->client);
        if (client && !piece.empty())
            return relay_.loop().after(0, [this, digest] { go_on(digest); });
        --digests_;
        digest->answer.sha256 = digest->hash.final();
        if (client)
            relay_.answer(*client, network_request_t::packet_info.type, digest->answer);
    }

    std::map<uint64_t, std::map<uint32_t, fd_handle_t>>
        open_files_;       // by the connection's number, and their own
    uint32_t digests_ = 0; // in progress
};
const subject_t::entry_t<files_t> entry;

} // namespace
} // namespace relay_server
