#include "relay/vorlix_client.h"

#include <gtest/gtest.h>
#include <sys/ioctl.h>

#include <ctime>
#include <functional>
#include <random>
#include <set>

#include "base/bytes/encodings.h"
#include "base/net/test_server.h"
#include "base/system/clocks.h"
#include "net/test_network.h"
#include "relay/test_computer.h"
#include "relay/test_relay.h"

namespace vorlix {
namespace {

using fiber::fiber_wait_for;
using state_t = vorlix_client::state_t;

constexpr relay_pace_t test_pace = {true, 60000, {20, 200, 2, 0.2}, {20000, 20000, 1, 0}};

class relay_client : public testing::Test {
protected:
    // Runs the test beside a client of the relay network, which has been started.
    void run(const std::string& settings, const std::function<void(vorlix_client&)>& test,
             const relay_pace_t& pace = test_pace) {
        test_computer_t computer(own_, settings);
        computer_ = &computer;
        run_in_fiber([&] {
            const auto client = computer.make_client();
            client->set_pace(pace);
            client->start();
            test(*client);
        });
        EXPECT_EQ(computer.setting("kl.vorlix.relay.state"), "0");
    }
    static bool comes_online(const vorlix_client& client) {
        return comes_true([&] { return client.state() == state_t::connected; });
    }
    static bool loses_line(const vorlix_client& client) {
        return comes_true([&] { return client.state() != state_t::connected; });
    }
    string_t setting(const char* key) const { return computer_->setting(key); }

