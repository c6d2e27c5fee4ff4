#include <fcntl.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>
#include <thread>

#include "base/files/owner_rights.h"
#include "channels/files/file_walk.h"
#include "channels/files/test_files.h"

namespace app {

namespace {

using files_of_a_session = files_test_t;
using state_t = peer::transfer_t::state_t;
namespace fs = std::filesystem;

TEST_F(files_of_a_session, come_whole_with_times_and_modes) {
    for (const bool is_upload : {false, true}) {
        const fs::path from = is_upload ? here() : there(), to = is_upload ? there() : here();
        const std::string name = is_upload ? "up" : "down";
        write(from / name / "empty", "");
        write(from / name / "small", "text");
        write(from / name / "one block", content(61439));
        write(from / name / "large", content(3'000'000));
        write(from / name / "inner/deep/file", "deep");
        fs::create_directories(from / name / "empty folder");
        chmod((from / name / "small").c_str(), 04751);
        chmod((from / name / "inner").c_str(), 0500);
        const auto time = fs::file_time_type::clock::now() - std::chrono::hours(1000);
        fs::last_write_time(from / name / "small", time);
        fs::last_write_time(from / name / "inner", time);

        const auto done = is_upload ? upload({name}) : download({name});
        EXPECT_EQ(done.state, state_t::done);
        EXPECT_EQ(done.kind, is_upload ? peer::transfer_t::kind_t::send : peer::transfer_t::kind_t::receive);
        EXPECT_EQ(done.done_items, 9u);
        EXPECT_EQ(done.done_bytes, done.total_bytes);
        EXPECT_EQ(tree(to / name), tree(from / name));
        struct stat status = {};
        stat((to / name / "small").c_str(), &status);
        EXPECT_EQ(status.st_mode & 07777, 0751u); // never set-user-ID
        stat((to / name / "inner").c_str(), &status);
        EXPECT_EQ(status.st_mode & 07777, 0500u);
        for (const char* const item : {"small", "inner"})
            EXPECT_LT(std::chrono::abs(fs::last_write_time(to / name / item) - time),
                      std::chrono::milliseconds(1));
        chmod((from / name / "inner").c_str(), 0700);
        chmod((to / name / "inner").c_str(), 0700);
    }
}

TEST_F(files_of_a_session, come_into_a_folder_of_a_team_as_its_own) {
    write(there() / "d/a", "text");
    ASSERT_EQ(chmod(here().c_str(), 02775), 0);
    for (const char* const time : {"first", "second"}) { // now into the same folder
        EXPECT_EQ(download({"d"}).state, state_t::done) << time;
        struct stat status = {};
        ASSERT_EQ(stat((here() / "d").c_str(), &status), 0);
        EXPECT_TRUE(status.st_mode & S_ISGID) << time;
    }
}

// A list's last part is empty then.
TEST_F(files_of_a_session, come_by_the_thousand) {
    for (int i = 1; i < 1000; ++i)
        write(there() / "d" / std::to_string(i), "");
    EXPECT_EQ(download({"d"}).done_items, 1000u);
}

TEST_F(files_of_a_session, replace_others_only_when_the_user_wants_it) {
    write(here() / "d/same", "old");
    write(here() / "d/only here", "x");
    write(there() / "d/same", "new");
    write(there() / "d/more", "y");
    EXPECT_EQ(download({"d"}, file_choice_t::skip).state, state_t::done);
    EXPECT_EQ(tree(here()), "d/ d/only here=x d/same=old");
    EXPECT_EQ(download({"d"}, file_choice_t::go_on).state, state_t::done);
    EXPECT_EQ(tree(here()), "d/ d/more=y d/only here=x d/same=new");

    // A folder never gives way to a file, nor a file to a folder.
    write(there() / "f", "file");
    write(here() / "f/inner", "kept");
    EXPECT_EQ(download({"f"}).failed_items, 1u);
    EXPECT_EQ(read(here() / "f/inner"), "kept");
}

TEST_F(files_of_a_session, are_asked_about_by_the_whole_path_that_would_change) {
    for (const fs::path& folder : {here(), there()})
        write(folder / "d/a", folder);
    std::atomic<bool> hears_where = false;
    host->take_instead([&](const ref_ptr<packet_t>& record) {
        const auto notice = packet_cast<peer::file_notice_t>(record);
        hears_where = hears_where || (notice && notice->transfer.target);
        return false;
    });
    for (const bool is_upload : {false, true}) {
        begin_transfer(
            [&](files_t& files) {
                files.copy(is_upload ? static_cast<file_system_t&>(files.here()) : files.there(), {"d"});
            },
            file_choice_t{});
        for (const char* const name : {"d", "d/a"}) {
            ASSERT_TRUE(eventually([&] { return newest().question && newest().question->path == name; }));
            EXPECT_EQ(newest().target->path, ((is_upload ? there() : here()) / name).c_str());
            on_ui([&](files_t& files) {
                files.answer(newest().id, newest().question->id, file_choice_t::go_on, false);
            });
        }
        EXPECT_EQ(wait_for_end().state, state_t::done);
    }
    host->take_instead({});
    EXPECT_FALSE(hears_where) << "a host has no business with that";
}

// While the user is asked about one, others take it away.
TEST_F(files_of_a_session, take_no_answer_that_was_for_another) {
    for (const char* const name : {"a", "b"}) {
        write(here() / name, "old");
        write(there() / name, "new");
    }
    begin_transfer([](files_t& files) { files.copy(files.there(), {"a", "b"}); }, file_choice_t{});
    for (const auto& [name, choice] : {std::pair("a", file_choice_t::go_on), {"b", file_choice_t::skip}}) {
        ASSERT_TRUE(eventually([&] { return newest().question && newest().question->path == name; }));
        if (choice == file_choice_t::go_on)
            fs::remove(here() / name);
        on_ui([&](files_t& files) { files.answer(newest().id, newest().question->id, choice, false); });
    }
    EXPECT_EQ(wait_for_end().state, state_t::done);
    EXPECT_EQ(tree(here()), "a=new b=old");
}

// As from two cameras: while the first copy fills its folder, the second one asks whether to go there, too.
TEST_F(files_of_a_session, come_into_one_folder_from_two_of_its_name) {
    const std::string large = content(5'000'000);
    write(there() / "a/photos/1", large);
    write(there() / "b/photos/2", "text");
    fs::last_write_time(there() / "a/photos", fs::file_time_type::clock::now() - std::chrono::hours(1));
    host->set_limit(1'000'000);
    ASSERT_EQ(open(viewer->files->there(), there() / "a"), io_ok);
    begin_transfer([](files_t& files) { files.copy(files.there(), {"photos"}); });
    ASSERT_TRUE(eventually([&] { return fs::exists(here() / "photos"); }));
    ASSERT_EQ(open(viewer->files->there(), there() / "b"), io_ok);
    begin_transfer([](files_t& files) { files.copy(files.there(), {"photos"}); }, file_choice_t{});
    ASSERT_TRUE(eventually([&] { return newest().question.has_value(); }));
    on_ui([&](files_t& files) {
        files.answer(newest().id, newest().question->id, file_choice_t::go_on, true);
    });
    viewer->strand().send([] {}); // that has got there before any more comes
    host->set_limit(UINT64_MAX);
    EXPECT_EQ(wait_for_end().state, state_t::done);
    EXPECT_EQ(read(here() / "photos/2"), "text");
    EXPECT_TRUE(eventually([&] { return read(here() / "photos/1") == large; }));
}

// Somebody leaves a folder before it has been listed. That question stays open, and both computers number
// theirs alike.
TEST_F(files_of_a_session, go_up_while_a_question_has_no_answer) {
    write(here() / "a", "text");
    std::atomic<bool> has_come = false;
    host->answer_instead([&](const peer::file_request_t&) { has_come = true; });
    file_call_t listing;
    on_ui([&](files_t& files) { listing = files.there().list({}, [](const folder_news_t&) {}); });
    ASSERT_TRUE(eventually([&] { return has_come.load(); }));
    host->answer_instead({});
    for (int i = 0; i < 5; ++i)
        EXPECT_EQ(upload({"a"}).state, state_t::done) << i;
    on_ui([&](files_t&) { listing = nullptr; });
}

TEST_F(files_of_a_session, follow_links_only_to_copy_what_they_lead_to) {
    write(outside() / "elsewhere/file", "text");
    fs::create_directory(there() / "d");
    fs::create_symlink(outside() / "elsewhere", there() / "d/folder");
    fs::create_symlink(outside() / "elsewhere/file", there() / "d/file");
    fs::create_symlink("..", there() / "d/circle");
    fs::create_symlink("/", there() / "d/above");
    const auto done = download({"d"});
    EXPECT_EQ(tree(here()), "d/ d/file=text d/folder/ d/folder/file=text");
    EXPECT_EQ(done.state, state_t::failed);
    EXPECT_EQ(done.failed_items, 2u);

    EXPECT_EQ(remove({"d"}).state, state_t::done);
    EXPECT_EQ(tree(there()), "");
    EXPECT_EQ(read(outside() / "elsewhere/file"), "text");

    // Here, a link lies where a folder should be.
    write(there() / "l/file", "new");
    fs::create_symlink(outside() / "elsewhere", here() / "l");
    EXPECT_EQ(download({"l"}).state, state_t::failed);
    EXPECT_EQ(read(outside() / "elsewhere/file"), "text");
}

TEST_F(files_of_a_session, go_on_after_a_lost_line_where_they_were) {
    const std::string text = content(20'000'000);
    write(there() / "d/large", text);
    const auto time = fs::file_time_type::clock::now() - std::chrono::hours(1000);
    chmod((there() / "d").c_str(), 0500); // nothing can be put into it, once it is finished
    fs::last_write_time(there() / "d", time);
    host->set_limit(5'000'000);
    begin_transfer([](files_t& files) { files.copy(files.there(), {"d"}); });
    ASSERT_TRUE(eventually([&] { return fs::exists(here() / "d") && size_of(here() / "d") > 4'800'000; }));
    cut();
    EXPECT_EQ(wait_for_end().state, state_t::failed);
    EXPECT_FALSE(fs::exists(here() / "d/large"));
    const auto has_time = [&] {
        return std::chrono::abs(fs::last_write_time(here() / "d") - time) < std::chrono::milliseconds(1);
    };
    EXPECT_TRUE(eventually(has_time)) << "by which the next try knows the folder";

    connect();
    host->set_limit(UINT64_MAX);
    ASSERT_EQ(open(viewer->files->there(), there()), io_ok);
    const uint64_t before = host->data_bytes();
    EXPECT_EQ(download({"d"}).state, state_t::done);
    EXPECT_EQ(read(here() / "d/large"), text);
    EXPECT_LT(host->data_bytes() - before, 15'500'000u);
    EXPECT_EQ(std::distance(fs::directory_iterator(here() / "d"), {}), 1);
    struct stat status = {};
    stat((here() / "d").c_str(), &status);
    EXPECT_EQ(status.st_mode & 07777, 0500u);
    EXPECT_TRUE(has_time());
    for (const fs::path& folder : {there(), here()})
        chmod((folder / "d").c_str(), 0700); // or only root could take it away
}

// He answers as if nothing had come yet. Archives give all of their files the same time, so some are others.
TEST_F(files_of_a_session, do_not_travel_again_to_replace_themselves) {
    for (const bool is_upload : {false, true}) {
        const fs::path from = is_upload ? here() : there(), to = is_upload ? there() : here();
        const std::string name = is_upload ? "up" : "down";
        for (const int size : {0, 10, 61439, 500'000, 17'000'000})
            write(from / name / std::to_string(size), content(size));
        for (int i = 0; i < 100; ++i)
            write(from / name / "small" / std::to_string(i), content(5'000, i + 1));
        const auto copy = [&] { return is_upload ? upload({name}) : download({name}); };
        EXPECT_EQ(copy().state, state_t::done);
        const auto time = fs::last_write_time(to / name / "500000");
        std::string changed = content(500'000);
        changed[400'000] ^= 1;
        write(to / name / "500000", changed);
        fs::last_write_time(to / name / "500000", time);
        fs::remove(to / name / "small/7");
        chmod((from / name / "10").c_str(), 0700);

        const test_end_t& sender = is_upload ? *viewer : *host;
        const uint64_t before = sender.data_bytes();
        const auto again = copy();
        EXPECT_EQ(again.state, state_t::done);
        EXPECT_EQ(again.done_bytes, again.total_bytes);
        EXPECT_LT(sender.data_bytes() - before, 505'000 + 17'500'000 / 100);
        EXPECT_TRUE(tree(to / name) == tree(from / name));
        EXPECT_EQ(fs::status(to / name / "10").permissions(), fs::perms::owner_all);
    }
}

TEST_F(files_of_a_session, stay_where_a_copy_that_compares_them_is_canceled) {
    write(there() / "large", content(3'000'000));
    EXPECT_EQ(download({"large"}).state, state_t::done);
    const uint64_t limit = host->data_bytes() + 200; // some digests
    host->set_limit(limit);
    begin_transfer([](files_t& files) { files.copy(files.there(), {"large"}); });
    ASSERT_TRUE(eventually([&] { return host->data_bytes() >= limit; }));
    viewer->strand().send([] {}); // they have come
    on_ui([&](files_t& files) { files.cancel(newest().id); });
    EXPECT_EQ(wait_for_end().state, state_t::cancelled);
    EXPECT_TRUE(eventually([] { return threads_named("files") == 0; }));
    EXPECT_TRUE(read(here() / "large") == read(there() / "large"));
}

// As when somebody calls again at once, from another network.
TEST_F(files_of_a_session, go_on_where_they_were_though_a_lost_session_still_has_them) {
    const std::string text = content(20'000'000);
    write(here() / "d/large", text);
    const auto time = fs::file_time_type::clock::now() - std::chrono::hours(1000);
    chmod((here() / "d").c_str(), 0500);
    fs::last_write_time(here() / "d", time);
    viewer->set_limit(10'000'000);
    begin_transfer([](files_t& files) { files.copy(files.here(), {"d"}); });
    ASSERT_TRUE(eventually([&] { return fs::exists(there() / "d") && size_of(there() / "d") > 9'000'000; }));

    std::unique_ptr<test_end_t> lost = call_again();
    std::atomic<bool> has_come = false;
    host->take_instead([&](const ref_ptr<packet_t>& record) {
        const auto answer = packet_cast<peer::file_request_t>(record);
        has_come = has_come || (answer && answer->op == peer::file_request_t::op_t::block);
        return false;
    });
    begin_transfer([](files_t& files) { files.copy(files.here(), {"d"}); });
    ASSERT_TRUE(eventually([&] { return has_come.load(); }));
    sleep_ms(500); // what it does with a file that isn't free, it has done
    lost = nullptr;
    EXPECT_EQ(wait_for_end().state, state_t::done);
    host->take_instead({});
    EXPECT_TRUE(read(there() / "d/large") == text);
    EXPECT_LT(viewer->data_bytes(), 12'000'000u);
    EXPECT_LT(std::chrono::abs(fs::last_write_time(there() / "d") - time), std::chrono::milliseconds(1));
    EXPECT_EQ(fs::status(there() / "d").permissions(), fs::perms(0500));
    for (const fs::path& folder : {there(), here()})
        chmod((folder / "d").c_str(), 0700); // or only root could take it away
}

TEST_F(files_of_a_session, come_anew_where_what_was_left_is_another) {
    std::string text = content(5'000'000);
    write(there() / "large", text);
    host->set_limit(2'000'000);
    begin_transfer([](files_t& files) { files.copy(files.there(), {"large"}); });
    ASSERT_TRUE(eventually([&] { return size_of(here()) > 1'000'000; }));
    cut();
    wait_for_end();
    text[200'000] ^= 1;
    write(there() / "large", text);
    connect();
    host->set_limit(UINT64_MAX);
    ASSERT_EQ(open(viewer->files->there(), there()), io_ok);
    EXPECT_EQ(download({"large"}).state, state_t::done);
    EXPECT_EQ(read(here() / "large"), text);
}

// As to a log, of which he gets what was there at one moment.
TEST_F(files_of_a_session, come_while_others_append_to_them) {
    const std::string text = content(20'000'000);
    write(there() / "log", text);
    std::atomic<bool> is_over = false;
    std::thread others([&] {
        std::ofstream log(there() / "log", std::ios::binary | std::ios::app);
        while (!is_over) {
            log << "one more line\n" << std::flush;
            sleep_ms(1);
        }
    });
    const auto ended = download({"log"});
    is_over = true;
    others.join();
    EXPECT_EQ(ended.state, state_t::done);
    const std::string come = read(here() / "log");
    EXPECT_GE(come.size(), text.size());
    EXPECT_TRUE(read(there() / "log").starts_with(come));
}

TEST_F(files_of_a_session, come_anew_while_others_write_longer_ones) {
    constexpr uint64_t limit = 2'000'000;
    const std::string text = content(6'000'000, 2);
    write(there() / "file", content(5'000'000));
    host->set_limit(limit);
    begin_transfer([](files_t& files) { files.copy(files.there(), {"file"}); });
    ASSERT_TRUE(eventually([&] { return host->data_bytes() >= limit; }));
    write(there() / "file", text);
    host->set_limit(UINT64_MAX);
    EXPECT_EQ(wait_for_end().state, state_t::done);
    EXPECT_TRUE(read(here() / "file") == text);
}

TEST_F(files_of_a_session, leave_nothing_after_a_cancel) {
    write(there() / "large", content(20'000'000));
    host->set_limit(5'000'000);
    begin_transfer([](files_t& files) { files.copy(files.there(), {"large"}); });
    ASSERT_TRUE(eventually([&] { return size_of(here()) > 1'000'000; }));
    on_ui([&](files_t& files) { files.cancel(newest().id); });
    EXPECT_EQ(wait_for_end().state, state_t::cancelled);
    EXPECT_TRUE(eventually([&] { return tree(here()).empty(); }));
}

// A host of his own making.
TEST_F(files_of_a_session, give_the_host_only_what_he_is_offered) {
    write(here() / "secret", "mine");
    using op_t = peer::file_request_t::op_t;
    peer::file_request_t walk(op_t::walk, 5);
    walk.names = {"secret"};
    host->say(walk);
    for (const op_t op :
         {op_t::list, op_t::open, op_t::remove, op_t::copy, op_t::make_folder, op_t::rename}) {
        peer::file_request_t request(op, 6);
        request.path = "secret";
        request.new_name = "gone";
        request.names = {"secret"};
        host->say(request);
    }
    for (uint32_t file = 0; file < 3; ++file) {
        peer::file_request_t request(op_t::read, 7);
        request.file = file << 22;
        request.length = 100;
        host->say(request);
    }
    write(there() / "a", "a");
    EXPECT_EQ(download({"a"}).state, state_t::done); // after all that
    EXPECT_EQ(viewer->data_bytes(), 3 * 14u) << "only refusals";
    EXPECT_EQ(tree(here()), "a=a secret=mine");
}

TEST_F(files_of_a_session, say_that_they_have_failed_when_the_right_goes) {
    write(there() / "large", content(20'000'000));
    host->set_limit(5'000'000);
    begin_transfer([](files_t& files) { files.copy(files.there(), {"large"}); });
    ASSERT_TRUE(eventually([&] { return size_of(here()) > 100'000; }));
    host->set_active(false);
    viewer->set_active(false);
    const auto ended = wait_for_end();
    EXPECT_EQ(ended.state, state_t::failed);
    EXPECT_NE(ended.error, io_ok);
}

// A host of his own making, who sends what he wants.
TEST_F(files_of_a_session, stay_in_the_chosen_folder_whatever_they_are_called) {
    write(outside() / "victim/file", "safe");
    fs::create_directory(here() / "own");
    fs::create_symlink(outside() / "victim", here() / "link");
    const char* const paths[] = {"../victim/file",
                                 "/tmp/stray",
                                 "..",
                                 ".",
                                 "",
                                 "a/../../victim/file",
                                 "..\\victim\\file",
                                 "own/file",
                                 "link/file",
                                 "new//file",
                                 "new/",
                                 "new/./x",
                                 ".bash_profile"}; // beside what he wants
    using op_t = peer::file_request_t::op_t;
    host->answer_instead([&](const peer::file_request_t& request) {
        if (request.op == op_t::walk) {
            peer::file_request_t found(op_t::walked, request.request);
            uint32_t id = 0;
            for (const bool is_folder : {true, false}) {
                for (const char* const path : paths) {
                    peer::file_info_t info;
                    info.path = path;
                    info.kind = is_folder ? uint32_t{peer::file_info_t::folder} : 0;
                    info.set_id(++id);
                    found.infos.push_back(info);
                }
            }
            host->say(found);
        } else if (request.op == op_t::read) {
            peer::file_request_t block(op_t::block, request.request);
            block.file = request.file;
            block.data = blob_t(bytes_of("evil"));
            block.offset = 4;
            host->say(block);
        }
    });
    const std::string before = tree(outside());
    EXPECT_EQ(download({"a"}).failed_items, 2 * std::size(paths));
    EXPECT_EQ(tree(outside()), before);
    host->answer_instead({});
}

// Who tells names without end doesn't fill the viewer's memory, not even with those that are said to have
// gone.
TEST_F(files_of_a_session, are_listed_up_to_a_million) {
    using op_t = peer::file_request_t::op_t;
    host->answer_instead([&](const peer::file_request_t& request) {
        if (request.op != op_t::list)
            return;
        host->say(peer::file_request_t(op_t::listed, request.request));
        peer::file_notice_t news(peer::file_notice_t::op_t::changed);
        news.removed.resize(1 << 19);
        host->say(news);
        host->say(news);
    });
    std::atomic<uint32_t> result = io_ok;
    file_call_t call;
    on_ui([&](files_t& files) {
        call = files.there().list("", [&](const folder_news_t& news) { result = news.result; });
    });
    EXPECT_TRUE(eventually([&] { return result == io_internal_error; }));
    on_ui([&](files_t&) { call = nullptr; });
    host->answer_instead({});
}

// A window would lay out each one as a whole, for minutes.
TEST_F(files_of_a_session, are_not_shown_with_names_that_no_disk_has) {
    using op_t = peer::file_request_t::op_t;
    const string_t endless(1 << 20, 'x');
    host->answer_instead([&](const peer::file_request_t& request) {
        peer::file_request_t answer(request.op == op_t::list ? op_t::listed : op_t::opened, request.request);
        answer.path = endless;
        answer.infos.resize(2);
        answer.infos[0].path = endless;
        answer.infos[1].path = "a";
        host->say(answer);
    });
    EXPECT_EQ(open(viewer->files->there(), "/x"), io_filename_too_long);
    std::atomic<size_t> shown = 0;
    file_call_t call;
    on_ui([&](files_t& files) {
        call = files.there().list("", [&](const folder_news_t& news) { shown += news.added.size(); });
    });
    EXPECT_TRUE(eventually([&] { return shown != 0; }));
    EXPECT_EQ(shown, 1u);
    on_ui([&](files_t&) { call = nullptr; });
    host->answer_instead({});
}

// Nor does a file that never ends fill the disk.
TEST_F(files_of_a_session, grow_only_so_far_while_they_come) {
    using op_t = peer::file_request_t::op_t;
    host->answer_instead([&](const peer::file_request_t& request) {
        peer::file_request_t answer(request.op == op_t::walk ? op_t::walked : op_t::block, request.request);
        answer.file = request.file;
        for (const uint32_t id : {1, 2}) {
            peer::file_info_t& info = answer.infos.emplace_back();
            info.path = id == 1 ? "log" : "endless";
            info.set_id(id);
        }
        static uint64_t position = 0;
        answer.data = blob_alloc(request.file == 1 ? 10 : request.length);
        std::memset(answer.data.writable(), 'x', answer.data.size());
        answer.offset = request.file == 1 ? 10 : position += request.length;
        if (request.op == op_t::walk || request.op == op_t::read)
            host->say(answer);
    });
    const auto ended = download({"log", "endless"});
    EXPECT_EQ(ended.done_items, 1u);
    EXPECT_EQ(ended.failed_items, 1u);
    EXPECT_EQ(tree(here()), "log=xxxxxxxxxx");
    host->answer_instead({});
}

// As when a hostile viewer has thirty copies made of more names than a folder has.
TEST_F(files_of_a_session, are_refused_while_names_take_too_much_memory) {
    write(there() / "down", "text");
    write(here() / "up", "text");
    auto others = std::make_unique<name_memory_t>();
    for (uint64_t size = 1 << 30; size > 0; size /= 2) {
        while (others->take(size)) {
        }
    }
    for (const bool is_over : {false, true}) {
        const auto wanted = is_over ? io_ok : io_file_busy;
        EXPECT_EQ(upload({"up"}).error, wanted);
        EXPECT_EQ(download({"down"}).error, wanted);
        EXPECT_EQ(remove({"down"}).error, wanted);
        others.reset();
    }
}

// A viewer of his own making. What he may reach is his right; how much he may cost isn't.
TEST_F(files_of_a_session, cost_a_host_little) {
    using op_t = peer::file_request_t::op_t;
    write(there() / "file", "text");
    write(outside() / "victim/file", "safe");
    std::mutex mutex;
    std::map<uint32_t, uint32_t> results;
    uint32_t file = 0;
    viewer->answer_instead([&](const peer::file_request_t& answer) {
        const std::lock_guard guard(mutex);
        results[answer.request] = answer.result;
        if (answer.op == op_t::walked && !answer.infos.empty())
            file = answer.infos[0].id;
    });
    const auto ask = [&](peer::file_request_t&& request) {
        viewer->say(request);
        uint32_t result = 0;
        EXPECT_TRUE(eventually([&] {
            const std::lock_guard guard(mutex);
            const auto known = results.find(request.request);
            result = known == results.end() ? 0 : known->second;
            return known != results.end();
        })) << request.request;
        return result;
    };
    peer::file_request_t walk(op_t::walk, 1);
    walk.names = {"file"};
    ask(std::move(walk));
    ASSERT_TRUE(eventually([&] {
        const std::lock_guard guard(mutex);
        return file != 0;
    }));
    uint32_t number = 1;
    for (const auto& [length, result] :
         {std::pair(4u, io_ok), {UINT32_MAX, io_invalid_parameter}, {0u, io_invalid_parameter}}) {
        peer::file_request_t read(op_t::read, ++number);
        read.file = file;
        read.length = length;
        EXPECT_EQ(ask(std::move(read)), result);
    }
    peer::file_request_t open(op_t::open, ++number);
    open.path = string_t(5000, 'x');
    EXPECT_EQ(ask(std::move(open)), io_filename_too_long);
    for (const char* const name : {"../stray", "..", "", "a/b"}) {
        peer::file_request_t make(op_t::make_folder, ++number), rename(op_t::rename, ++number);
        make.path = rename.new_name = name;
        rename.path = "file";
        EXPECT_EQ(ask(std::move(make)), io_invalid_parameter);
        EXPECT_EQ(ask(std::move(rename)), io_invalid_parameter);
    }
    for (uint32_t i = 0; i < 2000; ++i) { // all at once, and none is waited for
        peer::file_request_t all(i % 2 ? op_t::walk : op_t::remove, 1000 + i);
        all.names = {i % 2 ? "file" : "../victim", "..", "missing"};
        viewer->say(all);
    }
    peer::file_request_t where(op_t::where, 999);
    EXPECT_EQ(ask(std::move(where)), io_ok);
    EXPECT_EQ(tree(there()), "file=text");
    EXPECT_EQ(tree(outside() / "victim"), "file=safe");
    viewer->answer_instead({});
}

TEST_F(files_of_a_session, fail_alone_where_one_cannot_be_read) {
    using op_t = peer::file_request_t::op_t;
    host->answer_instead([&](const peer::file_request_t& request) {
        peer::file_request_t answer(request.op == op_t::walk ? op_t::walked : op_t::block, request.request);
        answer.file = request.file;
        for (const char* const name : {"a", "b", "c"}) {
            peer::file_info_t& info = answer.infos.emplace_back();
            info.path = name;
            info.set_id(static_cast<uint32_t>(answer.infos.size()));
        }
        answer.result = request.file == 2 ? io_access_denied : io_ok;
        answer.data = blob_t(bytes_of(request.file == 2 ? "" : "text"));
        answer.offset = answer.data.size();
        if (request.op == op_t::walk || request.op == op_t::read)
            host->say(answer);
    });
    const auto ended = download({"a", "b", "c"});
    EXPECT_EQ(ended.failed_items, 1u);
    EXPECT_EQ(ended.done_items, 2u);
    EXPECT_EQ(tree(here()), "a=text c=text");
    host->answer_instead({});
}

// As on a broken disk, a folder tells their names, and nothing more.
TEST_F(files_of_a_session, are_not_left_out_where_nothing_is_known_of_them) {
    constexpr uint32_t nobody = 65534;
    write(there() / "d/a", "text");
    write(there() / "d/b", "text");
    const std::string path = there() / "d";
    fd_handle_t base;
    ASSERT_EQ(open_folder({.path = there().string()}, base), io_ok);
    ASSERT_TRUE(geteuid() != 0 || chown(path.c_str(), nobody, nobody) == 0);
    const owner_rights_t rights(path); // root's would reach the files
    std::vector<peer::file_info_t> found;
    EXPECT_TRUE(walk_files(base, {"d"}, links_t::follow, [&](const peer::file_info_t& info, int) {
        found.push_back(info);
        return found.size() != 2 || fchmodat(base.fd(), "d", 0400, 0) == 0;
    }));
    EXPECT_EQ(fchmodat(base.fd(), "d", 0700, 0), 0);
    ASSERT_EQ(found.size(), 3u);
    EXPECT_TRUE(found[1].is_file());
    EXPECT_TRUE(found[2].kind & peer::file_info_t::link);
    EXPECT_NE(found[1].path, found[2].path);
}

// Other programs tell a size for these, too, which is none of the copy's.
TEST_F(files_of_a_session, count_no_bytes_of_folders_that_are_skipped) {
    fs::create_directory(here() / "d");
    host->answer_instead([&](const peer::file_request_t& request) {
        peer::file_request_t answer(peer::file_request_t::op_t::walked, request.request);
        for (const char* const path : {"d", "d/a"}) {
            peer::file_info_t& info = answer.infos.emplace_back();
            info.path = path;
            info.present = info.has_size;
            info.size = 4096;
            info.set_id(static_cast<uint32_t>(answer.infos.size()));
        }
        answer.infos[0].kind = peer::file_info_t::folder;
        if (request.op == peer::file_request_t::op_t::walk)
            host->say(answer);
    });
    const auto ended = download({"d"}, file_choice_t::skip);
    EXPECT_EQ(ended.done_items, 2u);
    EXPECT_EQ(ended.done_bytes, 4096u);
    EXPECT_EQ(ended.total_bytes, 4096u);
    host->answer_instead({});
}

// Many sticks take no file of 4 GB.
TEST_F(files_of_a_session, fail_alone_where_one_is_too_large) {
    write(there() / "large", content(3'000'000));
    write(there() / "small", "text");
    rlimit before = {};
    ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &before), 0);
    const rlimit low = {.rlim_cur = 1'000'000, .rlim_max = before.rlim_max};
    const auto old = std::signal(SIGXFSZ, SIG_IGN);
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &low), 0);
    const auto ended = download({"large", "small"});
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, old);
    EXPECT_EQ(ended.failed_items, 1u);
    EXPECT_EQ(tree(here()), "small=text");
}

// As from who has no place for names with colons: he reads the beginnings of many files, and no end.
TEST_F(files_of_a_session, can_be_read_though_many_others_are_left_half_read) {
    using op_t = peer::file_request_t::op_t;
    constexpr uint32_t count = 100;
    for (uint32_t i = 0; i < count; ++i)
        write(there() / "d" / std::to_string(i), "text");
    std::atomic<uint32_t> given = 0, refused = 0;
    viewer->answer_instead([&](const peer::file_request_t& answer) {
        for (const peer::file_info_t& info : answer.infos) {
            peer::file_request_t request(op_t::read, 2);
            request.file = info.id;
            request.length = 1;
            if (info.is_file())
                viewer->say(request);
        }
        if (answer.op == op_t::block)
            ++(answer.result == io_ok ? given : refused);
    });
    peer::file_request_t walk(op_t::walk, 1);
    walk.names = {"d"};
    viewer->say(walk);
    EXPECT_TRUE(eventually([&] { return given + refused == count; }));
    EXPECT_EQ(refused, 0u);
    viewer->answer_instead({});
}

// Other programs never say that they have read enough.
TEST_F(files_of_a_session, can_be_read_on_while_many_others_are_looked_up) {
    using op_t = peer::file_request_t::op_t;
    write(there() / "long", "text");
    write(there() / "other", "text");
    std::atomic<uint32_t> file = 0, given = 0, refused = 0;
    viewer->answer_instead([&](const peer::file_request_t& answer) {
        if (answer.op == op_t::block)
            ++(answer.result == io_ok ? given : refused);
        else if (file == 0 && !answer.infos.empty())
            file = answer.infos[0].id;
    });
    const auto look_up = [&](const char* name) {
        peer::file_request_t walk(op_t::walk, 1);
        walk.names = {name};
        viewer->say(walk);
    };
    look_up("long");
    ASSERT_TRUE(eventually([&] { return file != 0; }));
    constexpr uint32_t count = 100;
    for (uint32_t i = 0; i < count; ++i) {
        look_up("other");
        peer::file_request_t read(op_t::read, 2);
        read.file = file;
        read.length = 1;
        viewer->say(read);
    }
    EXPECT_TRUE(eventually([&] { return given + refused == count; }));
    EXPECT_EQ(refused, 0u);
    viewer->answer_instead({});
}

// While a film takes all day, he looks at the properties of a thousand others and fetches some: the numbers
// that files have on the way begin anew.
TEST_F(files_of_a_session, are_themselves_however_many_others_come_beside_them) {
    constexpr int ranges = 1023; // of these numbers
    const std::string film = content(3'000'000);
    write(there() / "film", film);
    for (int i = 0; i < 10; ++i)
        write(there() / std::to_string(i), content(100'000, i + 2));
    host->set_limit(1'000'000);
    begin_transfer([](files_t& files) { files.copy(files.there(), {"film"}); });
    ASSERT_TRUE(eventually([&] { return host->data_bytes() >= 1'000'000; }));
    std::atomic<int> measured = 0;
    std::vector<file_call_t> calls;
    for (int i = 0; i < ranges - 5; ++i) {
        on_ui([&](files_t& files) {
            calls.push_back(files.there().measure({"film"}, [&](const files_sum_t& sum) {
                measured += sum.result == io_ok && sum.bytes == film.size();
            }));
        });
        ASSERT_TRUE(eventually([&] { return measured == i + 1; }));
    }
    on_ui([&](files_t&) { calls.clear(); });
    for (int i = 0; i < 10; ++i)
        on_ui([&](files_t& files) { files.copy(files.there(), {string_format("%d", i)}); });
    host->set_limit(UINT64_MAX);
    for (int i = 0; i < 10; ++i) {
        const std::string name = std::to_string(i);
        ASSERT_TRUE(eventually([&] { return fs::exists(here() / name); })) << name;
        EXPECT_TRUE(read(here() / name) == content(100'000, i + 2)) << name;
    }
    EXPECT_TRUE(eventually([&] { return fs::exists(here() / "film"); }));
    EXPECT_TRUE(read(here() / "film") == film);
}

// On the way it would become "a/b", which is another one.
TEST_F(files_of_a_session, come_without_one_that_has_a_backslash) {
    write(here() / "a\\b", "one");
    write(here() / "c", "two");
    const auto done = upload({"a\\b", "c"});
    EXPECT_EQ(done.failed_items, 1u);
    EXPECT_EQ(tree(there()), "c=two");
}

TEST_F(files_of_a_session, are_asked_about_one_by_one_before_they_are_deleted) {
    write(there() / "d/a", "1");
    write(there() / "d/b", "2");
    write(there() / "other", "3");
    begin_transfer([](files_t& files) { files.remove(files.there(), {"d"}); }, file_choice_t{});
    std::string asked;
    for (const auto choice : {file_choice_t::go_on, file_choice_t::skip, file_choice_t::go_on}) {
        ASSERT_TRUE(eventually([&] {
            const auto question = newest().question;
            return question && !asked.ends_with(std::string(question->path.view()) + " ");
        }));
        asked += std::string(newest().question->path.view()) + " ";
        on_ui([&](files_t& files) { files.answer(newest().id, newest().question->id, choice, false); });
    }
    const auto ended = wait_for_end();
    EXPECT_TRUE(asked == "d/a d/b d " || asked == "d/b d/a d ") << asked;
    EXPECT_EQ(ended.state, state_t::failed) << "the folder isn't empty";
    EXPECT_EQ(ended.failed_items, 1u);
    EXPECT_EQ(std::distance(fs::directory_iterator(there() / "d"), {}), 1);
    EXPECT_EQ(remove({"d"}).state, state_t::done);
    EXPECT_EQ(tree(there()), "other=3");
}

// Between the choice and the deletion, others use the same names.
TEST_F(files_of_a_session, are_deleted_only_where_they_are_still_the_same) {
    write(there() / "d/inner/file", "old");
    write(there() / "d/moved", "kept");
    write(outside() / "victim/file", "safe");
    begin_transfer([](files_t& files) { files.remove(files.there(), {"d"}); }, file_choice_t{});
    ASSERT_TRUE(eventually([&] { return newest().question.has_value(); }));
    fs::rename(there() / "d/inner", there() / "elsewhere");
    fs::create_symlink(outside() / "victim", there() / "d/inner");
    fs::remove(there() / "d/moved");
    write(there() / "d/moved", "new");
    on_ui([&](files_t& files) {
        files.answer(newest().id, newest().question->id, file_choice_t::go_on, true);
    });
    EXPECT_EQ(wait_for_end().state, state_t::failed);
    EXPECT_EQ(read(outside() / "victim/file"), "safe");
    EXPECT_EQ(read(there() / "elsewhere/file"), "old");
    EXPECT_EQ(read(there() / "d/moved"), "new");
}

TEST_F(files_of_a_session, are_listed_and_followed_on_both_computers) {
    for (const bool is_here : {true, false}) {
        const fs::path folder = is_here ? here() : there();
        write(folder / "a.txt", "1");
        write(folder / "b.log", "12");
        fs::create_directory(folder / "d");
        std::mutex mutex;
        std::map<std::string, uint64_t> shown;
        bool is_whole = false;
        io_result_t end = io_ok;
        file_call_t call;
        on_ui([&](files_t& files) {
            file_system_t& system = is_here ? static_cast<file_system_t&>(files.here()) : files.there();
            call = system.list("*.TXT;*.md", [&](const folder_news_t& news) {
                const std::lock_guard guard(mutex);
                for (const auto& info : news.removed)
                    shown.erase(std::string(info.path.view()));
                for (const auto* const infos : {&news.added, &news.changed}) {
                    for (const auto& info : *infos)
                        shown[std::string(info.path.view())] = info.size;
                }
                is_whole |= news.result == io_ok;
                end = news.result == io_async_operation ? end : news.result;
            });
        });
        const auto shows = [&](const std::map<std::string, uint64_t>& wanted) {
            return eventually([&] {
                const std::lock_guard guard(mutex);
                return is_whole && shown == wanted;
            });
        };
        EXPECT_TRUE(shows({{"a.txt", 1}, {"d", 0}}));
        write(folder / "a.txt", "123");
        write(folder / "c.txt", "1");
        write(folder / "c.log", "1");
        fs::remove(folder / "d");
        EXPECT_TRUE(shows({{"a.txt", 3}, {"c.txt", 1}}));
        fs::rename(folder / "a.txt", folder / "z.txt");
        EXPECT_TRUE(shows({{"z.txt", 3}, {"c.txt", 1}}));
        fs::remove_all(folder);
        EXPECT_TRUE(shows({}));
        EXPECT_TRUE(eventually([&] {
            const std::lock_guard guard(mutex);
            return end == io_no_such_directory;
        }));
        on_ui([&](files_t&) { call = nullptr; });
    }
}

// His window shows the folder of before, and has still to open it there again. The new host begins at home,
// so these names are such that nobody has there.
TEST_F(files_of_a_session, go_nowhere_while_a_new_host_is_in_another_folder) {
    write(here() / "sent by a test", "text");
    write(there() / "wanted by a test", "text");
    cut();
    connect();
    EXPECT_EQ(upload({"sent by a test"}).error, io_file_busy);
    EXPECT_EQ(download({"wanted by a test"}).error, io_file_busy);
    EXPECT_EQ(remove({"wanted by a test"}).error, io_file_busy);
    ASSERT_EQ(open(viewer->files->there(), there()), io_ok);
    EXPECT_EQ(upload({"sent by a test"}).state, state_t::done);
    EXPECT_EQ(tree(there()), "sent by a test=text wanted by a test=text");
}

TEST_F(files_of_a_session, are_those_of_this_folder_after_others_were_refused) {
    write(here() / "a/page", "old");
    write(here() / "b/page", "new");
    fs::create_directory(there() / "gone");
    ASSERT_EQ(open(viewer->files->here(), here() / "a"), io_ok);
    ASSERT_EQ(open(viewer->files->there(), there() / "gone"), io_ok);
    fs::remove(there() / "gone");
    EXPECT_EQ(upload({"page"}).error, io_no_such_directory);
    ASSERT_EQ(open(viewer->files->here(), here() / "b"), io_ok);
    ASSERT_EQ(open(viewer->files->there(), there()), io_ok);
    EXPECT_EQ(upload({"page"}).state, state_t::done);
    EXPECT_EQ(read(there() / "page"), "new");
}

// A host of another program, whose disk was full before he asked for the first ones.
TEST_F(files_of_a_session, are_those_of_this_folder_whatever_the_host_counts) {
    using op_t = peer::file_request_t::op_t;
    write(here() / "a/page", "old");
    write(here() / "b/page", "newer");
    uint32_t copies = 0;
    std::atomic<uint64_t> size = 0;
    host->answer_instead([&](const peer::file_request_t& request) {
        if (request.op == op_t::copy && ++copies == 2) {
            peer::file_request_t walk(op_t::walk, 1);
            walk.names = request.names;
            host->say(walk);
        } else if (request.op == op_t::walked && !request.infos.empty()) {
            size = request.infos[0].size;
        }
    });
    for (const char* const folder : {"a", "b"}) {
        ASSERT_EQ(open(viewer->files->here(), here() / folder), io_ok);
        on_ui([](files_t& files) { files.copy(files.here(), {"page"}); });
    }
    EXPECT_TRUE(eventually([&] { return size != 0; }));
    EXPECT_EQ(size, 5u);
    host->answer_instead({});
}

// Where it has drives, the folder above them has no path.
TEST_F(files_of_a_session, are_looked_for_on_each_drive_of_another_system) {
    host->answer_instead([&](const peer::file_request_t& request) {
        host->say(peer::file_request_t(peer::file_request_t::op_t::opened, request.request));
    });
    std::atomic<bool> is_above_drives = false;
    file_call_t call;
    on_ui([&](files_t& files) {
        call = files.there().open_place(file_place_t::parent, [&](io_result_t result, const string_t& path) {
            is_above_drives = result == io_ok && path.is_empty();
        });
    });
    EXPECT_TRUE(eventually([&] { return is_above_drives.load(); }));
    on_ui([&](files_t&) { call = nullptr; });
    host->answer_instead({});
}

TEST_F(files_of_a_session, are_followed_after_a_wrong_path) {
    std::atomic<bool> is_listed = false, is_added = false, is_lost = false;
    file_call_t call;
    on_ui([&](files_t& files) {
        call = files.there().list("", [&](const folder_news_t& news) {
            is_added = is_added || !news.added.empty();
            is_listed = is_listed || news.result == io_ok;
            is_lost = is_lost || news.result == io_unknown_error;
        });
    });
    EXPECT_TRUE(eventually([&] { return is_listed.load(); }));
    EXPECT_EQ(open(viewer->files->there(), "missing"), io_no_such_directory);
    write(there() / "new", "text");
    EXPECT_TRUE(eventually([&] { return is_added.load(); }));
    cut();
    EXPECT_TRUE(eventually([&] { return is_lost.load(); })) << "or no window would open the folder again";
    on_ui([&](files_t&) { call = nullptr; });
}

// As a script builds something in one, and renames it at once.
TEST_F(files_of_a_session, are_gone_with_their_folder_right_after_another_change) {
    fs::create_directory(here() / "d");
    ASSERT_EQ(open(viewer->files->here(), here() / "d"), io_ok);
    std::atomic<bool> is_listed = false, is_added = false, is_gone = false;
    file_call_t call;
    on_ui([&](files_t& files) {
        call = files.here().list("", [&](const folder_news_t& news) {
            is_listed = is_listed || news.result == io_ok;
            is_added = is_added || !news.added.empty();
            is_gone = is_gone || news.result == io_no_such_directory;
        });
    });
    EXPECT_TRUE(eventually([&] { return is_listed.load(); }));
    fs::create_directory(here() / "d/new");
    EXPECT_TRUE(eventually([&] { return is_added.load(); }));
    fs::rename(here() / "d", here() / "built");
    EXPECT_TRUE(eventually([&] { return is_gone.load(); }));
    on_ui([&](files_t&) { call = nullptr; });
}

TEST_F(files_of_a_session, are_found_under_what_is_typed) {
    fs::create_directories(here() / "a*");
    fs::create_directories(here() / "abc");
    fs::create_directories(here() / "$HOME");
    fs::create_directories(here() / "sp ace");
    write(here() / "file", "");
    fs::create_directories(there() / "$HOME");
    const struct {
        std::string typed;
        const char* opened; // below the first folder; null: it fails
    } cases[] = {{"a*", "/a*"},
                 {"$HOME", "/$HOME"},
                 {"  \"" + here().string() + "/sp ace/\" ", "/sp ace"},
                 {here().string() + "/ab?", "/abc"},
                 {"${STRAY:=" + here().string() + "/abc}", nullptr},
                 {here().string() + "/*/../ab?", nullptr}, // so "/*/*/*/*" doesn't search the whole disk
                 {"file", nullptr},
                 {"missing", nullptr}};
    for (const auto& [typed, opened] : cases) {
        SCOPED_TRACE(typed);
        ASSERT_EQ(open(viewer->files->here(), here()), io_ok);
        EXPECT_EQ(open(viewer->files->here(), typed), opened ? io_ok : io_no_such_directory);
        on_ui([&](files_t& files) {
            EXPECT_EQ(files.here().folder().path.c_str(), here().string() + (opened ? opened : ""));
        });
    }
    EXPECT_EQ(std::getenv("STRAY"), nullptr);
    EXPECT_EQ(open(viewer->files->there(), "$HOME"), io_ok);
    EXPECT_EQ(open(viewer->files->there(), "missing"), io_no_such_directory);
}

} // namespace

} // namespace app
