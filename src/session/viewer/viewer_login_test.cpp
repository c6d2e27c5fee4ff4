#include "session/viewer/viewer_login.h"

#include <gtest/gtest.h>

#include "base/bytes/encodings.h"
#include "base/crypto/secrets.h"
#include "config/access_password.h"
#include "security/test_installation.h"

namespace app {
namespace {

using peer::login_kind_t;

// A host with one password, and the tokens that it would take.
struct host_t {
    explicit host_t(const char* password) : digest(password_digest(password, salts.at(0))) {}

    ref_ptr<local::login_question_t> ask() {
        auto question = make_ref<local::login_question_t>();
        context = question->context = random_blob(32);
        question->salts = peer::join_salts(salts);
        question->host_fingerprint = fingerprint;
        question->viewer_fingerprint = caller;
        question->may_remember = true;
        return question;
    }
    // What the answer shows: "password", "remembered", "restart", with "wrong " before it; "nothing" without
    // one.
    std::string judge(const viewer_login_t::answer_t& answer) const {
        if (!answer)
            return "nothing";
        const auto proofs = peer::login_proofs_t::from_blob(answer->answer);
        const blob_t secret = proofs.kind == login_kind_t::password     ? digest
                              : proofs.kind == login_kind_t::remembered ? peer::remember_token(digest, seed)
                                                                        : restart_token;
        const char* const names[] = {"", "password", "remembered", "restart"};
        const bool is_right = peer::find_proven(proofs, proofs.kind, {&secret, 1}, context) == 0;
        return (is_right ? "" : "wrong ") + std::string(names[static_cast<int>(proofs.kind)]);
    }
    void give(viewer_login_t& viewer, login_kind_t kind) const {
        local::keep_token_t token;
        token.kind = kind;
        token.token = kind == login_kind_t::restart ? restart_token : blob_concat({salts.at(0), seed});
        viewer.keep(token);
    }

    const blob_t fingerprint = random_blob(32);
    const array_t<blob_t> salts{random_blob(16)};
    blob_t caller = random_blob(32); // his computer, for which the seed is
    blob_t seed = random_blob(32);
    blob_t restart_token = random_blob(32);
    blob_t digest;
    blob_t context;
};

class viewer_login : public testing::Test {
protected:
    viewer_login() { installation_.start_frontend(store_); }

    const test_installation_t installation_;
    config_store_t store_;
};

TEST_F(viewer_login, tries_all_that_it_has_before_it_asks_the_user) {
    host_t host("right");
    {
        viewer_login_t login(store_, "");
        login.begin();
        EXPECT_EQ(host.judge(login.answer(host.ask())), "nothing");
        EXPECT_EQ(host.judge(login.answer("right", true)), "password");
        login.accept();
        host.give(login, login_kind_t::remembered);
        host.give(login, login_kind_t::restart);
        EXPECT_TRUE(login.has_restart_token());
    }
    viewer_login_t login(store_, "wrong");
    login.begin();
    EXPECT_EQ(host.judge(login.answer(host.ask())), "wrong password");
    EXPECT_EQ(host.judge(login.answer(host.ask())), "restart");
    EXPECT_EQ(host.judge(login.answer(host.ask())), "remembered");
    EXPECT_EQ(host.judge(login.answer(host.ask())), "nothing");
    EXPECT_EQ(host.judge(login.answer(host.ask())), "nothing") << "each is tried once";
}

TEST_F(viewer_login, keeps_what_is_good_and_forgets_what_is_refused) {
    host_t host("right");
    viewer_login_t login(store_, "");
    login.begin();
    login.answer(host.ask());
    login.answer("right", true);
    login.accept();
    host.give(login, login_kind_t::remembered);
    for (int session = 0; session < 2; ++session) {
        login.begin();
        EXPECT_EQ(host.judge(login.answer(host.ask())), "remembered");
        if (session == 0) // the line breaks: nobody has refused it
            continue;
        login.accept();
    }
    login.begin();
    EXPECT_EQ(host.judge(login.answer(host.ask())), "remembered");
    login.refuse(); // the session ends with that
    login.begin();
    EXPECT_EQ(host.judge(login.answer(host.ask())), "nothing");
}

TEST_F(viewer_login, has_the_password_of_the_call_until_it_is_refused) {
    host_t host("right"), changed("new");
    viewer_login_t login(store_, "right");
    for (int session = 0; session < 2; ++session) { // the line breaks, and he tries again
        login.begin();
        EXPECT_EQ(host.judge(login.answer(host.ask())), "password");
        login.accept();
    }
    host.give(login, login_kind_t::restart);
    login.begin();
    EXPECT_EQ(host.judge(login.answer(host.ask())), "restart");
    login.accept();
    login.begin();
    EXPECT_EQ(changed.judge(login.answer(changed.ask())), "wrong password");
    login.refuse();
    login.begin();
    EXPECT_EQ(host.judge(login.answer(host.ask())), "nothing");
}

// Beside the screen he has that computer's files open, in another window. That session ends by the restart,
// too, and the token is good for one login.
TEST_F(viewer_login, leaves_the_way_back_to_who_has_asked_for_the_restart) {
    host_t host("right");
    viewer_login_t screen(store_, ""), files(store_, "");
    for (viewer_login_t* const login : {&screen, &files}) {
        login->begin();
        login->answer(host.ask());
        login->accept();
    }
    host.give(screen, login_kind_t::restart);
    EXPECT_TRUE(screen.has_restart_token());
    EXPECT_FALSE(files.has_restart_token());
}

TEST_F(viewer_login, shows_a_token_to_its_own_host_only) {
    host_t host("right"), other("right");
    viewer_login_t login(store_, "");
    login.begin();
    login.answer(host.ask());
    login.answer("right", true);
    login.accept();
    host.give(login, login_kind_t::remembered);
    host.give(login, login_kind_t::restart);
    login.begin();
    EXPECT_EQ(other.judge(login.answer(other.ask())), "nothing");
    login.begin();
    EXPECT_EQ(host.judge(login.answer(host.ask())), "restart");
}

// His home lies on the network.
TEST_F(viewer_login, has_a_token_for_each_computer_that_he_uses) {
    const host_t office("right");
    host_t library = office; // the same host, called from another computer
    library.caller = random_blob(32);
    library.seed = random_blob(32);
    for (const char* const kept : {"nothing", "remembered"}) {
        for (host_t host : {office, library}) {
            viewer_login_t login(store_, "");
            login.begin();
            EXPECT_EQ(host.judge(login.answer(host.ask())), kept);
            login.answer("right", true);
            login.accept();
            host.give(login, login_kind_t::remembered);
        }
    }
}

TEST_F(viewer_login, knows_the_tokens_of_older_versions) {
    host_t host("right");
    constexpr char key[] = "kl.vorlix.connect_volatile_tokens";
    const string_t kept = blob_to_hex(host.fingerprint) + ":" + blob_to_hex(host.restart_token);
    store_.write(layer_id_t::user, key, kept);
    viewer_login_t login(store_, "");
    login.begin();
    EXPECT_EQ(host.judge(login.answer(host.ask())), "restart");
    login.accept();
    EXPECT_EQ(store_.read_text(key), "");
}

} // namespace
} // namespace app