    const scratch_dir_t scratch_;
    const scratch_dir_t own_;
    const string_t folder_ = scratch_ / "relay";
    test_computer_t* computer_ = nullptr;
};

TEST_F(relay_client, gets_an_id_and_keeps_it) {
    relay_process_t relay(folder_);
    uint32_t id = 0;
    for (int start = 0; start < 3; ++start) {
        run(relay.settings(), [&](vorlix_client& client) {
            ASSERT_TRUE(comes_online(client));
            EXPECT_EQ(client.id(), start == 0 ? client.id() : id);
            id = client.id();
            EXPECT_GT(id, 0u);
            EXPECT_EQ(setting("kl.vorlix.relay.state"), "2");
            EXPECT_EQ(setting("kl.vorlix.last_relay"), relay.address().c_str());

            connect_target_t target;
            EXPECT_EQ(client.resolve(endpoint_t(endpoint_kind_t::id, id), target), vorlix_success);
            EXPECT_EQ(target.fingerprint, client.identity().fingerprint());
            EXPECT_EQ(client.resolve(endpoint_t("a.lan:80"), target), result_invalid_address);
        });
    }
}

std::string address_of(const test_server_t& proxy) {
    return "kl.vorlix.proxy.mode=2\nkl.vorlix.proxy.mandatory=true\nkl.vorlix.proxy.addr=" + proxy.address() +
           "\nkl.vorlix.proxy.port=" + std::to_string(proxy.port()) + "\n";
}

testing::AssertionResult start_tinyproxy(test_server_t& proxy) {
    proxy.write_file("conf", "Listen " + proxy.address() + "\nPort " + std::to_string(proxy.port()) + "\n");
    return proxy.start({"/usr/bin/tinyproxy", "-d", "-c", "conf"});
}

TEST_F(relay_client, finds_its_way_on_an_open_line_and_through_each_kind_of_proxy) {
    relay_process_t relay(folder_);
    const std::string login =
        "kl.vorlix.proxy.auth=true\nkl.vorlix.proxy.user=user\nkl.vorlix.proxy.pass_plain=secret\n";
    test_server_t open_http;
    ASSERT_TRUE(start_tinyproxy(open_http));
    test_server_t closed_http;
    closed_http.write_file("passwords", "user:secret\n");
    ASSERT_TRUE(
        closed_http.start_squid("auth_param digest program /usr/lib/squid/digest_file_auth passwords\n"
                                "auth_param digest realm the proxy\n"
                                "acl known proxy_auth REQUIRED\nhttp_access allow known\n"));
    test_server_t socks;
    ASSERT_TRUE(
        socks.start({"/usr/bin/microsocks", "-i", socks.address(), "-p", std::to_string(socks.port())}));
    test_server_t closed_socks;
    ASSERT_TRUE(closed_socks.start({"/usr/bin/microsocks",
                                    "-i",
                                    closed_socks.address(),
                                    "-p",
                                    std::to_string(closed_socks.port()),
                                    "-u",
                                    "user",
                                    "-P",
                                    "secret"}));

    const struct {
        const char* title;
        std::string settings;
        result_t failure = result_success;
    } cases[] = {
        {"open line", ""},
        {"HTTP", address_of(open_http)},
        {"HTTP with a login", address_of(closed_http) + login},
        {"HTTP with a wrong login",
         address_of(closed_http) + login + "kl.vorlix.proxy.user=nobody\n",
         result_proxy_login_failed},
        {"HTTP without its login", address_of(closed_http), result_proxy_login_required},
        {"SOCKS", address_of(socks) + "kl.vorlix.proxy.type=1\n"},
        {"SOCKS with a login", address_of(closed_socks) + login + "kl.vorlix.proxy.type=1\n"},
        {"SOCKS without its login",
         address_of(closed_socks) + "kl.vorlix.proxy.type=1\n",
         result_proxy_login_required},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.title);
        run(relay.settings() + c.settings, [&](vorlix_client& client) {
            client.add_status_observer(ref_ptr(&fiber::calling_fiber()));
            for (bool is_over = false; !is_over;) {
                const auto got =
                    fiber_wait_for<vorlix_client::connect_state_changed_msg_t>(client, enough_time);
                ASSERT_TRUE(got.message);
                const relay_status_t& status = got.as<vorlix_client::connect_state_changed_msg_t>()->state;
                is_over = status.state == relay_state_t::connected || status.waits > 0;
            }
            if (c.failure.is_success())
                EXPECT_TRUE(comes_online(client));
            else
                EXPECT_EQ(client.wait_for_line(enough_time), c.failure);
        });
    }
}

TEST_F(relay_client, goes_on_when_a_wrong_setting_is_put_right) {
    const relay_process_t relay(folder_), impostor(scratch_ / "impostor");
    const test_computer_t right(scratch_, relay.settings()), wrong(scratch_, impostor.settings());
    const struct {
        const char* key;
        string_t value;
        result_t failure;
    } cases[] = {
        {"kl.vorlix.ca_certs", wrong.setting("kl.vorlix.ca_certs"), result_untrusted},
        {"kl.vorlix.ca_certs", "nonsense", result_untrusted},
        {"kl.vorlix.svr_ciphers", "nonsense", result_relay_offline},
        {"kl.vorlix.conn_methods", "direct;direct:x;nonsense:443", result_relay_offline},
    };
    run(relay.settings(), [&](vorlix_client& client) {
        for (const auto& c : cases) {
            SCOPED_TRACE(c.key);
            ASSERT_TRUE(comes_online(client));
            computer_->set(c.key, c.value.c_str());
            client.reconnect();
            EXPECT_TRUE(loses_line(client));
            EXPECT_EQ(client.wait_for_line(enough_time), c.failure);
            computer_->set(c.key, right.setting(c.key).c_str());
        }
        EXPECT_TRUE(comes_online(client));
    });
}

TEST_F(relay_client, follows_a_proxy_that_has_moved) {
    const relay_process_t relay(folder_);
    auto proxy = std::make_unique<test_server_t>();
    ASSERT_TRUE(start_tinyproxy(*proxy));
    run(relay.settings() + address_of(*proxy), [&](vorlix_client& client) {
        ASSERT_TRUE(comes_online(client));
        proxy = nullptr;
        ASSERT_TRUE(comes_true([&] { return client.status().waits > 0; }));
        EXPECT_EQ(client.status().attempts.first().result, errno_to_result(ECONNREFUSED));
        proxy = std::make_unique<test_server_t>();
        ASSERT_TRUE(start_tinyproxy(*proxy));
        computer_->set("kl.vorlix.proxy.port", std::to_string(proxy->port()).c_str());
        EXPECT_TRUE(comes_online(client));
    });
}

// Also while its line is a good one: who has to go through a proxy now doesn't stay on the open line.
TEST_F(relay_client, takes_another_proxy_at_once) {
    const relay_process_t relay(folder_);
    test_server_t proxy;
    ASSERT_TRUE(start_tinyproxy(proxy));
    run(relay.settings(), [&](vorlix_client& client) {
        const auto has_proxy = [&] { return !client.status().current_method.view().starts_with("direct"); };
        ASSERT_TRUE(comes_online(client));
        EXPECT_FALSE(has_proxy());
        {
            const config_batch_t batch(computer_->store);
            computer_->set("kl.vorlix.proxy.addr", proxy.address().c_str());
            computer_->set("kl.vorlix.proxy.port", std::to_string(proxy.port()).c_str());
            computer_->set("kl.vorlix.proxy.mode", "2");
        }
        EXPECT_TRUE(comes_true([&] { return has_proxy() && client.state() == state_t::connected; }));
        computer_->set("kl.vorlix.proxy.mode", "0");
        EXPECT_TRUE(comes_true([&] { return !has_proxy() && client.state() == state_t::connected; }));
    });
}

// Whatever the relay does, the client doesn't call without pause, and is back as soon as the relay is.
TEST_F(relay_client, comes_back_after_each_fault_of_the_relay) {
    relay_process_t relay(folder_);
    relay_pace_t pace = test_pace;
    pace.attempt = {200, 20000, 2, 0}; // until it gives up a relay that is silent
    const auto test = [&](vorlix_client& client) {
        ASSERT_TRUE(comes_online(client));
        const uint32_t id = client.id();
        for (const char* fault : {"connect nothing",
                                  "connect hangup",
                                  "0 refuse 10",
                                  "0 nothing",
                                  "0 late 300",
                                  "0 twice",
                                  "0 wrong",
                                  "0 half",
                                  "0 cut",
                                  "0 hangup",
                                  "1 refuse 10",
                                  "1 nothing",
                                  "1 late 300",
                                  "1 twice",
                                  "1 wrong",
                                  "1 half",
                                  "1 cut",
                                  "1 hangup"}) {
            SCOPED_TRACE(fault);
            EXPECT_EQ(relay.command(std::string("on ") + fault), "ok");
            EXPECT_EQ(relay.command("to all hangup"), "ok");
            EXPECT_TRUE(loses_line(client));
            EXPECT_TRUE(comes_true(
                [&] { return client.status().waits >= 2 || client.state() == state_t::connected; }));
            EXPECT_EQ(relay.command("on " + std::string(fault, std::strcspn(fault, " ")) + " well"), "ok");
            EXPECT_TRUE(comes_online(client));
            EXPECT_EQ(client.id(), id);
        }
    };
    run(relay.settings(), test, pace);
}

TEST_F(relay_client, doesnt_call_a_relay_without_pause_that_greets_and_hangs_up) {
    relay_process_t relay(folder_);
    run(relay.settings(), [&](vorlix_client& client) {
        for (int i = 0; i < 3; ++i) {
            ASSERT_TRUE(comes_online(client));
            EXPECT_EQ(client.status().waits, i == 0 ? 0u : 1u);
            EXPECT_EQ(relay.command("to all hangup"), "ok");
            ASSERT_TRUE(loses_line(client));
        }
    });
}

// Its trouble may only begin behind the greeting, and the others may be well.
TEST_F(relay_client, goes_to_another_relay_when_one_greets_and_hangs_up) {
    relay_process_t relay(folder_, {relay_process_t::new_address(), relay_process_t::new_address()});
    run(relay.settings(), [&](vorlix_client& client) {
        ASSERT_TRUE(comes_online(client));
        const string_t first = client.line().greeting->relay;
        EXPECT_EQ(relay.command("to all hangup"), "ok");
        ASSERT_TRUE(loses_line(client));
        ASSERT_TRUE(comes_online(client));
        EXPECT_NE(client.line().greeting->relay, first);
    });
}

TEST_F(relay_client, notices_a_relay_that_has_stopped_in_its_tracks) {
    relay_process_t relay(folder_);
    relay_pace_t pace = test_pace;
    pace.echo_ms = 500;
    run(
        relay.settings(),
        [&](vorlix_client& client) {
            client.add_observer(ref_ptr(&fiber::calling_fiber()));
            result_t end;
            for (uint32_t patience = 600; end != vorlix_keepalive_timeout && patience < 10000;
                 patience *= 2) {
                ASSERT_TRUE(comes_online(client));
                fiber::fiber_sleep(patience); // it has answered once by then
                relay.command("to all silence");
                const auto got = fiber_wait_for<vorlix_client::disconnect_msg_t>(client, patience * 5);
                if (got.message)
                    end = got.as<vorlix_client::disconnect_msg_t>()->result;
                else
                    client.reconnect();
            }
            EXPECT_EQ(end, vorlix_keepalive_timeout);
            EXPECT_TRUE(comes_online(client));
        },
        pace);
}

TEST_F(relay_client, gives_up_when_the_relay_says_so) {
    relay_process_t relay(folder_);
    run(relay.settings(), [&](vorlix_client& client) {
        const auto name = make_ref<alias_request_t>();
        ref_ptr<alias_response_t> answer;
        for (const bool is_online : {true, false}) {
            for (const auto& [words, result] : {std::pair("10 final", result_t(vorlix_relay_full)),
                                                std::pair("2", result_t(vorlix_invalid_ver)),
                                                std::pair("19", result_t(result_category_t::vorlix, 19))}) {
                SCOPED_TRACE(words);
                const std::string refusal = std::string("refuse ") + words;
                ASSERT_TRUE(comes_online(client));
                if (!is_online) {
                    EXPECT_EQ(relay.command("on 1 " + refusal), "ok");
                    client.reconnect();
                } else {
                    EXPECT_EQ(relay.command("to all " + refusal), "ok");
                }
                ASSERT_TRUE(comes_true([&] { return client.state() == state_t::closed; }));
                EXPECT_EQ(client.close_result(), result);
                EXPECT_EQ(client.request_wait(name, answer), result);
                EXPECT_TRUE(comes_true([&] { return setting("kl.vorlix.relay.state") == "3"; }));
                EXPECT_EQ(setting("kl.vorlix.relay.fatal_result"), string_format("1.%u", result.code));
                if (!is_online) { // whoever calls has it ask once more
                    EXPECT_FALSE(client.wait_for_line(enough_time).is_success());
                }
                EXPECT_EQ(relay.command("on 1 well"), "ok");
                EXPECT_EQ(client.wait_for_line(enough_time), result_success);
            }
        }
    });
}

// Nobody may be there who would call.
TEST_F(relay_client, asks_a_relay_again_that_has_refused_it_for_a_while) {
    relay_process_t relay(folder_);
    relay_pace_t pace = test_pace;
    pace.refused_ms = 500;
    run(
        relay.settings(),
        [&](vorlix_client& client) {
            ASSERT_TRUE(comes_online(client));
            EXPECT_EQ(relay.command("to all refuse 2"), "ok");
            EXPECT_TRUE(comes_true([&] { return client.state() == state_t::closed; }));
            EXPECT_TRUE(comes_online(client));
        },
        pace);
}

TEST_F(relay_client, goes_where_the_relay_sends_it) {
    relay_process_t first(folder_);
    std::filesystem::create_directory((scratch_ / "second").c_str());
    std::filesystem::copy((folder_ + "/identity").c_str(), (scratch_ / "second").c_str());
    const relay_process_t second(scratch_ / "second");
    const std::string target = second.address();
    const auto port = [](const std::string& address) { return address.substr(address.find(':')); };
    const std::string settings = first.settings() + "kl.vorlix.conn_methods=direct" + port(first.address()) +
                                 ";direct" + port(target) + "\n";
    for (const char* order : {"to all ", "on 1 "}) {
        SCOPED_TRACE(order);
        run(settings, [&](vorlix_client& client) {
            ASSERT_TRUE(comes_online(client));
            EXPECT_EQ(client.line().greeting->relay, first.address().c_str());
            EXPECT_EQ(first.command(order + ("refuse 21 " + target)), "ok");
            if (order[0] == 'o')
                client.reconnect();
            ASSERT_TRUE(comes_true([&] {
                return client.state() == state_t::connected &&
                       client.line().greeting->relay == target.c_str();
            }));
            EXPECT_EQ(setting("kl.vorlix.last_relay"), target.c_str());
        });
        EXPECT_EQ(first.command("on 1 well"), "ok");
        std::filesystem::remove((own_ / "system.conf").c_str());
    }
}

// Though the old one still works, and while the program runs as well as before its start.
TEST_F(relay_client, goes_to_another_relay_that_the_settings_name) {
    const relay_process_t first(folder_);
    std::filesystem::create_directory((scratch_ / "second").c_str());
    std::filesystem::copy((folder_ + "/identity").c_str(), (scratch_ / "second").c_str());
    const relay_process_t second(scratch_ / "second");
    const std::string target = second.address();
    const auto port = [](const std::string& address) { return address.substr(address.find(':')); };
    const std::string settings = first.settings() + "kl.vorlix.conn_methods=direct" + port(first.address()) +
                                 ";direct" + port(target) + "\n";
    const auto goes_to = [](const vorlix_client& client, const std::string& relay) {
        return comes_true([&] {
            return client.state() == state_t::connected && client.line().greeting->relay == relay.c_str();
        });
    };
    run(settings, [&](vorlix_client& client) {
        ASSERT_TRUE(goes_to(client, first.address()));
        computer_->set("kl.vorlix.boot_addrs", target.c_str());
        EXPECT_TRUE(goes_to(client, target));
    });
    test_computer_t(own_).set("kl.vorlix.boot_addrs", first.address().c_str());
    run(settings, [&](vorlix_client& client) { EXPECT_TRUE(goes_to(client, first.address())); });
}

TEST_F(relay_client, finds_the_relay_again_after_its_death) {
    auto relay = std::make_unique<relay_process_t>(folder_);
    const std::string address = relay->address();
    run(relay->settings(), [&](vorlix_client& client) {
        ASSERT_TRUE(comes_online(client));
        const uint32_t id = client.id();
        for (int i = 0; i < 3; ++i) {
            relay->kill();
            EXPECT_TRUE(loses_line(client));
            EXPECT_TRUE(comes_true([&] { return client.status().waits > 1; }));
            EXPECT_TRUE(comes_true([&] { return setting("kl.vorlix.relay.state") == "0"; }));
            relay = std::make_unique<relay_process_t>(folder_, std::vector{address});
            EXPECT_TRUE(comes_online(client));
            EXPECT_EQ(client.id(), id);
        }
    });
}

// With its usual patience, too, as an unattended computer has it.
TEST_F(relay_client, is_back_soon_after_a_relay_that_has_only_started_anew) {
    auto relay = std::make_unique<relay_process_t>(folder_);
    const std::string address = relay->address();
    const auto test = [&](vorlix_client& client) {
        ASSERT_TRUE(comes_online(client));
        relay->kill();
        EXPECT_TRUE(comes_true([&] { return client.status().state == relay_state_t::waiting; }));
        relay = std::make_unique<relay_process_t>(folder_, std::vector{address});
        EXPECT_TRUE(comes_online(client));
    };
    run(relay->settings(), test, usual_pace);
}

// An unattended computer has started before its network was there, or its cable is put in again.
TEST_F(relay_client, waits_for_the_end_of_no_pause_when_a_network_comes) {
    constexpr relay_pace_t patient = {false, 60000, {600000, 600000, 1, 0.2}, {20000, 20000, 1, 0}};
    run_in_network("127.0.0.1", "&& ip link add near type veth peer name far && ip link set far up", [&] {
        for (const char* const network : {"ip address add 10.0.0.1/24 dev near && ip link set near up",
                                          "ip address add 2001:db8::1/64 dev near"}) {
            auto relay = std::make_unique<relay_process_t>(folder_);
            const std::string address = relay->address();
            relay->kill();
            const auto test = [&](vorlix_client& client) {
                EXPECT_TRUE(comes_true([&] { // not in the first pause, which is short
                    return client.status().waits > 0 && client.status().state == relay_state_t::waiting;
                }));
                relay = std::make_unique<relay_process_t>(folder_, std::vector{address});
                EXPECT_EQ(std::system(network), 0);
                EXPECT_TRUE(comes_online(client));
            };
            run(relay->settings(), test, patient);
        }
    });
}

// As from a hotel's, which lets nothing through, to that of a telephone.
TEST_F(relay_client, begins_anew_in_a_new_network) {
    constexpr relay_pace_t patient = {false, 60000, {20, 200, 2, 0.2}, {600000, 600000, 1, 0}};
    run_in_network("127.0.0.1", "&& ip link add near type veth peer name far && ip link set far up", [&] {
        relay_process_t relay(folder_);
        EXPECT_EQ(relay.command("on connect nothing"), "ok");
        const auto test = [&](vorlix_client& client) {
            EXPECT_TRUE(comes_true([&] { return client.status().state == relay_state_t::connecting; }));
            fiber::fiber_sleep(1000); // the relay has its question
            EXPECT_EQ(relay.command("on connect well"), "ok");
            EXPECT_EQ(std::system("ip address add 10.0.0.1/24 dev near && ip link set near up"), 0);
            EXPECT_TRUE(comes_online(client));
        };
        run(relay.settings(), test, patient);
    });
}

TEST_F(relay_client, rests_without_a_relay_until_one_is_named) {
    run("", [&](vorlix_client& client) {
        ASSERT_TRUE(comes_true([&] { return client.state() == state_t::closed; }));
        connect_target_t target;
        EXPECT_EQ(client.resolve(endpoint_t("alice@kl"), target), result_relay_offline);
        EXPECT_EQ(setting("kl.vorlix.relay.state"), "0");
        EXPECT_EQ(setting("kl.vorlix.relay.fatal_result"), "0.11");

        const std::clock_t start = std::clock(); // the processor's
        fiber::fiber_sleep(1000);
        EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC / 20);
        EXPECT_EQ(client.status().state, relay_state_t::idle);

        const relay_process_t relay(folder_);
        test_computer_t other(scratch_, relay.settings());
        for (const char* key : {"kl.vorlix.conn_methods", "kl.vorlix.ca_certs", "kl.vorlix.boot_addrs"})
            computer_->set(key, other.setting(key).c_str());
        EXPECT_TRUE(comes_online(client));
        computer_->set("kl.vorlix.boot_addrs", "");
        EXPECT_TRUE(comes_true([&] { return client.state() == state_t::closed; }));
        EXPECT_EQ(client.close_result(), result_relay_offline);
    });
}

