// Accounts on the relay network: programs that stand for their users' windows, real services, and a relay,
// while all of them are killed.

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "app/program.h"
#include "base/bytes/encodings.h"
#include "base/system/clocks.h"
#include "base/test_desktop.h"
#include "config/resources.h"
#include "ipc/ipc_channel.h"
#include "ipc/records.h"
#include "ipc/service_socket.h"
#include "ipc/test_client.h"
#include "relay/packets/accounts.h"
#include "relay/test_relay.h"
#include "roster/computers.h"
#include "roster/test_ui.h"
#include "security/two_factor.h"
#include "services/account.h"
#include "services/invitations.h"
#include "session/service/service_records.h"
#include "test_window.h"

namespace app {
namespace {

using vorlix::relay_process_t;
using state_t = account_info_t::state_t;

constexpr char password[] = "correct horse";

// A window of a user: its settings, its link to the service, and what it knows of the account. The test is
// its thread.
class user_window_t {
public:
    explicit user_window_t(string_t folder) : folder_(std::move(folder)) {
        settings.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
        settings.add_file_layer(layer_id_t::user, folder_ + "/user.conf", 0600);
        settings.set_layer_changed([this](layer_id_t layer) {
            ipc::settings_changed_t changed;
            changed.layer = layer;
            sender_.send(changed);
        });
        pool_.start();
        account.emplace(sender_, settings, ui);
        invitations.emplace(sender_, settings, ui);
        computers.emplace(sender_, settings, texts_, ui);
        watch_ = computers->books.watch([](uint32_t) {});
    }
    ~user_window_t() {
        settings.set_layer_changed({});
        watch_.reset();
        computers.reset();
        invitations.reset();
        account.reset();
        disconnect();
        pool_.stop();
    }

    bool is_connected() const { return channel_ && channel_->is_connected(); }
    void look_after() {
        if (!channel_ || !channel_->is_connected()) {
            disconnect();
            if (connect_window(channel_, pool_, settings, folder_))
                sender_.set_service(&*channel_);
        }
        ui.run_queued();
    }

    config_store_t settings;
    test_ui_t ui;
    std::optional<account_t> account;
    std::optional<invitations_t> invitations;
    std::optional<computers_t> computers;

private:
    void disconnect() {
        sender_.set_service(nullptr);
        if (channel_)
            pool_.call_wait([this] { channel_->stop(); });
        channel_.reset();
    }

    const string_t folder_;
    const translations_t texts_{"en"};
    worker_pool_t pool_{1};
    lasting_sender_t sender_;
    std::optional<ipc_channel_t> channel_;
    std::unique_ptr<address_books_t::watch_t> watch_;
};

class computer_t {
public:
    explicit computer_t(const relay_process_t& relay, const char* program = FULL_PROGRAM,
                        int more_windows = 0)
        : program_(program) {
        log_nowhere();
        set_own_version();
        write_file(folder / "system.conf", relay.settings() + "kl.vorlix.listen_socket=0\n");
        for (int i = 0; i < more_windows; ++i) // in processes of their own, before this one has any thread
            others.push_back(std::make_unique<child_process_t>([this, i] { return show_account(i); }));
        start_service();
        windows.push_back(std::make_unique<user_window_t>(folder.path()));
        EXPECT_TRUE(
            comes_true([&] { return windows.front()->is_connected(); })); // else the service ends soon
    }
    void start_service() {
        service_.emplace(start_program(
            {.arguments = {program_, "--local-service", "--user-path", folder.path().c_str()}}));
    }
    void kill_service() { service_->kill(); }
    // What the account's token is there: "" once signed out.
    std::string token_in_window(int number) const { return read_file(folder / shown_by(number)); }
    account_t& account() const { return *windows.front()->account; }

    template <class Condition>
    bool comes_true(Condition condition) {
        return eventually([&] {
            for (const auto& window : windows)
                window->look_after();
            return condition();
        });
    }
    // What the relay has said in the end.
    template <class Question>
    account_t::answer_t ask(Question&& question) {
        const auto said = std::make_shared<std::optional<account_t::answer_t>>();
        EXPECT_TRUE(comes_true([&] { return windows.front()->is_connected(); }));
        question([said](const account_t::answer_t& answer) { *said = answer; });
        EXPECT_TRUE(comes_true([&] { return said->has_value(); }));
        return said->value_or(account_t::answer_t());
    }
    account_t::answer_t log_in(const string_t& name, const char* with, const string_t& code = {}) {
        return ask([&](const account_t::answered_t& answered) {
            account().login({.name = name, .password = with, .code = code}, answered);
        });
    }
    bool all_are(state_t state) {
        return comes_true([&] {
            return std::ranges::all_of(
                windows, [&](const auto& window) { return window->account->info().state == state; });
        });
    }
    bool has_books(const std::vector<string_t>& wanted) {
        return comes_true([&] {
            std::vector<string_t> names;
            for (const vorlix::roster_t& book : windows.front()->computers->books.books())
                names.push_back(book.book_name);
            return names == wanted;
        });
    }

