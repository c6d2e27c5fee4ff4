#include "session/connection_trace.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <thread>
#include <vector>

#include "security/test_installation.h"

namespace app {
namespace {

TEST(connection_trace, has_one_line_for_each_event) {
    using enum connection_trace_kind;
    const struct {
        const char* peer;
        uint32_t id;
        connection_trace_kind kind;
        bool is_incoming;
        const char* before; // the time
        const char* after;
    } cases[] = {
        {"1234567",
         1234567,
         rejected,
         true,
         "Incoming    ",
         "REJECTED                            1234567    1234567"},
        {"b\xc3\xbcro@office",
         5,
         password,
         true,
         "Incoming    ",
         "Passwd                          b\xc3\xbcro@office    5"},
        {"x\r\nIncoming", 0, user, true, "Incoming    ", "User                            x??Incoming    0"},
        {"a-name-of-more-than-20-characters",
         4000000000,
         invitation,
         false,
         "Outgoing    ",
         "Invitation Sent        a-name-of-more-than-20-characters    -294967296"},
        {"1", 1, connection_trace_kind{5}, true, "Incoming    ", "?                       1    1"},
    };
    const test_installation_t installation;
    std::string expected;
    for (const auto& c : cases) {
        write_connection_trace(true, c.peer, c.id, c.kind, c.is_incoming);
        const std::string all = installation.read("connection_trace.txt");
        ASSERT_GT(all.size(), expected.size() + 33);
        const std::string time = all.substr(expected.size() + 12, 17);
        EXPECT_EQ(time.find_first_not_of("0123456789-,: "), std::string::npos) << time;
        expected += c.before + time + "    " + c.after + "\r\n";
        EXPECT_EQ(all, expected);
    }
}

TEST(connection_trace, goes_where_an_administrator_has_linked_it) {
    const test_installation_t installation;
    ASSERT_EQ(symlink("log.txt", system_config_path("", "connection_trace.txt").c_str()), 0);
    write_connection_trace(true, "1234567", 7, connection_trace_kind::user, true);
    EXPECT_TRUE(installation.read("log.txt").ends_with("1234567    7\r\n"));
}

TEST(connection_trace, keeps_lines_whole_that_are_written_at_once) {
    const test_installation_t installation;
    std::vector<std::thread> writers;
    for (int i = 0; i < 4; ++i) {
        writers.emplace_back([] {
            for (int line = 0; line < 100; ++line)
                write_connection_trace(false, "1234567", 7, connection_trace_kind::token, true);
        });
    }
    for (std::thread& writer : writers)
        writer.join();
    const std::string all = installation.read("connection_trace.txt");
    EXPECT_EQ(all.size(), 400 * all.find('\n') + 400);
}

} // namespace
} // namespace app