TEST_F(relay_client, passes_on_what_the_relay_sends_unasked) {
    relay_process_t relay(folder_);
    run(relay.settings() + "kl.features.woa=true\n", [&](vorlix_client& client) {
        ASSERT_TRUE(comes_online(client));
        client.subscribe<motd_packet_t>(ref_ptr(&fiber::calling_fiber()));
        client.subscribe<notification_query_response_t>(ref_ptr(&fiber::calling_fiber()));
        const auto next = [&] {
            const auto got = fiber_wait_for<vorlix_client::notice_msg_t>(client, enough_time);
            return got.message ? got.as<vorlix_client::notice_msg_t>()->packet : nullptr;
        };
        relay.command("to all push 46 00 0001 0000000000000000 00000000"); // nobody wants this one
        relay.command("to all push 57 00 0000000000000007 00000000");
        relay.command("to all push 61 00 00000000 01 0000000000000000 00000000");
        const auto message = packet_cast<motd_packet_t>(next());
        ASSERT_TRUE(message);
        EXPECT_EQ(message->first, 7u);
        EXPECT_TRUE(packet_cast<notification_query_response_t>(next()));

        relay.command("to all push 18 00 0001 \"pc7@kl\"");
        EXPECT_TRUE(comes_true([&] { return client.alias() == "pc7@kl"; }));
        relay.command("to all push 18 00 0001 00000000");
        EXPECT_TRUE(comes_true([&] { return client.alias().is_empty(); }));
        relay.command("to all push 23 00 02 00000000 00000001 000102030405060708090a0b0c0d0e0f");
        EXPECT_TRUE(
            comes_true([&] { return setting("kl.woa.devices") == "00010203-0405-0607-0809-0a0b0c0d0e0f"; }));
    });
}