    const scratch_dir_t folder;
    std::vector<std::unique_ptr<user_window_t>> windows;
    std::vector<std::unique_ptr<child_process_t>> others;

private:
    static const char* shown_by(int number) {
        static constexpr const char* names[] = {"0", "1", "2", "3", "4"};
        return names[number];
    }
    int show_account(int number) const {
        user_window_t window(folder.path());
        std::string shown;
        for (;; sleep_ms(5)) {
            window.look_after();
            const std::string token = token_hint(window.account->token()).c_str();
            if (shown != token)
                write_file(folder / shown_by(number), (shown = token).c_str());
        }
    }

    const char* const program_;
    std::optional<child_process_t> service_;
};

class accounts : public testing::Test {
protected:
    const scratch_dir_t folder_;
    std::optional<relay_process_t> relay_{std::in_place, folder_ / "relay"};
};

// One person, at two computers.
TEST_F(accounts, belong_to_people) {
    for (const std::string logins : {"password", "challenge"}) {
        ASSERT_EQ(relay_->command("account logins " + logins), "ok");
        const string_t anna = "anna-" + logins;
        computer_t home(*relay_), office(*relay_);
        const auto registered = home.ask([&](const auto& answered) {
            home.account().register_user({.name = anna, .password = password}, answered);
        });
        EXPECT_TRUE(registered.result.is_success()) << registered.result.to_string().c_str();
        EXPECT_TRUE(home.all_are(state_t::registered));
        EXPECT_EQ(office.log_in(anna, password).result, vorlix_not_verified);
        home.kill_service();
        EXPECT_EQ(relay_->command("account confirm " + std::string(anna.view())), "ok");
        home.start_service();
        EXPECT_TRUE(home.all_are(state_t::signed_in));

        EXPECT_EQ(office.log_in(anna, "wrong").result, vorlix::wrong_login);
        EXPECT_TRUE(office.log_in(anna, password).result.is_success());
        EXPECT_TRUE(office.all_are(state_t::signed_in));
        std::optional<string_t> trouble;
        home.windows.front()->computers->books.add_book(
            "Work", [&](const string_t& said, uint64_t) { trouble = said; });
        EXPECT_TRUE(home.comes_true([&] { return trouble.has_value(); }));
        EXPECT_TRUE(home.has_books({"Work"}));
        EXPECT_TRUE(office.has_books({"Work"}));

        // A second factor
        const auto setup =
            home.ask([&](const auto& answered) { home.account().request_otp_setup(answered); });
        ASSERT_EQ(setup.methods.count(), 1u);
        const blob_t secret = setup.methods.first().secret;
        const auto code = [&] { return totp_codes(secret, wall_clock_us()).at(1); };
        EXPECT_TRUE(home.ask([&](const auto& answered) {
                            home.account().provide_otp_setup(
                                setup.methods.first().setup, code(), {}, answered);
                        })
                        .result.is_success());
        office.ask([&](const auto& answered) { office.account().logout(answered); });
        EXPECT_TRUE(office.all_are(state_t::signed_out));
        const auto needed = office.log_in(anna, password);
        ASSERT_EQ(needed.methods.count(), 1u);
        EXPECT_EQ(needed.methods.first().kind, ipc::sign_in_method_t::kind_t::code);
        EXPECT_EQ(office.log_in(anna, password, "12345").result, vorlix::wrong_login);
        EXPECT_TRUE(office.log_in(anna, password, code()).result.is_success());
        EXPECT_TRUE(office.has_books({"Work"}));

        // What others could find
        const blob_t token = office.account().token();
        for (const computer_t* const computer : {&home, &office}) {
            for (const auto& entry :
                 std::filesystem::recursive_directory_iterator(computer->folder.path().c_str())) {
                if (!entry.is_regular_file())
                    continue;
                const std::string text = read_file(entry.path().c_str());
                EXPECT_EQ(text.find(password), std::string::npos) << entry.path();
                const blob_t own = computer->windows.front()->account->token();
                const std::string digits = blob_to_hex(own).c_str();
                EXPECT_EQ(text.find(digits), std::string::npos) << entry.path();
                const std::string stored = blob_to_hex(blob_t(bytes_of(char_view_t(digits)))).c_str();
                if (text.find(stored) != std::string::npos) {
                    EXPECT_EQ(entry.status().permissions(), std::filesystem::perms(0600)) << entry.path();
                }
            }
        }

        home.ask([&](const auto& answered) { home.account().reset_password(anna, answered); });
        EXPECT_EQ(relay_->command("account password " + std::string(anna.view()) + " another"), "ok");
        EXPECT_EQ(office.log_in(anna, password, code()).result, vorlix::wrong_login);
        EXPECT_TRUE(office.log_in(anna, "another", code()).result.is_success());
    }
}

// His token is renewed each second or two.
TEST_F(accounts, keep_their_users_signed_in) {
    ASSERT_EQ(relay_->command("account tokens 2"), "ok");
    computer_t home(*relay_, FULL_PROGRAM, 5);
    home.ask([&](const auto& answered) {
        home.account().register_user({.name = "anna", .password = password}, answered);
    });
    EXPECT_EQ(relay_->command("account confirm anna"), "ok");
    EXPECT_TRUE(home.all_are(state_t::signed_in));
    int killed = 0;
    const auto all_show = [&](const auto& is_right) {
        return home.comes_true([&] {
            const std::string own = token_hint(home.account().token()).c_str();
            for (int i = killed; i < 5; ++i) {
                if (home.token_in_window(i) != own)
                    return false;
            }
            return is_right();
        });
    };
    const auto is_renewed = [&] {
        const blob_t before = home.account().token();
        return all_show(
            [&] { return home.account().token() != before && !home.account().token().is_empty(); });
    };
    EXPECT_TRUE(is_renewed());
    home.others.at(0)->kill();
    killed = 1;
    EXPECT_TRUE(is_renewed());

    const std::string address = relay_->address();
    relay_.reset();
    sleep_ms(3000);
    EXPECT_TRUE(home.all_are(state_t::signed_in));
    relay_.emplace(folder_ / "relay", std::vector{address});
    ASSERT_EQ(relay_->command("account tokens 2"), "ok");
    EXPECT_TRUE(is_renewed());
    home.kill_service();
    home.start_service();
    EXPECT_TRUE(is_renewed());

    write_file(folder_ / "relay/clock", "7200"); // as when he has been away for too long
    EXPECT_TRUE(all_show([&] { return home.account().info().state == state_t::signed_out; }));
}

// Somebody else vouches for him.
TEST_F(accounts, wait_for_a_provider) {
    computer_t home(*relay_);
    std::vector<account_t::answer_t> said;
    const auto log_in = [&] {
        said.clear();
        home.account().login({.provider = "elsewhere"}, [&](const auto& answer) { said.push_back(answer); });
    };
    EXPECT_TRUE(home.comes_true([&] { return home.windows.front()->is_connected(); }));
    log_in();
    EXPECT_TRUE(home.comes_true([&] { return said.size() == 1; }));
    EXPECT_EQ(said.at(0).result, vorlix_postponed);
    EXPECT_EQ(said.at(0).methods.first().address, "https://elsewhere");
    EXPECT_TRUE(home.comes_true([&] { return relay_->command("account confirm elsewhere") == "ok"; }));
    EXPECT_TRUE(home.comes_true([&] { return said.size() == 2; }));
    EXPECT_TRUE(said.at(1).result.is_success());
    EXPECT_TRUE(home.all_are(state_t::signed_in));
}

// As the program is shipped. Its windows ask for both all the same.
TEST_F(accounts, leave_no_trace_while_they_are_off) {
    static constexpr char packets[][9] = {"heard 62", "heard 58"};
    const auto try_both = [&](computer_t& computer) {
        ASSERT_TRUE(computer.comes_true([&] {
            return read_file(computer.folder / "system.conf").find("kl.vorlix.id=") != std::string::npos;
        }));
        computer.account().login({.name = "anna", .password = password}, {});
        EXPECT_TRUE(computer.windows.front()->invitations->invite(
            vorlix::endpoint_t("100000001"), 3600, permission_profile_t()));
    };
    const auto is_heard = [&](const char* packet) { return relay_->command(packet) == "ok"; };
    computer_t home(*relay_, PROGRAM);
    try_both(home);
    for (int i = 0; i < 100; ++i) {
        home.windows.front()->look_after();
        sleep_ms(10);
    }
    EXPECT_FALSE(std::ranges::any_of(packets, is_heard));
    EXPECT_EQ(read_file(home.folder / "user.conf").find("account"), std::string::npos);
    EXPECT_EQ(read_file(home.folder / "service.conf").find("invitations"), std::string::npos);

    computer_t other(*relay_);
    try_both(other);
    EXPECT_TRUE(other.comes_true([&] { return std::ranges::all_of(packets, is_heard); }))
        << "where they are on";
}

} // namespace
} // namespace app
