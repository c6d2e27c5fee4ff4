#include <sys/resource.h>

#include <array>
#include <atomic>
#include <fstream>
#include <memory>
#include <random>
#include <set>
#include <thread>

#include "base/bytes/writer.h"
#include "base/crypto/digest.h"
#include "test_client.h"

namespace relay_server {
namespace {

// Both then know the session as 10 and 20.
void join(test_client_t& caller, test_client_t& called, uint32_t called_id) {
    punch_request_t request;
    request.peer_id = called_id;
    request.tag = 10;
    request.value = 1;
    caller.send(request);
    const auto offer = called.receive<punch_offer_t>();
    ASSERT_TRUE(offer);
    punch_offer_response_t yes;
    yes.value = offer->value;
    yes.result = vorlix_success;
    yes.tag = 20;
    called.send(yes);
    const auto answer = caller.receive<punch_response_t>();
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->result, vorlix_success);
    EXPECT_EQ(answer->tag, 20);
}

result_t resolve(test_client_t& client, uint32_t id) {
    resolve_request_t request;
    request.id = id;
    const auto answer = client.ask<resolve_response_t>(request);
    return answer ? answer->result : result_t(result_closed);
}

TEST_F(trial_t, speaks_the_protocol_as_it_is_written_down) {
    relay_process_t relay(folder);
    test_client_t client(alice, relay.address());
    EXPECT_EQ(client.receive_hex(),
              "0000"
              "00"
              "0002"
              "0003"
              "0000");
    client.send_hex("0000 01 00 0003 0006 0002 0001 0000 0041 0002 00000005 4c696e7578"); // "Linux"
    const std::string greeting = client.receive_hex();
    EXPECT_EQ(greeting.substr(0, 28),
              "0000"
              "02"
              "00"
              "00ff"
              "05f5e101"
              "00000000");
    EXPECT_NE(greeting.find(hex(bytes_of(relay.address()))), greeting.npos);

    client.send_hex("0000 04 00 00000007 00000003 706331"); // may it be called "pc1"?
    EXPECT_EQ(client.receive_hex(),
              "0000"
              "05"
              "00"
              "00000007"
              "01"
              "00000006"
              "706331406b6c");
    client.send_hex("0000 1d 00 00000008 00000000 00000002 05f5e101 05f5e102"); // who is online?
    EXPECT_EQ(client.receive_hex(),
              "0000"
              "1e"
              "00"
              "00000008"
              "01"
              "00000000"
              "00000002"
              "02"
              "01");
    client.send_hex("0000 18 00 00000009 01 00000000"); // not supported
    EXPECT_EQ(client.receive_hex(),
              "0000"
              "19"
              "00"
              "00000009"
              "12");
    client.send_hex("0000 11 00 0000000a 0001 00000001 ff"); // an echo
    EXPECT_EQ(client.receive_hex(),
              "0000"
              "11"
              "00"
              "0000000a"
              "0002"
              "00000001"
              "ff");
    client.send_hex("0000 1b 02 0000000b 01 0000000000000000"); // the address books
    EXPECT_EQ(client.receive_hex(),
              "0000"
              "1c"
              "02"
              "0000000b"
              "01"
              "01"
              "0000000000000000"
              "00000000");
    client.send_hex("0000 63"); // nothing of this protocol
    EXPECT_EQ(client.receive_hex(),
              "0000"
              "03"
              "01"
              "09"
              "00000000"
              "00");
    EXPECT_EQ(client.receive_hex(), "");
}

TEST_F(trial_t, joins_two_computers) {
    relay_process_t relay(folder);
    test_client_t a(alice, relay.address()), b(bob, relay.address());
    const uint32_t a_id = a.greet(), b_id = b.greet();
    EXPECT_NE(a_id, b_id);
    EXPECT_EQ(relay.command("sessions scam times 5 6"), "ok");

    a.send_hex("0000 08 00 00000001 01 05f5e102 000a 00000001 01 0a000001 1b9e"); // 10.0.0.1:7070
    EXPECT_EQ(b.receive_hex(),
              "0000"
              "0a"
              "00"
              "00000001"
              "1b"
              "05f5e101"
              "000a"
              "00000001"
              "01"
              "0a000001"
              "1b9e"
              "0000000000000005"
              "0000000000000006");
    b.send_hex("0000 0b 00 00000001 01 0014 00000000");
    EXPECT_EQ(a.receive_hex(),
              "0000"
              "09"
              "00"
              "00000001"
              "01"
              "0014"
              "00000000"
              "0000001b"
              "0000000000000005"
              "0000000000000006");
    a.send_hex("000a 616263");
    EXPECT_EQ(b.receive_hex(),
              "0014"
              "616263");
    b.send_hex("0014 646566");
    EXPECT_EQ(a.receive_hex(),
              "000a"
              "646566");
    b.send_hex("0000 0d 00 0014");
    EXPECT_EQ(a.receive_hex(),
              "0000"
              "0e"
              "00"
              "000a"
              "10");
    a.send_hex("000a 616263"); // too late, and no harm

    const struct {
        uint32_t id;
        result_t result;
    } calls[] = {{a_id, vorlix_connect_self}, {b_id + 1, vorlix_invalid_cid}, {b_id, vorlix_client_offline}};
    relay.command("to " + std::to_string(b_id) + " hangup");
    for (const auto& call : calls) {
        punch_request_t request;
        request.peer_id = call.id;
        request.tag = 11;
        EXPECT_EQ(a.ask<punch_response_t>(request)->result, call.result) << call.id;
    }
}

TEST_F(trial_t, tells_where_a_computer_is) {
    relay_process_t relay(folder, {"127.0.0.1:0", "127.0.0.2:0"});
    const size_t second = relay.settings().find("127.0.0.2:");
    const std::string other = relay.settings().substr(second, relay.settings().find('\n') - second);
    test_client_t a(alice, relay.address()), b(bob, other);
    a.greet();
    const uint32_t b_id = b.greet();

    resolve_request_t request;
    request.id = b_id;
    const auto answer = a.ask<resolve_response_t>(request);
    ASSERT_EQ(answer->result, vorlix_success);
    EXPECT_EQ(answer->target.addresses.to_string(), other.c_str());
    EXPECT_EQ(answer->target.fingerprint, bob.certificate.fingerprint());

    punch_request_t call; // goes through the relay where the other one is
    call.peer_id = b_id;
    call.tag = 11;
    EXPECT_EQ(a.ask<punch_response_t>(call)->result, vorlix_client_offline);
    test_client_t line(alice, other);
    line.greet(false);
    join(line, b, b_id);
    EXPECT_EQ(resolve(a, b_id), vorlix_success); // the main connection stays
}

uint64_t resident_kb(int pid) {
    std::ifstream status("/proc/" + std::to_string(pid) + "/status");
    for (std::string line; std::getline(status, line);) {
        if (line.starts_with("VmRSS:"))
            return std::stoull(line.substr(6));
    }
    return 0;
}

TEST_F(trial_t, holds_up_whoever_sends_to_a_slow_reader) {
    relay_process_t relay(folder);
    test_client_t a(alice, relay.address()), b(bob, relay.address());
    a.greet();
    join(a, b, b.greet());
    const uint64_t before = resident_kb(relay.pid());

    constexpr uint32_t count = 2000; // of 50,000 bytes: far more than all buffers on the way
    std::atomic<uint32_t> sent = 0;
    std::thread sender([&] {
        std::vector<uint8_t> frame(50000);
        frame[1] = 10;
        for (; sent < count; ++sent) {
            frame[2] = static_cast<uint8_t>(sent);
            ASSERT_TRUE(a.send_frame(frame));
        }
    });
    for (uint32_t last = UINT32_MAX; last != sent;) { // until it stands still
        last = sent;
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
    }
    EXPECT_LT(sent, count);
    EXPECT_LT(resident_kb(relay.pid()), before + 16384);
    for (uint32_t i = 0; i < count; ++i) {
        const auto frame = b.receive_frame();
        ASSERT_EQ(frame.size(), 50000u);
        ASSERT_EQ(frame[2], static_cast<uint8_t>(i));
    }
    sender.join();
    EXPECT_LT(resident_kb(relay.pid()), before + 16384);
}

TEST_F(trial_t, delivers_what_was_sent_before_the_end) {
    relay_process_t relay(folder);
    test_client_t b(bob, relay.address());
    const uint32_t b_id = b.greet();
    {
        test_client_t a(alice, relay.address());
        a.greet();
        join(a, b, b_id);
        std::vector<uint8_t> frame(60000);
        frame[1] = 10;
        for (int i = 0; i < 20; ++i)
            a.send_frame(frame);
    }
    for (int i = 0; i < 20; ++i)
        EXPECT_EQ(b.receive_frame().size(), 60000u);
    EXPECT_EQ(b.receive_hex(),
              "0000"
              "0e"
              "00"
              "0014"
              "06");
}

TEST_F(trial_t, misbehaves_on_demand) {
    relay_process_t relay(folder);
    const std::string whole = "0000"
                              "1e"
                              "00"
                              "00000007"
                              "01"
                              "00000000"
                              "00000000",
                      end = "";
    const std::string next = "0000"
                             "11"
                             "00"
                             "00000000"
                             "0002"
                             "00000000";
    const struct {
        const char* fault;
        std::vector<std::string> frames;
    } cases[] = {
        {"well", {whole, next}},
        {"refuse 10",
         {"0000"
          "1e"
          "00"
          "00000007"
          "0a",
          next}},
        {"nothing", {next}},
        {"late 50", {next, whole}},
        {"twice", {whole, whole, next}},
        {"wrong",
         {"0000"
          "28"
          "00"
          "00000007"
          "01",
          next}},
        {"half", {whole.substr(0, 4 + 14), next}},
        {"cut", {end}},
        {"hangup", {end}},
    };
    for (const auto& [fault, frames] : cases) {
        EXPECT_EQ(relay.command(std::string("on 29 ") + fault), "ok");
        test_client_t client(alice, relay.address());
        client.greet();
        client.send_bytes(blob_from_hex("0010"
                                        "0000"
                                        "1d"
                                        "00"
                                        "00000007"
                                        "00000000"
                                        "00000000"
                                        "000e"
                                        "0000"
                                        "11"
                                        "00"
                                        "00000000"
                                        "0001"
                                        "00000000")); // at once
        for (const std::string& frame : frames)
            EXPECT_EQ(client.receive_hex(), frame) << fault;
    }

    test_client_t client(alice, relay.address());
    client.greet();
    EXPECT_EQ(relay.command("to all push 18 00 0001 \"name@kl\""), "ok");
    EXPECT_EQ(client.receive_hex(),
              "0000"
              "12"
              "00"
              "0001"
              "00000007"
              "6e616d65406b6c");
    EXPECT_EQ(relay.command("to all refuse 10 final 10.0.0.1:443"), "ok");
    const std::string elsewhere = "01"
                                  "00"
                                  "01"
                                  "00000000"
                                  "08"
                                  "31302e302e302e31"
                                  "01"
                                  "01bb";
    EXPECT_EQ(client.receive_hex(),
              "0000"
              "03"
              "01"
              "0a"
              "00000001" +
                  elsewhere);
    EXPECT_EQ(client.receive_hex(), end);

    EXPECT_EQ(relay.command("on 1 refuse 16"), "ok");
    EXPECT_EQ(test_client_t(alice, relay.address()).greet(), 0u);
    EXPECT_EQ(relay.command("on connect hangup"), "ok");
    EXPECT_FALSE(test_client_t(alice, relay.address()).is_connected());
    EXPECT_EQ(relay.command("to all hangup"), "nobody is there");
    EXPECT_EQ(relay.command("on connect well"), "ok");
    EXPECT_EQ(relay.command("versions 6 8"), "ok");
    EXPECT_EQ(test_client_t(alice, relay.address()).receive_hex(),
              "0000"
              "00"
              "0006"
              "0008"
              "0000");
    EXPECT_NE(relay.command("on 6 dance"), "ok");
}

TEST_F(trial_t, knows_everything_after_a_kill) {
    using enum roster_request_kind_t;
    std::string address = relay_process_t::new_address();
    std::mt19937 random(1);
    std::set<std::string> kept;
    uint32_t id = 0, number = 0;
    uint64_t book = 0;
    string_t alias;
    for (int life = 0; life < 8 || kept.empty(); ++life) { // some are too short for a change
        relay_process_t relay(folder, {address});
        address = relay.address();
        test_client_t client(alice, address);
        const uint32_t id_now = client.greet();
        if (life == 0) {
            id = id_now;
            roster_request_t request(add_roster);
            book = client.ask<roster_response_t>(request)->books.first().book_id;
        }
        ASSERT_EQ(id_now, id);
        resolve_request_t who;
        who.id = id;
        const string_t alias_now = client.ask<resolve_response_t>(who)->target.alias;
        EXPECT_GE(alias_now, alias); // the one on its way at the moment of the kill may have come through

        roster_request_t query(get_roster_items, book);
        std::set<std::string> found;
        const auto items = client.ask<roster_response_t>(query);
        for (const roster_item_t& item : items->items)
            found.emplace(item.name.view());
        EXPECT_TRUE(std::includes(found.begin(), found.end(), kept.begin(), kept.end()));
        EXPECT_LE(found.size(), kept.size() + 1);
        kept = found;

        std::thread killer([&, pause = random() % 30000] {
            std::this_thread::sleep_for(std::chrono::microseconds(pause));
            kill(relay.pid(), SIGKILL);
        });
        for (;;) {
            alias_request_t rename;
            rename.alias = "pc" + std::to_string(100000 + ++number);
            const auto renamed = client.ask<alias_response_t>(rename);
            if (!renamed)
                break;
            alias = renamed->alias;
            roster_request_t add(add_roster_item, book);
            add.item.name = std::to_string(number);
            if (!client.ask<roster_response_t>(add))
                break;
            kept.insert(std::to_string(number));
        }
        killer.join();
    }
}

// Whatever comes, before the greeting or after it, ends at most that connection.
TEST_F(trial_t, survives_a_fuzzer) {
    relay_process_t relay(folder);
    test_client_t witness(bob, relay.address());
    const uint32_t id = witness.greet();
    std::mt19937 random(7);
    const auto below = [&](uint32_t n) { return static_cast<uint32_t>(random() % n); };
    for (int life = 0; life < 100; ++life) {
        test_client_t client(alice, relay.address());
        if (below(8) != 0)
            client.greet();
        for (uint32_t packets = below(30); packets > 0; --packets) {
            std::vector<uint8_t> frame(below(60));
            for (uint8_t& byte : frame)
                byte = static_cast<uint8_t>(below(3) == 0 ? random() : below(4));
            if (frame.size() > 4 && below(10) != 0) {
                static constexpr uint8_t types[] = {
                    4, 6, 8, 11, 13, 15, 16, 17, 19, 27, 29, 31, 33, 44, 50, 53, 255};
                frame[0] = frame[1] = frame[3] = 0;
                frame[2] = types[below(sizeof(types))];
                if (frame[2] == 27 || frame[2] == 6 || frame[2] == 44)
                    frame[3] = frame[2] == 27 ? 2 : 1; // its revision
            }
            if (!client.send_frame(frame))
                break;
        }
        if (below(2) == 0)
            client.send_bytes(std::vector<uint8_t>(below(9), 255)); // a frame that never ends
    }
    EXPECT_EQ(resolve(witness, id), vorlix_success);
}

// Calls, answers, data and ends in any order, true ones and wrong ones, from computers that come and go.
TEST_F(trial_t, survives_random_lives) {
    relay_process_t relay(folder);
    std::array<test_computer_t, 4> computers;
    std::array<std::unique_ptr<test_client_t>, 8> clients; // two of each computer
    std::mt19937 random(3);
    const auto below = [&](uint32_t n) { return static_cast<uint32_t>(random() % n); };
    uint32_t first_id = 0;
    for (int step = 0; step < 2000; ++step) {
        const uint32_t number = below(clients.size());
        auto& client = clients[number];
        if (!client || below(100) == 0) {
            client = std::make_unique<test_client_t>(computers[number / 2], relay.address());
            const uint32_t id = client->greet(number % 2 == 0);
            first_id = first_id ? std::min(first_id, id) : id;
            continue;
        }
        const auto tag = static_cast<uint16_t>(1 + below(4));
        word_packet_t end;
        punch_request_t call;
        punch_offer_response_t answer;
        end.tag = call.tag = answer.tag = tag;
        const uint8_t data[] = {0, static_cast<uint8_t>(tag), 1, 2, 3};
        bool is_there = true;
        switch (below(8)) {
        case 0:
            is_there = client->send(end);
            break;
        case 1:
        case 2:
            call.peer_id = first_id + below(4);
            is_there = client->send(call);
            break;
        case 3:
        case 4:
        case 5:
            answer.value = below(100);
            while (client->has_more()) { // mostly it answers an offer
                const auto frame = client->receive_frame();
                if (frame.size() > 8 && frame[0] == 0 && frame[1] == 0 && frame[2] == 10)
                    answer.value = uint32_t{frame[4]} << 24 | frame[5] << 16 | frame[6] << 8 | frame[7];
                if (frame.empty())
                    break;
            }
            answer.result = below(5) ? vorlix_success : vorlix_closed;
            is_there = client->send(answer);
            break;
        case 6:
            is_there = client->send_frame(data);
            break;
        default:
            if (below(20) == 0)
                relay.command(below(2) ? "on 8 hangup" : "on 8 well");
            else if (below(20) == 0)
                relay.command("to " + std::to_string(first_id + below(4)) +
                              (below(2) ? " hangup" : " refuse 10"));
        }
        if (!is_there)
            client = nullptr;
    }
    relay.command("on 8 well");
    clients = {};
    test_client_t a(alice, relay.address()), b(bob, relay.address());
    a.greet();
    join(a, b, b.greet());
}

} // namespace
} // namespace relay_server