TEST_F(relay_client, tells_the_relay_about_the_computer) {
    relay_process_t relay(folder_);
    run(relay.settings() + "kl.features.register_alias=true\n", [&](vorlix_client& client) {
        EXPECT_TRUE(comes_true([&] { return !client.alias().is_empty(); }));
        EXPECT_TRUE(client.alias().ends_with("@kl")) << client.alias().c_str();
        EXPECT_TRUE(comes_true([&] { return setting("kl.vorlix.network_hash").length() == 40; }));

        machine_info_t machine;
        machine.host_name = "pc1";
        client.report_machine(machine);
        const string_t reported = setting("kl.vorlix.client_stats_hash");
        EXPECT_EQ(reported.length(), 40u);
        machine.host_name = "pc2";
        client.report_machine(machine);
        EXPECT_NE(setting("kl.vorlix.client_stats_hash"), reported);
    });
}

// Its disk is a copy of another one's, or it has been given to another relay network.
TEST_F(relay_client, describes_the_computer_anew_to_who_does_not_know_it) {
    relay_process_t relay(folder_);
    run(relay.settings() + "kl.vorlix.id=7\nkl.vorlix.client_stats_hash=12\n", [&](vorlix_client& client) {
        ASSERT_TRUE(comes_online(client));
        EXPECT_EQ(setting("kl.vorlix.client_stats_hash"), "");
    });
}

