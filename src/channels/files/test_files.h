#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <fstream>
#include <mutex>
#include <random>

#include "base/files/test_support.h"
#include "base/threads/test_support.h"
#include "channels/files/files.h"
#include "config/resources.h"
#include "feature/test_end.h"

// For tests only: the files of a session whose two ends are in this process, without a line between them.
namespace app {

class test_end_t final : public feature_end_t<files_t> {
public:
    using feature_end_t::feature_end_t;

    void answer_instead(const callable_t<void(const peer::file_request_t&)>& call) { // or the feature again
        take_instead([call](const ref_ptr<packet_t>& record) {
            const auto request = call ? packet_cast<peer::file_request_t>(record) : nullptr;
            if (request)
                call(*request);
            return request != nullptr;
        });
    }

    files_t* const files = feature.get();
};

// A viewer with the folder "here", and a host with "there".
class files_test_t : public testing::Test {
protected:
    using names_t = array_t<string_t>;
    using transfer_t = peer::transfer_t;

    static void SetUpTestSuite() { log_set_file_path("/dev/null"); }
    files_test_t() {
        settings_.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
        std::filesystem::create_directories(here());
        std::filesystem::create_directories(there());
        pool_.start();
        begin();
    }
    ~files_test_t() override {
        end();
        EXPECT_TRUE(eventually([] { return threads_named("files") == 0; }));
    }

    void begin() { // a session
        viewer = std::make_unique<test_end_t>(pool_, settings_, session_side_t::viewer);
        host = std::make_unique<test_end_t>(pool_, settings_, session_side_t::host);
        connect();
        EXPECT_EQ(open(viewer->files->here(), here()), io_ok);
        EXPECT_EQ(open(viewer->files->there(), there()), io_ok);
        viewer->ui.send([this] {
            heard_ = viewer->files->transfers([this](const transfer_t& transfer) { on_transfer(transfer); });
        });
    }
    void connect() {
        viewer->set_other(host.get());
        host->set_other(viewer.get());
        host->set_active(true);
        viewer->set_active(true);
    }
    void cut() { // the line
        viewer->set_other(nullptr);
        host->set_other(nullptr);
        viewer->set_active(false);
        host->set_active(false);
    }
    void end() {
        cut();
        end_viewer();
        host = nullptr;
    }
    // The line is lost, and the viewer calls again. What is returned is the former host, who hasn't noticed.
    std::unique_ptr<test_end_t> call_again() {
        viewer->set_other(nullptr);
        host->set_other(nullptr);
        end_viewer();
        auto lost = std::move(host);
        begin();
        return lost;
    }

    std::filesystem::path here() const { return folder_.path().c_str() + std::string("/here"); }
    std::filesystem::path there() const { return folder_.path().c_str() + std::string("/there"); }
    std::filesystem::path outside() const { return folder_.path().c_str(); }

    io_result_t open(file_system_t& files, const std::string& path) {
        std::atomic<int> result = -1;
        file_call_t call;
        viewer->ui.send([&] {
            call =
                files.open(path, [&](io_result_t got, const string_t&) { result = static_cast<int>(got); });
        });
        EXPECT_TRUE(eventually([&] { return result >= 0; }));
        viewer->ui.send([&] { call = nullptr; });
        return static_cast<io_result_t>(result.load());
    }
    void on_ui(const std::function<void(files_t&)>& call) {
        viewer->ui.send([&] { call(*viewer->files); });
    }
    // Starts it, answers what it asks, and returns how it has ended.
    transfer_t download(const names_t& names, file_choice_t choice = file_choice_t::go_on) {
        return run([&](files_t& files) { files.copy(files.there(), names); }, choice);
    }
    transfer_t upload(const names_t& names, file_choice_t choice = file_choice_t::go_on) {
        return run([&](files_t& files) { files.copy(files.here(), names); }, choice);
    }
    transfer_t remove(const names_t& names, bool is_here = false) {
        return run([&](files_t& files) {
            files.remove(is_here ? static_cast<file_system_t&>(files.here()) : files.there(), names);
        });
    }
    transfer_t run(const std::function<void(files_t&)>& begin_it,
                   file_choice_t choice = file_choice_t::go_on) {
        begin_transfer(begin_it, choice);
        return wait_for_end();
    }
    void begin_transfer(const std::function<void(files_t&)>& begin_it,
                        file_choice_t choice = file_choice_t::go_on) {
        const std::lock_guard guard(mutex_);
        choice_ = choice;
        newest_ = UINT32_MAX;
        viewer->ui.post([this, begin_it] { begin_it(*viewer->files); });
    }
    transfer_t wait_for_end() {
        transfer_t ended;
        EXPECT_TRUE(eventually([&] {
            const std::lock_guard guard(mutex_);
            const auto known = known_.find(newest_);
            if (known != known_.end())
                ended = known->second;
            return ended.is_over();
        })) << "state "
            << static_cast<int>(ended.state);
        return ended;
    }
    transfer_t newest() {
        const std::lock_guard guard(mutex_);
        const auto known = known_.find(newest_);
        return known == known_.end() ? transfer_t() : known->second;
    }

    static void write(const std::filesystem::path& path, const std::string& text) {
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path, std::ios::binary) << text;
    }
    static std::string read(const std::filesystem::path& path) { return read_file(path.string()); }
    static std::string content(size_t size, uint32_t seed = 1) {
        std::minstd_rand random(seed);
        std::string text(size, 0);
        for (char& byte : text)
            byte = static_cast<char>(random());
        return text;
    }
    static uint64_t size_of(const std::filesystem::path& folder) {
        uint64_t size = 0;
        for (const auto& entry : std::filesystem::directory_iterator(folder))
            size += entry.is_regular_file() ? entry.file_size() : 0;
        return size;
    }
    // What lies in a folder: "a/ a/b=text c", sorted.
    static std::string tree(const std::filesystem::path& path) {
        std::vector<std::string> lines;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(path)) {
            const std::string name = entry.path().lexically_relative(path);
            lines.push_back(entry.is_symlink() ? name + "->" + std::filesystem::read_symlink(entry).string()
                            : entry.is_directory() ? name + "/"
                                                   : name + "=" + read(entry));
        }
        std::ranges::sort(lines);
        std::string all;
        for (const std::string& line : lines)
            all += (all.empty() ? "" : " ") + line;
        return all;
    }

    std::unique_ptr<test_end_t> viewer, host;

private:
    void end_viewer() {
        viewer->ui.send([this] { heard_ = nullptr; });
        viewer = nullptr;
        known_.clear();
    }
    void on_transfer(const transfer_t& transfer) { // on the windows' thread
        file_choice_t choice{};
        {
            const std::lock_guard guard(mutex_);
            if (!known_.contains(transfer.id))
                newest_ = transfer.id;
            known_[transfer.id] = transfer;
            choice = choice_;
        }
        if (transfer.state == transfer_t::state_t::asking && choice != file_choice_t{})
            viewer->files->answer(transfer.id, transfer.question->id, choice, true);
    }

    const scratch_dir_t folder_;
    config_store_t settings_;
    worker_pool_t pool_;
    file_call_t heard_;
    std::mutex mutex_; // guards what follows
    std::map<uint32_t, transfer_t> known_;
    uint32_t newest_ = UINT32_MAX;
    file_choice_t choice_{};
};

} // namespace app
