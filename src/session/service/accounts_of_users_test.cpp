// Several users of one computer, whose service keeps an account for each. They don't trust each other.

#include <gtest/gtest.h>

#include <csignal>

#include "actor/test_run.h"
#include "base/crypto/secrets.h"
#include "relay/test_relay.h"
#include "services/account_service.h"
#include "session/service/test_session.h"

namespace app {
namespace {

using ipc::account_step_t;
using state_t = account_info_t::state_t;

// A window of one of them, as far as it speaks with the service.
class user_t {
public:
    // Plays both ends of one link: the window keeps its own end, and a fiber serves the other as
    // the service would. The user ID is set at the served end, so the window can't choose it. The
    // fiber holds references to the service and the table, which therefore have to outlive this
    // object.
    user_t(test_service_t& service, ipc_record_table_t& table, uint32_t id) {
        auto [served, own] = make_link();
        window_.emplace(std::move(own));
        window_->port().records().set<ipc::account_news_t>();
        const auto link = make_ref<ipc_port_t>(std::move(served), ipc_process_t{.user_id = id});
        // The link has to know the table's classes of records before the fiber starts it, or a
        // first request could come too early.
        table.add_classes(link->records());
        server_ = fiber::fiber_spawn([&service, &table, link] {
            link->start();
            while (const auto message = fiber::fiber_receive()) {
                if (const auto* const received = msg_cast<vorlix::record_msg_t>(*message, *link))
                    table.handle(service.processes(), *link, *received->record);
            }
            // Reached when the fiber is told to quit, so the table hears of each window that goes.
            table.tell_gone(*link);
        });
    }
    ~user_t() { server_->quit(); }

    // Each question gets a new number, by which answer() finds its reply. What `fill` sets comes
    // last and goes out as it is.
    void ask(account_step_t step, const callable_t<void(ipc::account_request_t&)>& fill = {}) {
        ipc::account_request_t request;
        request.step = step;
        request.number = ++last_number_;
        if (fill)
            fill(request);
        window_->send(request);
    }
    // Skips replies to earlier questions, but notes what they tell: after login (1) and abort (2),
    // only an answer with number 2 ends the loop. A service that keeps silent gives
    // result_timeout, which one test below expects.
    result_t answer() { // to the last question
        while (const auto news = window_->receive<ipc::account_news_t>()) {
            note(news->answer);
            if (news->answer.number == last_number_)
                return news->answer.result;
        }
        return result_timeout;
    }
    // Whom the service calls him in the end.
    std::string name(uint32_t ms = 300) {
        // Reads until nothing has come for `ms`, so each call takes at least that long. That also
        // gives unwanted news the time to arrive.
        while (const auto news = window_->receive<ipc::account_news_t>(ms))
            note(news->answer);
        return name_;
    }

private:
    void note(const ipc::account_answer_t& answer) {
        // Without news the last name stays. News of any state but signed_in clears it, so a
        // pending login counts as nobody.
        if (answer.has_news)
            name_ = answer.account.state == state_t::signed_in ? std::string(answer.account.name.view()) : "";
    }

    std::optional<test_process_t> window_;
    ref_ptr<fiber::fiber_t> server_;
    uint32_t last_number_ = 0;
    std::string name_;
};

class accounts_of_users : public testing::Test {
protected:
    // The order of these locals matters: the users go first at the end, then the accounts, then
    // the table and the service that they refer to.
    void run(const callable_t<void(user_t& anna, user_t& ben)>& call) {
        fiber::run_in_fiber([&] {
            test_service_t service(relay_.settings());
            service.settings().put(layer_id_t::fixed, "kl.features.user_account", "true");
            ASSERT_TRUE(vorlix::comes_online(service.node()));
            ipc_record_table_t table;
            const account_service_t accounts(service, table);
            user_t anna(service, table, 1002), ben(service, table, 1001);
            call(anna, ben);
        });
    }

    // Has to stand before the relay, whose path is made from it.
    const scratch_dir_t folder_;
    vorlix::relay_process_t relay_{folder_ / "relay"};
};

// Anna gives up waiting for her provider, and confirms it all the same while Ben waits for his.
TEST_F(accounts_of_users, take_no_token_that_was_meant_for_another) {
    run([this](user_t& anna, user_t& ben) {
        const auto by = [](const char* provider) {
            return [provider](ipc::account_request_t& request) { request.provider = provider; };
        };
        // The provider's confirmation comes through the relay, later and apart from the answer, so
        // the login is only postponed here.
        anna.ask(account_step_t::login, by("annas"));
        EXPECT_EQ(anna.answer(), vorlix_postponed);
        anna.ask(account_step_t::abort);
        EXPECT_TRUE(anna.answer().is_success());
        // Anna's abort ends her waiting, but her provider can still confirm. Until that has
        // happened, Ben is refused, or he might be signed in as "annas".
        ben.ask(account_step_t::login, by("bens"));
        EXPECT_EQ(ben.answer(), result_limit_exceeded) << "there is no telling whose would be confirmed";
        EXPECT_EQ(relay_.command("account confirm annas"), "ok");
        // Each name() waits for late news, so an account given to either of them by mistake would
        // show up here.
        EXPECT_EQ(ben.name() + anna.name(), "");

        // The late confirmation has been used up, so the same question is now accepted.
        ben.ask(account_step_t::login, by("bens"));
        EXPECT_EQ(ben.answer(), vorlix_postponed);
        // Repeated until the relay says "ok", as it may not have the login yet when Ben already
        // has his answer.
        EXPECT_TRUE(vorlix::comes_true([&] { return relay_.command("account confirm bens") == "ok"; }));
        EXPECT_TRUE(vorlix::comes_true([&] { return ben.name() == "bens"; }));
        EXPECT_EQ(anna.name(), "");
    });
}

// Ben claims to be the one who has registered as Anna, while no relay could deny it.
TEST_F(accounts_of_users, sign_in_only_who_has_registered) {
    run([this](user_t& anna, user_t& ben) {
        anna.ask(account_step_t::registration, [](ipc::account_request_t& request) {
            request.name = "anna";
            request.password = "correct horse";
        });
        EXPECT_TRUE(anna.answer().is_success());
        // A stopped process keeps its connections open but answers nothing, so the service can't
        // learn from it whether Ben's claim is true.
        kill(relay_.pid(), SIGSTOP);
        ben.ask(account_step_t::info, [](ipc::account_request_t& request) {
            // The same name and state as Anna's, but a token that he has made up: nothing else
            // tells the two apart.
            request.account = {.state = state_t::registered, .name = "anna", .token = random_blob(36)};
        });
        EXPECT_EQ(ben.answer(), result_timeout);
        kill(relay_.pid(), SIGCONT);
        // Time for the relay to deal with what was sent while it stood still, so that Ben's claim
        // is there before the account is confirmed.
        fiber::fiber_sleep(500);
        EXPECT_EQ(relay_.command("account confirm anna"), "ok");
        EXPECT_TRUE(vorlix::comes_true([&] { return anna.name() == "anna"; }));
        EXPECT_EQ(ben.name(), "");
    });
}

} // namespace
} // namespace app