TEST_F(relay_client, keeps_the_rules_of_some_requests) {
    relay_process_t relay(folder_);
    run(relay.settings(), [&](vorlix_client& client) {
        ASSERT_TRUE(comes_online(client));
        ref_ptr<wake_response_t> woken;
        EXPECT_EQ(client.request_wait(make_ref<wake_request_t>(), woken), result_not_supported);
        const auto group = make_ref<device_request_t>();
        group->kind = device_kind_t::set_group;
        for (uint32_t id = 0; id < 40; ++id)
            group->group.push(id % 4 ? id : 0);
        ref_ptr<device_response_t> answer;
        EXPECT_EQ(client.request_wait(group, answer), vorlix_success);
        EXPECT_EQ(group->group.count(), 25u);
        EXPECT_FALSE(group->group.contains(0));
        EXPECT_EQ(group->group.last(), 33u);
    });
}

TEST_F(relay_client, holds_up_no_other_fiber) {
    const std::string dead_hosts =
        "&& ip link add dead type veth peer name far && ip link set dead up && ip link set far up && "
        "ip address add 10.0.0.1/24 dev dead";
    run_in_network("10.0.0.53", dead_hosts, [&] {
        const relay_process_t relay(folder_);
        const std::string port = relay.address().substr(relay.address().find(':'));
        const std::string settings = relay.settings() + "kl.vorlix.boot_addrs=silent.test" + port +
                                     ",10.0.0.2" + port + "," + relay.address() + "\n";
        relay_pace_t pace = test_pace;
        pace.attempt = {2500, 20000, 2, 0};
        const auto test = [&](vorlix_client& client) {
            const auto may_save = std::make_shared<semaphore_t>();
            computer_->disk.post([may_save] { may_save->wait(); });
            int64_t longest = 0;
            const stopwatch_t all;
            while (client.state() != state_t::connected && all.elapsed() < 30000000) {
                const stopwatch_t sleep;
                fiber::fiber_sleep(10);
                longest = std::max(longest, sleep.elapsed());
            }
            may_save->post();
            EXPECT_EQ(client.state(), state_t::connected);
            EXPECT_GE(all.elapsed(), 5000000); // as long for each of the others
            EXPECT_LT(longest, 2300000);
        };
        run(settings, test, pace);
    });
}

