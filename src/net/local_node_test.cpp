#include "net/local_node.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <thread>

#include "actor/test_run.h"
#include "net/test_network.h"

namespace vorlix {
namespace {

constexpr std::array<uint8_t, 16> uuid = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16};
const std::string request = "\6\1\2\3\4\5\6\7\x08\x09\x0A\x0B\x0C\x0D\x0E\x0F\x10";

TEST(local_node, is_asked_until_it_replies) {
    run_in_network("127.0.0.1", "", [] {
        test_peer_t own("127.0.0.1", 667);
        std::thread node([&] {
            EXPECT_EQ(own.receive(), request); // and this one gets lost
            EXPECT_EQ(own.receive(), request);

            const std::string reply = "\7\2\3\4\5\6\7", wrong = "\7\1\1\1\1\1\1";
            test_peer_t("127.0.0.2", 667).send(own.sender(), wrong); // somebody else's
            std::mt19937 random(1);
            for (int i = 0; i < 100; ++i) {
                std::string noise(random() % 20, 0);
                for (char& byte : noise)
                    byte = static_cast<char>(random() % 6); // never a reply's code
                own.send(own.sender(), noise);
            }
            own.send(own.sender(), wrong.substr(0, 6));
            own.send(own.sender(), reply + "more");
        });
        fiber::run_in_fiber([] {
            mac_address_t hardware;
            EXPECT_EQ(local_node_query({127, 0, 0, 1}, uuid, hardware), result_success);
            EXPECT_EQ(hardware.to_string(), "02:03:04:05:06:07");
        });
        node.join();
    });
}

TEST(local_node, may_be_silent_or_out_of_reach) {
    run_in_network("127.0.0.1", "", [] {
        fiber::run_in_fiber([] {
            mac_address_t hardware;
            EXPECT_EQ(local_node_query({127, 0, 0, 1}, uuid, hardware, 20), result_timeout);
            EXPECT_EQ(local_node_query({192, 0, 2, 1}, uuid, hardware), result_aborted);
            EXPECT_TRUE(hardware.is_zero());

            result_t result;
            const auto asker = fiber::fiber_spawn([&] {
                result = local_node_query({127, 0, 0, 1}, uuid, hardware);
            });
            fiber::fiber_sleep(20);
            asker->quit();
            EXPECT_EQ(result, result_quit);
        });
    });
}

} // namespace
} // namespace vorlix
