#include "relay/handshake.h"

#include "actor/run_on.h"
#include "base/system/platform.h"
#include "base/system/version.h"
#include "base/threads/msg_loop.h"

namespace vorlix {

namespace {

const log_source_t& log() {
    static const log_source_t source("handshake");
    return source;
}

result_t failed(result_t result) {
    log_write_l4(log(), "no handshake: %S", result.to_string());
    return result;
}

// The first time this starts a program, and only the calling fiber waits for it.
bool describe_system(string_t& text) {
    msg_loop_t thread;
    thread.start("system");
    return fiber::fiber_run_on(thread, [&] {
        text = os_description(os_distribution | os_kernel_release | os_kernel_version | os_machine |
                              os_kernel_name);
    });
}

void check(version_range_t range) {
    if (range.max < range.min)
        log_write_l1(log(), "no version is between %u and %u", range.min, range.max);
}

template <class T>
result_t receive(packet_channel_t& channel, ref_ptr<T>& packet, deadline_t deadline) {
    ref_ptr<packet_t> received;
    const result_t result = channel.receive_record(received, deadline);
    packet = packet_cast<T>(received);
    return result.is_success() && !packet ? result_invalid_packet : result;
}

} // namespace

result_t handshake_accept(packet_channel_t& channel, version_range_t range, uint16_t& version,
                          uint16_t& flags, deadline_t deadline) {
    check(range);
    version_offer_packet_t offer;
    offer.min_version = range.min;
    offer.max_version = range.max;
    if (const result_t result = channel.send(0, offer); !result.is_success())
        return failed(result);
    ref_ptr<hello_packet_t> hello;
    if (const result_t result = receive(channel, hello, deadline); !result.is_success())
        return failed(result);
    if (!offer.allows(hello->version))
        return failed(vorlix_invalid_ver);
    flags = hello->flags;
    version = hello->version;
    log_write_l6(log(), "version %u", version);
    return result_success;
}

result_t handshake_connect(packet_channel_t& channel, version_range_t range, uint16_t& version,
                           uint16_t flags, const string_t& first_text, const string_t& second_text,
                           deadline_t deadline) {
    check(range);
    ref_ptr<version_offer_packet_t> offer;
    if (const result_t result = receive(channel, offer, deadline); !result.is_success())
        return failed(result);
    int chosen = range.max;
    while (chosen >= range.min && !offer->allows(static_cast<uint16_t>(chosen)))
        --chosen;
    if (chosen < range.min)
        return failed(vorlix_invalid_ver);

    hello_packet_t hello;
    hello.version = static_cast<uint16_t>(chosen);
    hello.program = {version_major, version_minor, version_patch};
    hello.name = first_text;
    hello.platform = current_platform();
    if (!describe_system(hello.os_text))
        return result_quit;
    hello.second_text = second_text;
    hello.flags = static_cast<uint16_t>(flags | hello_packet_t::has_platform |
                                        (first_text.is_empty() ? 0 : hello_packet_t::has_name) |
                                        (second_text.is_empty() ? 0 : hello_packet_t::has_second_text));
    if (const result_t result = channel.send(0, hello); !result.is_success())
        return failed(result);
    version = hello.version;
    log_write_l6(log(), "version %u", version);
    return result_success;
}

} // namespace vorlix
