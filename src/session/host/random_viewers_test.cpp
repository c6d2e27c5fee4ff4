// Whatever a viewer sends, and whenever: the session ends in order, and he gets nothing that isn't his.

#include <gtest/gtest.h>

#include <random>

#include "security/test_installation.h"
#include "session/host/test_host.h"

namespace app {
namespace {

class random_records_t {
public:
    explicit random_records_t(uint32_t seed) : random_(seed) {}

    uint32_t number(uint32_t limit) { return random_() % limit; }
    int32_t value() {
        static constexpr int32_t edges[] = {0, 1, 2, -1, 9, 63, INT32_MAX, INT32_MIN, 800 << 16 | 600};
        return number(3) == 0 ? static_cast<int32_t>(random_()) : edges[number(std::size(edges))];
    }
    // Half of them are well-formed, or the search would never leave the readers.
    ref_ptr<local::session_forward_t> next() {
        static constexpr uint8_t types[] = {7, 9, 14, 15, 16, 30, 68, 78};
        const auto forward = make_ref<local::session_forward_t>();
        forward->channel = static_cast<uint8_t>(number(9));
        byte_fifo_t bytes;
        byte_writer_be_t writer(bytes);
        if (number(2) == 0) {
            peer::command_t command;
            command.command = static_cast<uint8_t>(number(25));
            command.argument = value();
            prot_write_typed(command, writer);
        } else {
            writer.write_u8(number(4) == 0 ? static_cast<uint8_t>(number(256))
                                           : types[number(std::size(types))]);
            for (uint32_t count = number(24); count > 0; --count)
                writer.write_u8(static_cast<uint8_t>(number(3) == 0 ? number(256) : number(3)));
        }
        forward->record = blob_t(bytes.unread());
        return forward;
    }

private:
    std::minstd_rand random_;
};

TEST(random_viewers, leave_the_host_as_it_was) {
    const test_installation_t installation;
    config_store_t settings;
    installation.start_administrator(settings);
    const test_desktop_t desktop({640, 480}, test_desktop_t::server_t::monitors);
    test_host_t host(settings);
    const char* const rounds = std::getenv("ROUNDS");
    for (uint32_t round = 0; round < (rounds ? std::strtoul(rounds, nullptr, 10) : 12u); ++round) {
        SCOPED_TRACE(round);
        random_records_t records(round + 1);
        const auto viewer = host.connect();
        const uint32_t admission = records.number(100), end = records.number(600);
        for (uint32_t step = 0; step < end; ++step) {
            if (step == admission / 2)
                viewer->ask(records.number(2) == 0, records.number(3));
            if (step == admission)
                viewer->enter({.kind = profile_choice_t::kind_t(records.number(4)), .name = "_default"});
            if (records.number(30) == 0) {
                const permission_id_t permission = all_permissions[records.number(16)];
                const bool on = records.number(2) == 0;
                host.try_decide([&](accept_session_t& session) { session.set_permission(permission, on); });
            }
            viewer->tell_service_end(*records.next());
        }
        if (records.number(2) == 0)
            viewer->tell_service_end(local::end_t(tramix_quit));
        else
            host.try_decide([](accept_session_t& session) { session.end(); });
        EXPECT_TRUE(eventually([&] { return host.sessions() == 0; }));
        EXPECT_FALSE(host.taken().is_dark);
    }
}

} // namespace
} // namespace app
