#include "roster/discovery.h"

#include <gtest/gtest.h>

#include <fstream>

#include "actor/test_run.h"
#include "base/bytes/encodings.h"
#include "base/crypto/cipher.h"
#include "base/crypto/digest.h"
#include "base/crypto/secrets.h"
#include "base/system/clocks.h"
#include "net/test_switch.h"

namespace app {
namespace {

using vorlix::machines_test_t;
using vorlix::test_machine_t;

ipc::neighbour_t person(uint32_t id, const string_t& name, uint32_t picture_size = 4500) {
    return {id, name + "@kl", name, name + "-pc", 2, blob_t(std::vector<uint8_t>(picture_size, 'p'))};
}

constexpr char annas_body[] =
    "0000 00000002 00000006 00000002 00000001 c351 00000003 6e6574" // who sends it
    "00000000 0000000000000000 00000004 416e6e61 00000005 00000004 61406b6c 00000000"
    "00000003 707070 02 00000002 7063 00000002 6b6c";

blob_t sealed(char_view_t digits, const char* key = "key", const char* marks = "59e90003") {
    std::string text(digits);
    std::erase(text, ' ');
    const blob_t body = blob_from_hex(text), vector = blob_from_hex("000102030405060708090a0b0c0d0e0f");
    return blob_concat({blob_from_hex(marks),
                        vector,
                        aes_encrypt(pbkdf2_sha256(key, 16), vector, blob_concat({sha256_blob(body), body}))});
}

TEST(discovery_seal, keeps_to_the_form_that_others_read) {
    const discovery_seal_t seal("key");
    const auto read = seal.open(sealed(annas_body));
    ASSERT_TRUE(read);
    const ipc::neighbour_t expected{5, "a@kl", "Anna", "pc", 2, blob_t(bytes_of("ppp"))};
    EXPECT_EQ(read->sender, expected);
    EXPECT_EQ(read->to_string(),
              "Revision 0, flags [response_needed], Kelvane v6.2.1, port: 50001, network ID: net; cid: 5, "
              "alias: a@kl, os: Linux, comp_name: pc, user_name: Anna, prefix: kl, picture size: 3");
    const blob_t message = seal.close(*read);
    EXPECT_NE(message, seal.close(*read));
    EXPECT_EQ(seal.open(message)->to_string(), read->to_string());
    const blob_t plain = aes_decrypt(pbkdf2_sha256("key", 16), message.slice(4, 16), message.slice_from(20));
    std::string digits = annas_body;
    std::erase(digits, ' ');
    EXPECT_EQ(blob_to_hex(plain.slice_from(32)), digits.c_str());
}

TEST(discovery_seal, opens_nothing_else) {
    const discovery_seal_t seal("key");
    EXPECT_FALSE(seal.open(sealed(annas_body, "another")));
    EXPECT_FALSE(seal.open(sealed(annas_body, "key", "59e90002")));
    const blob_t whole = sealed(annas_body);
    for (uint32_t size = 0; size < whole.size(); ++size)
        EXPECT_FALSE(seal.open(whole.slice(0, size))) << size;
    blob_t changed(whole.bytes());
    changed.writable()[30] ^= 1;
    EXPECT_FALSE(seal.open(changed));

    discovery_datagram_t large;
    large.sender = person(5, string_t(std::string(300, 'x')), 65537);
    const auto read = seal.open(seal.close(large));
    ASSERT_TRUE(read);
    EXPECT_EQ(read->sender.user, string_t(100, 'x') + "\u2026");
    EXPECT_TRUE(read->sender.picture.is_empty());
    EXPECT_TRUE(seal.open(sealed("0001"))); // what isn't there is empty
}

TEST(discovery_seal, makes_strange_names_harmless) {
    const discovery_seal_t seal("key");
    discovery_datagram_t datagram;
    datagram.sender = {5, "an\u200bna@kl", "An\u200bna\nMe", "\u202ecp", 2, {}};
    const auto read = seal.open(seal.close(datagram));
    ASSERT_TRUE(read);
    EXPECT_EQ(read->sender, (ipc::neighbour_t{5, "", "Anna\ufffdMe", "\ufffdcp", 2, {}}));
}

// Searches for as long as the machine runs. The file has the neighbours' names.
void search(const ipc::neighbour_t& own, const std::string& file = "/tmp/found", const char* key = "key",
            uint32_t repeat_ms = 1000) {
    fiber::run_in_fiber([&] {
        std::unique_ptr<discovery_t> discovery;
        discovery =
            std::make_unique<discovery_t>(discovery_t::settings_t{.key = key,
                                                                  .network_id = "net",
                                                                  .group = {ipv4_t(239, 255, 102, 18), 50001},
                                                                  .repeat_ms = repeat_ms},
                                          own,
                                          false,
                                          [&](uint32_t) {
                                              std::string names;
                                              for (const auto& [id, neighbour] : discovery->neighbours())
                                                  names += std::string(neighbour.user.view()) + " ";
                                              std::ofstream(file + ".new") << names;
                                              std::rename((file + ".new").c_str(), file.c_str());
                                          });
        fiber::fiber_receive();
    });
}
std::string found(const test_machine_t& machine, const std::string& file = "/tmp/found") {
    return read_file(machine.file(file));
}

// How often the threads of a process have gone to sleep.
uint64_t naps(const child_process_t& process) {
    uint64_t count = 0;
    for (const auto& thread :
         std::filesystem::directory_iterator("/proc/" + std::to_string(process.pid()) + "/task")) {
        std::ifstream status(thread.path() / "status");
        for (std::string word; status >> word;) {
            if (uint64_t number = 0; word == "voluntary_ctxt_switches:" && status >> number)
                count += number;
        }
    }
    return count;
}
bool sleeps(const child_process_t& process) {
    return eventually([&] {
        const uint64_t before = naps(process);
        sleep_ms(2000);
        return before != 0 && naps(process) == before;
    });
}

// One of them belongs to another relay network, and is heard first.
TEST_F(machines_test_t, find_several_services_of_one_computer_and_then_sleep) {
    constexpr uint32_t repeat_ms = 100;
    vorlix::test_switch_t office("10.0.0.");
    const test_machine_t anna, ben;
    office.join(anna);
    office.join(ben);
    const auto start = [&](const test_machine_t& machine, uint32_t id, const char* name, const char* key) {
        return machine.run([=] { search(person(id, name), std::string("/tmp/") + name, key, repeat_ms); });
    };
    const child_process_t first = start(ben, 1, "ben", "key");
    const child_process_t foreign = start(anna, 2, "foreign", "another");
    EXPECT_TRUE(sleeps(foreign));
    const child_process_t second = start(anna, 3, "anna", "key");
    const child_process_t third = start(anna, 4, "guest", "key");
    EXPECT_TRUE(eventually([&] { return found(ben, "/tmp/ben") == "anna guest "; }));
    EXPECT_TRUE(eventually([&] { return found(anna, "/tmp/anna") == "ben guest "; }));
    EXPECT_TRUE(eventually([&] { return found(anna, "/tmp/guest") == "ben anna "; }));
    EXPECT_EQ(found(anna, "/tmp/foreign"), "");
    for (const child_process_t* const process : {&first, &second, &third})
        EXPECT_TRUE(sleeps(*process));
}

TEST_F(machines_test_t, find_each_other_at_once_in_a_large_office) {
    constexpr uint32_t count = 50;
    vorlix::test_switch_t office("10.0.0.");
    std::vector<std::unique_ptr<test_machine_t>> machines;
    std::vector<child_process_t> searches;
    for (uint32_t i = 0; i < count; ++i) {
        machines.push_back(std::make_unique<test_machine_t>());
        office.join(*machines.back());
    }
    const auto sent = [&](uint32_t i) {
        return std::stoul(
            machines[i]->output("grep cable /proc/net/dev | tr -s ' ' | sed 's/^ //' | cut -d' ' -f10"));
    };
    for (uint32_t i = 0; i < count; ++i)
        searches.push_back(machines[i]->run([&] { search(person(i + 1, string_format("%u", i + 1))); }));
    const auto begin = std::chrono::steady_clock::now();
    const auto knows_all = [&](const auto& machine) {
        return std::ranges::count(found(*machine), ' ') == count - 1;
    };
    EXPECT_TRUE(eventually([&] { return std::ranges::all_of(machines, knows_all); }));
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - begin;
    RecordProperty("seconds", std::to_string(time.count()));

    // Then nobody sends anything any more, but for what the system itself does.
    uint64_t bytes = 0;
    EXPECT_TRUE(eventually([&] {
        const uint64_t before = std::exchange(bytes, sent(0));
        sleep_ms(5000);
        return bytes < before + 1000;
    }));
    EXPECT_LT(bytes, 2'000'000u);
    RecordProperty("bytes", std::to_string(bytes));
}

// Somebody with the key invents computers, each with a picture.
TEST_F(machines_test_t, keep_their_neighbours_when_others_are_invented) {
    vorlix::test_switch_t office("10.0.0.");
    const test_machine_t anna, ben, stranger;
    for (const test_machine_t* const machine : {&anna, &ben, &stranger})
        office.join(*machine);
    const child_process_t first = anna.run([] { search(person(1, "anna")); });
    const child_process_t second = ben.run([] { search(person(2, "ben")); });
    ASSERT_TRUE(eventually([&] { return found(anna) == "ben "; }));
    child_process_t flood = stranger.run([] {
        const discovery_seal_t seal("key");
        const vorlix::fragment_assembler_t fragments(8192);
        const vorlix::test_peer_t socket("0.0.0.0");
        const vorlix::endpoint_t target(ipv4_t(10, 0, 0, 1), 50001);
        for (uint32_t id = 3; id < 5000; ++id) {
            discovery_datagram_t datagram;
            datagram.flags = discovery_datagram_t::response_needed;
            datagram.port = static_cast<uint16_t>(id);
            datagram.network_id = "net";
            datagram.sender = person(id, string_format("%u", id), 60000);
            for (const blob_t& part : fragments.split(seal.close(datagram)))
                socket.send(target, std::string(reinterpret_cast<const char*>(part.data()), part.size()));
        }
    });
    EXPECT_EQ(flood.wait(), 0);
    const std::string names = found(anna);
    EXPECT_TRUE(names.starts_with("ben ")) << names;
    EXPECT_LE(std::ranges::count(names, ' '), 1000);
    EXPECT_TRUE(eventually([&] { return found(ben) == "anna "; })); // by her next announcement
}

// She has looked who is there meanwhile, and he has the address that he had before.
TEST_F(machines_test_t, find_each_other_again_after_one_has_slept) {
    vorlix::test_switch_t office("10.0.0.");
    const test_machine_t anna, ben;
    office.join(anna);
    office.join(ben);
    const auto start = [](const test_machine_t& machine, uint32_t id, const char* name) {
        return machine.run([=] { search(person(id, name), "/tmp/found", "key", 100); });
    };
    const child_process_t first = start(anna, 1, "anna"), second = start(ben, 2, "ben");
    ASSERT_TRUE(eventually([&] { return found(anna) == "ben " && found(ben) == "anna "; }));
    EXPECT_TRUE(sleeps(second)); // he has announced himself
    kill(second.pid(), SIGSTOP);
    const std::string cable = "$(ip -o link | grep -o 'cable[0-9]*' | head -1)";
    ben.output("ip link set " + cable + " down");
    anna.output("ip address add 10.0.1.1/24 dev " + cable);
    EXPECT_TRUE(eventually([&] { return found(anna).empty(); }));
    ben.output("ip link set " + cable + " up");
    kill(second.pid(), SIGCONT);
    EXPECT_TRUE(eventually([&] { return found(anna) == "ben "; }));
}

// By a stranger, who hasn't got the network's key, and sends from ever other ports.
TEST_F(machines_test_t, find_each_other_in_a_flood) {
    vorlix::test_switch_t office("10.0.0.");
    const test_machine_t anna, ben, stranger;
    for (const test_machine_t* const machine : {&anna, &ben, &stranger})
        office.join(*machine);
    const child_process_t flood = stranger.run([] {
        const vorlix::fragment_assembler_t fragments(8192);
        for (uint32_t i = 0;; ++i) {
            const vorlix::test_peer_t socket("0.0.0.0");
            const blob_t datagram = fragments.split(bytes_of(string_format("%u", i))).front();
            for (int repeated = 0; repeated < 10; ++repeated) {
                for (const uint8_t host : {1, 2})
                    socket.send({ipv4_t(10, 0, 0, host), 50001}, std::string(text_of(datagram)));
            }
            sleep_ms(i % 3 == 0);
            if (i == 100)
                write_file("/tmp/floods", "");
        }
    });
    EXPECT_TRUE(eventually([&] { return std::filesystem::exists(stranger.file("/tmp/floods")); }));
    const child_process_t first = anna.run([] { search(person(1, "anna")); });
    sleep_ms(1000);
    const child_process_t second = ben.run([] { search(person(2, "ben")); });
    EXPECT_TRUE(eventually([&] { return found(anna) == "ben " && found(ben) == "anna "; }));
}

} // namespace
} // namespace app
