#include "net/resolver.h"

#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <thread>

#include "actor/test_run.h"
#include "net/test_network.h"

namespace vorlix {
namespace {

using fiber::run_in_fiber;

// A name server that plays a part for each question.
class name_server_t {
public:
    using play_t = std::function<void(const test_peer_t& server, const std::string& question)>;

    name_server_t(const char* address, play_t play)
        : socket_(address, 53), thread_([this, play] {
              for (std::string question = socket_.receive(); question != "end";
                   question = socket_.receive()) {
                  ++questions;
                  play(socket_, question);
              }
          }) {}
    ~name_server_t() {
        test_peer_t().send(socket_.endpoint(), "end");
        thread_.join();
    }

    std::atomic<uint32_t> questions = 0;

private:
    test_peer_t socket_;
    std::thread thread_;
};

std::string host_in(const std::string& question) { // its first label
    return question.substr(13, static_cast<uint8_t>(question[12]));
}

bool asks_for(const std::string& question, char type) {
    return question[question.size() - 3] == type;
}

constexpr char address = 1, alias = 5, ipv6_address = 28;

std::string record(char type, const std::string& data) {
    return std::string("\xC0\x0C\0", 3) + type + std::string("\0\1\0\0\0\0\0", 7) +
           static_cast<char>(data.size()) + data;
}

std::string answer(const std::string& question, std::vector<std::string> records, char code = 0) {
    std::string text = question.substr(0, 2) + "\x81" + code + std::string("\0\1\0", 3) +
                       static_cast<char>(records.size()) + std::string(4, 0) + question.substr(12);
    for (const std::string& one : records)
        text += one;
    return text;
}

// The computer's own name server: knows two of the names.
void play_own_server(const test_peer_t& server, const std::string& question) {
    const std::string host = host_in(question);
    std::vector<std::string> records;
    if (host == "both" && asks_for(question, address))
        records = {record(address, {10, 0, 0, 1}), record(address, {10, 0, 0, 2})};
    if ((host == "both" || host == "newer") && asks_for(question, ipv6_address))
        records = {record(ipv6_address, "\xFD" + std::string(14, 0) + "\1")};
    server.send(server.sender(), answer(question, records, records.empty() ? 3 : 0));
}

// One that is asked when that one doesn't know.
void play_public_server(const test_peer_t& server, const std::string& question) {
    const std::string host = host_in(question);
    const std::string cname = record(alias, "\5other\4test" + std::string(1, 0));
    const std::string right = answer(question, {record(address, {10, 0, 0, 3})});
    const std::string forged = answer(question, {record(address, {6, 6, 6, 6})});
    const auto reply = [&](const std::string& bytes) { server.send(server.sender(), bytes); };
    if (host == "plain")
        reply(right);
    if (host == "aliased")
        reply(answer(question, {cname, record(address, {10, 0, 0, 4}), record(address, {10, 0, 0, 3})}));
    if (host == "alias")
        reply(answer(question, {cname}));
    if (host == "refused")
        reply(answer(question, {}, 5));
    if (host == "damaged")
        reply(right.substr(0, right.size() - 1));
    if (host == "attacked") {
        test_peer_t(server.endpoint().host_text().c_str()).send(server.sender(), forged); // another port
        test_peer_t("127.0.0.2", 53).send(server.sender(), forged);
        reply(static_cast<char>(forged[0] + 1) + forged.substr(1)); // another number
        reply(answer(question.substr(0, 13) + "x" + question.substr(14), {record(address, {6, 6, 6, 6})}));
        reply(question);
        reply("");
        reply(right);
    }
}

TEST(resolver, finds_addresses_and_believes_only_the_server_that_it_asked) {
    const struct {
        string_t host;
        result_t result;
        ipv4_t ipv4;
        bool has_ipv6;
    } cases[] = {
        {"both.example", result_success, {10, 0, 0, 2}, true},
        {"newer.example", result_success, {}, true},
        {"plain.example", result_success, {10, 0, 0, 3}, false},
        {"aliased.example", result_success, {10, 0, 0, 3}, false},
        {"attacked.example", result_success, {10, 0, 0, 3}, false},
        {"alias.example", vorlix_no_dns_entry, {}, false},
        {"refused.example", vorlix_no_dns_entry, {}, false},
        {"damaged.example", vorlix_no_dns_entry, {}, false},
        {string_t(64, 'a') + ".example", vorlix_no_dns_entry, {}, false},
        {"plain", vorlix_no_dns_entry, {}, false}, // these are for the house
        {"plain.lan", vorlix_no_dns_entry, {}, false},
        {"plain.x.Home.ARPA.", vorlix_no_dns_entry, {}, false},
        {"newer.local", result_success, {}, true},
        {"plain.firm.example", vorlix_no_dns_entry, {}, false},
        {"192.0.2.7", result_success, {192, 0, 2, 7}, false},
        {"1.234.567", vorlix_no_dns_entry, {}, false},
    };
    run_in_network(
        "127.0.0.1\nsearch Firm.example",
        "&& ip address add 1.1.1.1 dev lo && ip address add 8.8.8.8 dev lo && ip address add 9.9.9.9 dev lo",
        [&] {
            const name_server_t own("127.0.0.1", play_own_server);
            const name_server_t first("1.1.1.1", play_public_server), second("8.8.8.8", play_public_server),
                third("9.9.9.9", play_public_server);
            run_in_fiber([&] {
                for (const auto& c : cases) {
                    SCOPED_TRACE(c.host.c_str());
                    ipv4_t ipv4(1, 2, 3, 4);
                    ipv6_t ipv6;
                    ipv6.bytes[0] = 1;
                    EXPECT_EQ(dns_resolve(c.host, ipv4, ipv6), c.result);
                    EXPECT_EQ(ipv4, c.ipv4);
                    EXPECT_EQ(ipv6.is_unique_local(), c.has_ipv6);
                    EXPECT_EQ(ipv6.is_unspecified(), !c.has_ipv6);
                }
            });
            EXPECT_EQ(first.questions, 3u); // they are asked in turns
            EXPECT_EQ(second.questions, 2u);
            EXPECT_EQ(third.questions, 2u);
        });
}

void wait_for_lookups(size_t wanted) { // until so many are under way
    for (size_t count = wanted + 1; count != wanted;) {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        count = 0;
        for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
            std::string name;
            std::getline(std::ifstream(thread.path() / "comm"), name);
            count += name == "dns";
        }
    }
}

// The system's resolver can't be interrupted, and answers when the asker, and even the scheduler, is gone.
TEST(resolver, keeps_nobody_waiting_for_a_slow_server) {
    run_in_network("127.0.0.1", "", [] {
        std::atomic<bool> is_over = false;
        const name_server_t slow("127.0.0.1", [&](const test_peer_t& server, const std::string& question) {
            is_over.wait(false);
            play_own_server(server, question);
        });
        run_in_fiber([] {
            ipv4_t ipv4;
            ipv6_t ipv6;
            fiber::fiber_t& self = fiber::calling_fiber();
            self.post(make_ref<fiber::number_msg_t>(1));
            EXPECT_EQ(dns_resolve("both.test", ipv4, ipv6, 50), result_timeout);
            EXPECT_EQ(fiber::value_of(self.try_receive()), 1);
            EXPECT_FALSE(self.has_messages());

            result_t result;
            const auto asker = fiber::fiber_spawn([&] { result = dns_resolve("both.test", ipv4, ipv6); });
            fiber::fiber_sleep(50);
            EXPECT_EQ(asker->state(), fiber::fiber_t::state_t::suspended);
            asker->quit();
            EXPECT_EQ(result, result_quit);

            fiber::fiber_spawn([] {
                ipv4_t unused;
                ipv6_t unused_too;
                EXPECT_EQ(dns_resolve("both.test", unused, unused_too), result_quit);
            });
            fiber::fiber_sleep(50);
            fiber::thread_scheduler_get()->quit();
        });
        wait_for_lookups(3);
        is_over = true;
        is_over.notify_all();
        wait_for_lookups(0);
    });
}

} // namespace
} // namespace vorlix