TEST_F(relay_client, asks_for_a_few_sleeping_devices_at_a_time) {
    run_in_network("127.0.0.1", "", [&] {
        relay_process_t relay(folder_);
        test_peer_t node("127.0.0.1", 667);
        run(relay.settings() + "kl.features.woa=true\n", [&](vorlix_client& client) {
            ASSERT_TRUE(comes_online(client));
            std::string devices;
            for (int i = 10; i < 20; ++i)
                devices += " 7f000001 " + std::to_string(i) + "0102030405060708090a0b0c0d0e0f";
            EXPECT_EQ(relay.command("to all push 23 00 01 00000000 0000000a" + devices), "ok");
            const auto questions = [&] {
                int count = 0;
                return ioctl(node.fd(), FIONREAD, &count) == 0 && count > 0;
            };
            std::set<std::string> asked;
            while (asked.size() < 10 && comes_true(questions)) {
                fiber::fiber_sleep(100); // others may come at the same time
                std::set<std::string> now;
                while (questions())
                    now.insert(node.receive());
                EXPECT_LE(now.size(), 4u);
                node.send(node.sender(), "\7abcdef"); // so there is room for one more
                asked.merge(now);
            }
            EXPECT_EQ(asked.size(), 10u);
        });
    });
}

TEST_F(relay_client, survives_random_lives) {
    relay_process_t relay(folder_);
    std::mt19937 random(testing::UnitTest::GetInstance()->random_seed());
    const auto pick = [&](int count) { return static_cast<int>(random() % count); };
    const stopwatch_t all;
    for (int life = 0; life < 200 && all.elapsed() < 4000000; ++life) {
        run(relay.settings() + "kl.features.woa=true\nkl.features.register_alias=true\n",
            [&](vorlix_client& client) {
                std::vector<ref_ptr<fiber::fiber_t>> callers;
                for (int step = 0; step < 12; ++step) {
                    switch (pick(11)) {
                    case 0:
                        client.reconnect();
                        break;
                    case 1:
                        client.stop();
                        break;
                    case 2:
                        client.start();
                        break;
                    case 3:
                        relay.command("to all hangup");
                        break;
                    case 4:
                        relay.command("to all refuse 10 final");
                        break;
                    case 5:
                        relay.command("to all push 23 00 01 00000000 00000001 7f000001 "
                                      "000102030405060708090a0b0c0d0e0f");
                        break;
                    case 6:
                        computer_->set("kl.vorlix.boot_addrs", pick(2) ? "" : relay.address().c_str());
                        break;
                    case 7:
                    case 8: {
                        std::vector<uint8_t> bytes(pick(40));
                        std::ranges::generate(bytes, [&] { return pick(3) ? pick(3) : pick(256); });
                        relay.command("to all push " + std::to_string(pick(66)) + " 00 " +
                                      blob_to_hex(blob_t(bytes)).c_str());
                        break;
                    }
                    default:
                        callers.push_back(fiber::fiber_spawn([&] {
                            connect_target_t target;
                            (void)client.resolve(endpoint_t("nobody@kl"), target);
                        }));
                    }
                    fiber::fiber_sleep(pick(3) ? 1 : pick(60));
                }
                for (const auto& caller : callers)
                    caller->quit();
            });
    }
    run(relay.settings(), [&](vorlix_client& client) {
        computer_->set("kl.vorlix.boot_addrs", relay.address().c_str());
        EXPECT_TRUE(comes_online(client));
    });
}

} // namespace
} // namespace vorlix
