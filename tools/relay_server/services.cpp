#include <unistd.h>

#include <algorithm>

#include "base/bytes/encodings.h"
#include "base/crypto/digest.h"
#include "base/system/clocks.h"
#include "base/system/platform.h"
#include "relay.h"

// What computers ask the relay network for, sessions aside.
namespace relay_server {

namespace {

constexpr uint32_t max_open_files = 16; // by one computer
constexpr uint32_t max_digests = 16;
constexpr uint32_t max_wake_group = 25;
constexpr uint32_t block_size = 32 << 10;

uint32_t blocks_of(uint64_t size) {
    return static_cast<uint32_t>((size + block_size - 1) / block_size);
}

} // namespace

// The requests that have an answer at once. Those without an operation are beyond this relay.
struct relay_t::service_t {
    ref_ptr<answer_packet_t> (*make_answer)();
    result_t (*serve)(relay_t& relay, client_t& client, const packet_t& request, answer_packet_t& answer);

    template <class Answer>
    static ref_ptr<answer_packet_t> make() {
        return make_ref<Answer>();
    }
    template <class Request, class Answer, result_t (relay_t::*operation)(client_t&, const Request&, Answer&)>
    static service_t of() {
        return {make<Answer>,
                [](relay_t& relay, client_t& client, const packet_t& request, answer_packet_t& answer) {
                    return (relay.*operation)(
                        client, static_cast<const Request&>(request), static_cast<Answer&>(answer));
                }};
    }
    template <class Answer>
    static service_t none() {
        return {make<Answer>, [](relay_t&, client_t&, const packet_t&, answer_packet_t&) {
                    return result_t(vorlix_not_supported);
                }};
    }
};

const std::map<uint8_t, relay_t::service_t>& relay_t::services() {
    static const std::map<uint8_t, service_t> all = {
        {4, service_t::of<alias_request_t, alias_response_t, &relay_t::set_alias>()},
        {6, service_t::of<resolve_request_t, resolve_response_t, &relay_t::resolve>()},
        {8, service_t::none<punch_response_t>()}, // for refusals: see call()
        {19, service_t::of<register_request_t, register_response_t, &relay_t::enter>()},
        {21, service_t::none<pair_response_t>()},
        {24, service_t::none<wake_response_t>()},
        {27, service_t::of<roster_request_t, roster_response_t, &relay_t::serve_books>()},
        {29, service_t::of<online_status_request_t, online_status_response_t, &relay_t::tell_online>()},
        {31, service_t::of<network_request_t, network_response_t, &relay_t::give_file>()},
        {33, service_t::of<peer_query_request_t, peer_query_response_t, &relay_t::give_version>()},
        {35, service_t::none<tagged_value_response_t>()},
        {37, service_t::none<record_list_response_t>()},
        {39, service_t::none<u64_response_t>()},
        {44, service_t::of<setting_request_t, setting_response_t, &relay_t::give_setting>()},
        {47, service_t::none<account_response_t>()},
        {50, service_t::of<device_request_t, device_response_t, &relay_t::wake>()},
        {53, service_t::of<state_report_request_t, state_report_response_t, &relay_t::take_report>()},
        {58, service_t::none<client_notification_response_t>()},
        {60, service_t::none<notification_query_response_t>()},
    };
    return all;
}

void relay_t::serve_request(client_t& client, const packet_t& request, const refusal_t* refusal) {
    const auto service = services().find(request.type());
    if (service == services().end()) // 15, 16, 41 and 49, which only tell something
        return;
    const auto response = service->second.make_answer();
    response->value = request.value;
    if (refusal) {
        response->result = refusal->status;
        return send(client, *response);
    }
    response->result = service->second.serve(*this, client, request, *response);
    answer(client, request.type(), *response);
}

result_t relay_t::set_alias(client_t& client, const alias_request_t& request, alias_response_t& response) {
    return computers_.set_alias(client.id, request.alias, response.alias);
}

array_t<client_t*> relay_t::wakers(const computer_t& computer) {
    array_t<client_t*> found;
    for (const auto& [id, client] : online_) {
        if (id != computer.id && computer.can_be_woken_by(*computers_.find(id)))
            found.push(client);
    }
    return found;
}

result_t relay_t::resolve(client_t& client, const resolve_request_t& request, resolve_response_t& response) {
    const bool has_id = request.kind == resolve_request_t::kind_t::id;
    const computer_t* const computer = has_id ? computers_.find(request.id) : computers_.find(request.name);
    if (!computer)
        return has_id ? vorlix_invalid_cid : vorlix_invalid_alias;
    connect_target_t& target = response.target;
    target.id = computer->id;
    target.alias = computer->alias;
    target.fingerprint = computer->fingerprint;
    if (const client_t* const peer = main_connection(computer->id)) {
        target.flags = connect_target_t::is_online;
        target.addresses = peer->place.address;
        target.outside_address = endpoint_t(peer->line.address(), peer->line.port());
    } else if (!wakers(*computer).is_empty()) {
        target.flags = connect_target_t::is_wakeable;
    }
    if (computer->id == client.id)
        target.flags |= connect_target_t::is_self;
    return vorlix_success;
}

result_t relay_t::enter(client_t& client, const register_request_t& request, register_response_t& response) {
    result_t result = vorlix_success;
    if (request.flags & register_request_t::has_alias) {
        response.flags = register_response_t::has_alias;
        result = computers_.choose_alias(client.id, request.alias, request.name_space, response.alias);
    }
    if (result.is_success() && request.flags & register_request_t::add_to_roster)
        result = books_.add(request.roster_id, *computers_.find(client.id), request.roster_tags);
    return result;
}

result_t relay_t::tell_online(client_t& /*client*/, const online_status_request_t& request,
                              online_status_response_t& response) {
    response.number = request.number;
    for (const uint32_t id : request.ids)
        response.states.push(main_connection(id) ? online_state_t::online : online_state_t::offline);
    return vorlix_success;
}

result_t relay_t::serve_books(client_t& client, const roster_request_t& request,
                              roster_response_t& response) {
    const blob_t owner = client.token.is_empty() ? client.fingerprint : sha256_blob(client.token);
    return books_.serve(blob_to_hex(owner), request, response);
}

// A large file's digest takes seconds, in which sessions go on.
struct relay_t::digest_t {
    uint64_t client = 0;
    file_t file;
    network_response_t response;
    hash_t hash{hash_algorithm_t::sha256};
};

void relay_t::describe_file(client_t& client, const network_request_t& request) {
    const auto digest = std::make_shared<digest_t>();
    digest->client = client.number;
    network_response_t& response = digest->response;
    response.value = request.value;
    response.result = vorlix_not_found;
    if (digests_ >= max_digests)
        response.result = vorlix_overload;
    else if (digest->file.open(shelf_.file_path(request.name), file_access_t::read) &&
             digest->file.size() <= UINT32_MAX)
        response.result = vorlix_success;
    if (response.result != vorlix_success)
        return answer(client, request.type(), response);
    response.size = static_cast<uint32_t>(digest->file.size());
    response.blocks = blocks_of(response.size);
    response.block_size = block_size;
    ++digests_;
    go_on(digest);
}

void relay_t::go_on(const std::shared_ptr<digest_t>& digest) {
    std::vector<uint8_t> piece(1 << 20);
    piece.resize(digest->file.read_exact(piece));
    digest->hash.update(piece);
    client_t* const client = find(digest->client);
    if (client && !piece.empty())
        return loop_.after(0, [this, digest] { go_on(digest); });
    --digests_;
    digest->response.sha256 = digest->hash.final();
    if (client)
        answer(*client, network_request_t::packet_info.type, digest->response);
}

result_t relay_t::give_file(client_t& client, const network_request_t& request,
                            network_response_t& response) {
    response.step = request.step;
    if (request.step == file_step_t::open) {
        fd_handle_t file(open(shelf_.file_path(request.name).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
        if (!file.is_valid())
            return vorlix_not_found;
        if (client.files.size() >= max_open_files)
            return vorlix_overload;
        response.file = client.files.empty() ? 1 : client.files.rbegin()->first + 1;
        response.second = blocks_of(static_cast<uint64_t>(lseek(file.fd(), 0, SEEK_END)));
        client.files.emplace(response.file, std::move(file));
        return vorlix_success;
    }
    const auto file = client.files.find(request.file);
    if (file == client.files.end())
        return vorlix_invalid_key;
    if (request.step == file_step_t::close) {
        client.files.erase(file);
        return vorlix_success;
    }
    response.data = blob_alloc(block_size);
    const ssize_t count =
        pread(file->second.fd(), response.data.writable(), block_size, off_t{request.block} * block_size);
    response.data.truncate(static_cast<uint32_t>(std::max<ssize_t>(count, 0)));
    return count > 0 ? vorlix_success : vorlix_end_of_stream;
}

result_t relay_t::give_version(client_t& /*client*/, const peer_query_request_t& request,
                               peer_query_response_t& response) {
    response.platform = request.platform;
    return request.platform == platform_linux && shelf_.read_version(response) ? vorlix_success
                                                                               : vorlix_not_found;
}

result_t relay_t::give_setting(client_t& /*client*/, const setting_request_t& request,
                               setting_response_t& response) {
    response.key = request.key;
    if (request.tag == setting_request_t::tag_t::name)
        return shelf_.read_text(request.name, response.text);
    if (request.number != setting_request_t::time)
        return vorlix_not_found;
    response.tag = setting_response_t::tag_t::u64;
    response.number = wall_clock_us() / 1000;
    return vorlix_success;
}

result_t relay_t::wake(client_t& client, const device_request_t& request, device_response_t& response) {
    const computer_t& own = *computers_.find(client.id);
    response.kind = request.kind;
    response.number = request.number;
    response.group = own.wake_group;
    response.flag = own.wake_flag;
    response.mode = own.wake_mode;
    switch (request.kind) {
    case device_kind_t::group:
    case device_kind_t::flag:
    case device_kind_t::mode:
        return vorlix_success;
    case device_kind_t::set_macs:
        return computers_.change(client.id, [&](computer_t& computer) { computer.macs = request.macs; });
    case device_kind_t::set_group:
        if (request.group.count() > max_wake_group)
            return vorlix_client_limit;
        return computers_.change(client.id,
                                 [&](computer_t& computer) { computer.wake_group = request.group; });
    case device_kind_t::set_flag:
        return computers_.change(client.id, [&](computer_t& computer) { computer.wake_flag = request.flag; });
    case device_kind_t::set_mode:
        return computers_.change(client.id, [&](computer_t& computer) { computer.wake_mode = request.mode; });
    case device_kind_t::wake: {
        const computer_t* const sleeper = computers_.find(request.id);
        if (!sleeper)
            return vorlix_invalid_cid;
        const auto all = wakers(*sleeper);
        wol_wake_packet_t packet;
        packet.macs = sleeper->macs;
        for (client_t* const waker : all)
            send(*waker, packet);
        return all.is_empty() ? vorlix_not_found : vorlix_success;
    }
    }
    return vorlix_not_supported;
}

} // namespace relay_server
