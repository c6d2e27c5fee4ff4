#include "relay_server/subject.h"

namespace relay_server {
namespace {

constexpr uint32_t max_wake_group = 25;

// Wake-on-LAN: a computer that sleeps is woken by another one near it.
class waking_t final : public subject_t {
public:
    explicit waking_t(relay_t& relay) : subject_t(relay) {
        answers(&waking_t::serve);
        answers(&waking_t::wake_by_device);
    }

private:
    // Its devices are other computers, too.
    result_t wake_by_device(client_t& /*client*/, const pair_request_t& request,
                            pair_response_t& /*answer*/) {
        return wake(request.id);
    }

    result_t serve(client_t& client, const device_request_t& request, device_response_t& answer) {
        const computer_t& own = *relay_.computers().find(client.id);
        answer.kind = request.kind;
        answer.number = request.number;
        answer.group = own.wake_group;
        answer.flag = own.wake_flag;
        answer.mode = own.wake_mode;
        const auto change = [&](auto&& edit) { return relay_.computers().change(client.id, edit); };
        switch (request.kind) {
        case device_kind_t::group:
        case device_kind_t::flag:
        case device_kind_t::mode:
            return vorlix_success;
        case device_kind_t::set_macs:
            return change([&](computer_t& computer) { computer.macs = request.macs; });
        case device_kind_t::set_group:
            if (request.group.count() > max_wake_group)
                return vorlix_client_limit;
            return change([&](computer_t& computer) { computer.wake_group = request.group; });
        case device_kind_t::set_flag:
            return change([&](computer_t& computer) { computer.wake_flag = request.flag; });
        case device_kind_t::set_mode:
            return change([&](computer_t& computer) { computer.wake_mode = request.mode; });
        case device_kind_t::wake:
            return wake(request.id);
        }
        return vorlix_not_supported;
    }

    result_t wake(uint32_t id) {
        const computer_t* const sleeper = relay_.computers().find(id);
        if (!sleeper)
            return vorlix_invalid_cid;
        const auto all = relay_.wakers(*sleeper);
        wol_wake_packet_t packet;
        packet.macs = sleeper->macs;
        for (client_t* const waker : all)
            relay_.send(*waker, packet);
        return all.is_empty() ? vorlix_not_found : vorlix_success;
    }
};
const subject_t::entry_t<waking_t> entry;

} // namespace
} // namespace relay_server
