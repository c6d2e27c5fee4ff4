// Computers choose their aliases, each through its own service.

#include <gtest/gtest.h>

#include "app/program.h"
#include "base/system/clocks.h"
#include "base/test_desktop.h"
#include "ipc/ipc_channel.h"
#include "ipc/test_client.h"
#include "relay/test_relay.h"
#include "roster/alias_service.h"
#include "session/service/service_records.h"

namespace app {
namespace {

using vorlix::relay_process_t;

class computer_t {
public:
    explicit computer_t(const relay_process_t& relay) {
        log_nowhere();
        set_own_version();
        write_file(folder_ / "system.conf", relay.settings() + "kl.vorlix.listen_socket=0\n");
        service_.emplace(start_program({.arguments = {PROGRAM, "--local-service", "--user-path", path()}}));
        pool_.start();
        link_end_t end;
        EXPECT_TRUE(eventually([&] {
            end = connect_to_service(folder_.path());
            return end.is_valid();
        }));
        channel_.emplace(pool_, std::move(end));
        channel_->add_handler(record_handler<ipc::network_state_t>([this](const auto& state) {
            is_online_ = state->relay.state == vorlix::relay_state_t::connected;
        }));
        channel_->add_handler(record_handler<ipc::alias_chosen_t>([this](const auto& answer) {
            const std::lock_guard guard(mutex_);
            answer_ = answer;
        }));
        pool_.call_wait([this] { channel_->start(); });
        ipc::hello_t hello;
        hello.role = ipc::role_t::frontend;
        channel_->send(hello);
    }
    ~computer_t() {
        pool_.call_wait([this] { channel_->stop(); });
        channel_.reset();
        pool_.stop();
    }

    void choose(const std::string& alias) {
        const std::lock_guard guard(mutex_);
        answer_ = nullptr;
        ipc::choose_alias_t wish;
        wish.alias = alias;
        channel_->send(wish);
    }
    ref_ptr<ipc::alias_chosen_t> wait_for_answer() {
        ref_ptr<ipc::alias_chosen_t> answer;
        EXPECT_TRUE(eventually([&] {
            const std::lock_guard guard(mutex_);
            answer = answer_;
            return answer != nullptr;
        }));
        return answer;
    }
    bool is_online() const { return is_online_; }
    std::string alias() const { // as scripts ask for it
        const std::string file = path() + "/alias";
        std::filesystem::remove(file);
        start_program({.arguments = {PROGRAM, "--get-alias", "--user-path", path()}, .output = file}).wait();
        return read_file(file);
    }

private:
    std::string path() const { return folder_.path().c_str(); }

    const scratch_dir_t folder_;
    std::optional<child_process_t> service_;
    worker_pool_t pool_{1};
    std::optional<ipc_channel_t> channel_;
    std::atomic<bool> is_online_ = false;
    std::mutex mutex_; // guards the answer
    ref_ptr<ipc::alias_chosen_t> answer_;
};

// Twenty want the same one at the same moment, and the relay is killed meanwhile.
TEST(alias, belongs_to_one_computer) {
    const scratch_dir_t folder;
    std::optional<relay_process_t> relay(std::in_place, folder / "relay");
    const std::string address = relay->address();
    std::vector<std::unique_ptr<computer_t>> computers;
    for (int i = 0; i < 20; ++i)
        computers.push_back(std::make_unique<computer_t>(*relay));
    const auto are_online = [&] {
        return eventually([&] {
            return std::ranges::all_of(computers, [](const auto& computer) { return computer->is_online(); });
        });
    };
    ASSERT_TRUE(are_online());
    for (const auto& computer : computers)
        computer->choose("office@kl");
    sleep_ms(2);
    relay.reset();
    for (const auto& computer : computers)
        EXPECT_NE(computer->wait_for_answer(), nullptr);
    relay.emplace(folder / "relay", std::vector<std::string>{address});
    ASSERT_TRUE(are_online());

    int owners = 0;
    for (size_t i = 0; i < computers.size(); ++i) {
        computer_t& computer = *computers[i];
        computer.choose("office@kl");
        const auto answer = computer.wait_for_answer();
        ASSERT_TRUE(answer);
        if (answer->alias == "office@kl") { // it may have got it before
            ++owners;
            EXPECT_TRUE(eventually([&] { return computer.alias() == "office@kl"; })); // which is saved soon
            continue;
        }
        EXPECT_EQ(answer->result, vorlix_conflict);
        const std::string other = "office-" + std::to_string(i) + "@kl";
        computer.choose(other);
        EXPECT_EQ(computer.wait_for_answer()->alias, string_t(other));
        computer.choose("another@kl"); // one is enough
        EXPECT_EQ(computer.wait_for_answer()->alias, string_t(other));
    }
    EXPECT_EQ(owners, 1);
}

} // namespace
} // namespace app
