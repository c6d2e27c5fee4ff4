/*
 * Lets a viewer and a host exchange copied files within one process and checks what arrives on the
 * disk. Each end has a clipboard that is only memory; a test copies into it, waits until the other
 * end shows the offer, takes it and polls the transfer until it is over. Both ends share the pool,
 * the settings and a scratch folder, where own holds what is copied and downloads what arrives.
 * Some tests answer for one end by hand, record by record. Results come from other threads, so
 * checks poll, and a fixed wait stands only where nothing may happen.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <filesystem>

#include "base/files/directories.h"
#include "base/files/test_support.h"
#include "base/system/clocks.h"
#include "base/threads/test_support.h"
#include "channels/clipboard.h"
#include "config/resources.h"
#include "feature/test_end.h"

namespace app {
namespace {

using peer::copied_file_request_t;
using peer::copied_file_t;
using peer::copied_files_t;
namespace fs = std::filesystem;

// A desktop's clipboard without a window system. The feature writes to it with put(), which tells
// nobody, while copy() plays a user and calls the listener. Whatever came last is in held.
class test_clipboard_t final : public local_clipboard_t {
public:
    void add(listener_t& listener) override { listener_ = &listener; }
    void remove(listener_t& /*listener*/) override { listener_ = nullptr; }
    void put(const copied_t& copied) override {
        held = copied;
        ++changes_;
    }
    // A late call leaves newer content alone, as it empties only what still has this id.
    void clear(const copied_t::id_t& id) override {
        if (held.id == id)
            held = {};
    }
    uint32_t changes() const override { return changes_; }

    bool copy(const copied_t& copied) { // false while nobody listens
        if (!listener_)
            return false;
        // Set before the calls, so a listener that looks at the clipboard during them finds the
        // new content and count.
        held = copied;
        ++changes_;
        listener_->on_change();
        listener_->on_copied(copied);
        return true;
    }

    copied_t held;

private:
    // Not owned, and only one: a second add() replaces the first.
    listener_t* listener_ = nullptr;
    uint32_t changes_ = 0;
};

// One end of the session. Its flags are atomic, because the test's thread sets or reads them while
// the pool's threads work.
class clipboard_end_t final : public feature_end_t<clipboard_t> {
public:
    clipboard_end_t(worker_pool_t& pool, config_store_t& settings, session_side_t side,
                    test_clipboard_t& desktop)
        : feature_end_t(pool, settings, side, desktop) {}

    // Only the right to files can be withheld. The others stay allowed, so text has to pass even
    // when files may not.
    peer::feature_state_t permission_state(permission_id_t permission) const override {
        peer::feature_state_t state;
        state.set_allowed(permission != permission_id_t::clipboard_files || has_files);
        state.set_enabled(true);
        return state;
    }
    // Setting has_files calls nothing by itself. A test that leaves this call out plays an end
    // that hasn't heard of the change.
    void update_rights() {
        strand().send([this] { static_cast<session_feature_t&>(*feature).on_rights_changed(); });
    }
    void note_activity() override { is_busy = true; }
    void show_notice(const session_notice_t& /*notice*/) override { has_notice = true; }

    std::atomic<bool> has_files = true;
    std::atomic<bool> is_busy = false;
    std::atomic<bool> has_notice = false;
};

struct clipboard_files : testing::Test {
    static void SetUpTestSuite() {
        log_set_file_path("/dev/null");
        setenv("XDG_DATA_DIRS", "/nowhere", 1); // no program opens the folders
        setenv("XDG_DATA_HOME", "/nowhere", 1);
    }

    clipboard_files() {
        fs::create_directories(path("own"));
        directories_t directories;
        directories.download = path("downloads").c_str();
        dirs_setup(directories);
        fs::create_directories(path("downloads"));
        settings.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
        settings.add_text_layer(layer_id_t::user, "");
        pool.start();
        // The ends come when folders, settings and pool are ready, and each knows the other before
        // either becomes active.
        viewer.emplace(pool, settings, session_side_t::viewer, here);
        host.emplace(pool, settings, session_side_t::host, there);
        viewer->set_other(&*host);
        host->set_other(&*viewer);
        host->set_active(true);
        viewer->set_active(true);
    }
    ~clipboard_files() override {
        // Each end was given the other's address, so both let go before the first is destroyed.
        viewer->set_other(nullptr);
        host->set_other(nullptr);
        viewer.reset();
        host.reset();
        // Checked after each test: no disk thread may outlive the ends.
        EXPECT_TRUE(eventually([] { return threads_named("files") == 0; }));
        dirs_setup({});
    }

    std::string path(const std::string& name) const { return folder.path().c_str() + ("/" + name); }
    void write(const std::string& name, const std::string& text) const {
        fs::create_directories(fs::path(path(name)).parent_path());
        write_file(path(name).c_str(), text);
    }
    // Bytes that look random but depend on the size alone, so a failure can be repeated and a lost
    // or swapped block shows in a comparison. The seed wraps round at 32 bits, and its top eight
    // bits make the next byte.
    static std::string content(size_t size) {
        std::string text(size, 0);
        uint32_t seed = static_cast<uint32_t>(size);
        for (char& byte : text)
            byte = static_cast<char>((seed = seed * 1664525 + 1013904223) >> 24);
        return text;
    }

    using end_t = clipboard_end_t;
    // Tries again until the end listens, since desktop.copy() refuses before that. The viewer
    // copies into here, the host into there.
    void copy(end_t& end, const copied_t& copied) {
        test_clipboard_t& desktop = &end == &*viewer ? here : there;
        EXPECT_TRUE(eventually([&] {
            bool is_copied = false;
            end.ui.send([&] { is_copied = desktop.copy(copied); });
            return is_copied;
        }));
    }
    // Each name becomes a file URI that ends with CR LF. Nothing is escaped, so a file with a
    // percent sign in its name is copied within its folder and not by itself.
    void copy_files(end_t& end, const std::vector<std::string>& names) {
        std::string uris;
        for (const std::string& name : names)
            uris += "file://" + path(name) + "\r\n";
        copy(end, copied_t(copied_t::files, blob_t(bytes_of(uris))));
    }
    // The feature is asked on the thread of the windows, where its state belongs. send() has to be
    // through before found is read.
    static offered_files_t state(end_t& end) {
        offered_files_t found;
        end.ui.send([&] { found = end.feature->files(); });
        return found;
    }
    static void expect(end_t& end, offered_files_t::kind_t kind) {
        EXPECT_TRUE(eventually([&] { return state(end).kind == kind; })) << state(end).kind;
    }
    // Waits for the offer first, so a test that gets none fails here and not somewhere in the
    // transfer.
    static void take(end_t& end) {
        expect(end, offered_files_t::offered);
        end.ui.send([&] { end.feature->take_files(); });
    }
    // While there is no transfer it gives an empty one, so callers can poll from the beginning.
    static peer::transfer_t last(end_t& end) {
        peer::transfer_t found;
        end.ui.send([&] {
            if (!end.feature->file_transfers().empty())
                found = end.feature->file_transfers().back();
        });
        return found;
    }
    // The time limit of eventually() counts for each step and not for the whole. If done_bytes
    // goes from 0 to 256005, the loop starts another round with 256005. It ends when a round
    // brings no more bytes: either the transfer is over, or it stood still and the check has
    // failed. No real count is UINT64_MAX, so the first round always runs.
    static peer::transfer_t wait(end_t& end) {
        for (uint64_t done = UINT64_MAX; done != last(end).done_bytes;) { // however long it takes
            done = last(end).done_bytes;
            EXPECT_TRUE(eventually([&] { return last(end).is_over() || last(end).done_bytes != done; }));
        }
        return last(end);
    }
    // What lies in a folder: "a/ a/b=text", sorted.
    static std::string tree(const fs::path& folder) {
        std::vector<std::string> lines;
        // With an error code the iterator doesn't throw but jumps to its end, so a folder that
        // isn't there gives an empty text.
        std::error_code gone; // amid the reading
        for (auto entry = fs::recursive_directory_iterator(folder, gone); entry != fs::end(entry);
             entry.increment(gone))
            lines.push_back(entry->path().lexically_relative(folder).string() +
                            (entry->is_directory() ? "/" : "=" + read_file(entry->path().string())));
        // A file system gives its entries in no certain order, and the tests compare the whole
        // text.
        std::ranges::sort(lines);
        std::string all;
        for (const std::string& line : lines)
            all += (all.empty() ? "" : " ") + line;
        return all;
    }

    // Declared first and so destroyed last, after the pool and the ends that work in it.
    const scratch_dir_t folder;
    config_store_t settings;
    worker_pool_t pool{2};
    test_clipboard_t here, there;
    // Optional, so that the constructor can build them late and the destructor can end them while
    // the other members still live.
    std::optional<clipboard_end_t> viewer, host;
};

// Text that is no number counts as 0, and then the loops that count down from it don't run.
int number_of(const char* variable, int usual) {
    const char* const chosen = std::getenv(variable);
    return chosen ? std::atoi(chosen) : usual;
}

// FILES=10000 MEGABYTES=3000 in the environment makes more of it.
TEST_F(clipboard_files, arrive_byte_for_byte_on_each_side) {
    // Spreads the files over a hundred folders: number 250 goes to many/50/250. Each holds its own
    // number, so files that were mixed up differ.
    for (int i = number_of("FILES", 100); i > 0; --i)
        write("own/tree/many/" + std::to_string(i % 100) + "/" + std::to_string(i), std::to_string(i));
    const std::string megabyte = content(1'000'000);
    // The number before each megabyte makes them differ, so swapped parts are found. Three of them
    // make 3000003 bytes, which is no multiple of a block.
    std::ofstream large(path("own/large"), std::ios::binary);
    for (int i = number_of("MEGABYTES", 3); i > 0; --i)
        large << i << megabyte;
    // Closed here, as the last bytes may still be in the stream's buffer, and the list would have
    // the wrong size.
    large.close();
    // An empty file still needs one block, with nothing in it, to be over.
    write("own/tree/empty", "");
    write("own/tree/sub/100% of #1 ü", "text");
    // As long as the giver's longest block: one full block has to end the file, with no empty one
    // behind it.
    write("own/tree/exact", content(256'005));
    write("own/tree/sub/run", "#!/bin/sh\n");
    chmod(path("own/tree/sub/run").c_str(), 0700);
    write("own/two/sub", "of another folder");
    fs::create_directories(path("own/tree/nothing"));
    // A link to a file arrives as a file. diff follows the link on this side, so both have the
    // same bytes.
    fs::create_symlink("exact", path("own/tree/link"));
    // Each end gives once and takes once.
    for (end_t* const end : {&*viewer, &*host}) {
        end_t& other = end == &*viewer ? *host : *viewer;
        // Two things are called sub here, a file and a folder. The file comes first and keeps its
        // name, and the folder becomes "sub (2)".
        copy_files(*end, {"own/tree", "own/large", "own/two/sub", "own/tree/sub"});
        take(other);
        const peer::transfer_t transfer = wait(other);
        EXPECT_EQ(transfer.state, peer::transfer_t::state_t::done);
        const std::string arrived = transfer.destination.c_str();
        EXPECT_EQ(arrived.find(':'), arrived.npos) << "other systems' disks don't take it: " << arrived;
        for (const char* const name : {"tree", "large"})
            EXPECT_EQ(
                std::system(("diff -r " + path("own/") + name + " '" + arrived + "/" + name + "'").c_str()),
                0);
        EXPECT_EQ(read_file((arrived + "/sub").c_str()), "of another folder");
        EXPECT_TRUE(tree(arrived + "/sub (2)") == tree(path("own/tree/sub")));
        struct stat own = {}, its = {};
        // diff looks at names and contents only, so the mode and the time are compared here.
        ASSERT_EQ(stat(path("own/tree/sub/run").c_str(), &own), 0);
        ASSERT_EQ(stat((arrived + "/tree/sub/run").c_str(), &its), 0);
        // The list has just one flag for executable and no mode, so 0700 at one end becomes 0755
        // at the other.
        EXPECT_EQ(its.st_mode & 0777, 0755U);
        EXPECT_EQ(its.st_mtime, own.st_mtime);

        // They can be pasted anywhere, and their folder be opened again.
        expect(other, offered_files_t::there);
        test_clipboard_t& desktop = end == &*viewer ? there : here;
        std::string held;
        other.ui.send([&] { held = text_of(desktop.held.bytes); });
        // The folder is followed at once by the next URI: what was copied is listed, not each file
        // within it.
        EXPECT_NE(held.find("/tree\r\nfile://"), held.npos) << held;
        EXPECT_TRUE(other.is_busy);
    }
}

// Long paths make a long list, which comes in parts. With FILES=2100 it is longer than a record can be.
TEST_F(clipboard_files, may_be_more_than_one_record_lists) {
    constexpr uint32_t depth = 120;
    const int files = number_of("FILES", 20);
    fs::create_directory(path("own/deep"));
    fd_handle_t inner(open(path("own/deep").c_str(), O_PATH | O_DIRECTORY));
    const std::string name(250, 'x');
    // Each level adds 251 characters, so the deepest path is 30120 longer than the first. Linux
    // takes no path of that length in one call, so each folder is made and opened from the handle
    // of the one above.
    for (uint32_t i = 0; i < depth; ++i) {
        ASSERT_EQ(mkdirat(inner.fd(), name.c_str(), 0700), 0);
        inner.reset(openat(inner.fd(), name.c_str(), O_PATH | O_DIRECTORY));
    }
    for (int i = 0; i < files; ++i)
        ASSERT_TRUE(fd_handle_t(openat(inner.fd(), std::to_string(i).c_str(), O_CREAT, 0600)).is_valid());
    copy_files(*host, {"own/deep"});
    take(*viewer);
    const peer::transfer_t transfer = wait(*viewer);
    EXPECT_EQ(transfer.state, peer::transfer_t::state_t::done);
    // The copied folder itself, the 120 within it and the files: 141 when there are 20 files.
    EXPECT_EQ(transfer.done_items, 1 + depth + static_cast<uint32_t>(files));
    // Too deep for others.
    EXPECT_EQ(std::system(("rm -r " + path("own") + " " + path("downloads")).c_str()), 0);
}

// The state speaks of the last offer only, while a transfer that has begun goes on to its end
// whatever is copied after it.
TEST_F(clipboard_files, are_those_that_were_copied_last) {
    write("own/a", "a");
    write("own/b", "b");
    expect(*viewer, offered_files_t::none);
    copy_files(*host, {"own/a"});
    expect(*viewer, offered_files_t::offered);
    copy(*host, copied_t(copied_t::text, blob_t(bytes_of("a text"))));
    expect(*viewer, offered_files_t::none);
    EXPECT_TRUE(eventually([&] { // or it comes at the end
        bool has_come = false;
        viewer->ui.send([&] { has_come = text_of(here.held.bytes) == "a text"; });
        return has_come;
    }));
    copy_files(*host, {"own/a"});
    expect(*viewer, offered_files_t::offered);

    // Somebody takes the first ones while the next are copied.
    host->set_limit(0);
    // With a limit of 0 no file comes through, so the first transfer is still open when b is
    // copied.
    take(*viewer);
    copy_files(*host, {"own/b"});
    expect(*viewer, offered_files_t::offered);
    take(*viewer);
    // Something newer on the viewer's clipboard, put there while both transfers run. Neither may
    // replace it when it ends.
    viewer->ui.send([&] { here.put(copied_t(copied_t::text, blob_t(bytes_of("newer")))); });
    host->set_limit(UINT64_MAX);
    wait(*viewer);
    // wait() follows the last transfer only, and the first may end after it.
    EXPECT_TRUE(eventually([&] {
        bool are_over = false;
        viewer->ui.send([&] {
            const auto& all = viewer->feature->file_transfers();
            are_over = all.size() == 2 && all[0].is_over() && all[1].is_over();
            if (are_over) {
                EXPECT_EQ(tree(all[0].destination.c_str()), "a=a");
                EXPECT_EQ(tree(all[1].destination.c_str()), "b=b");
                EXPECT_EQ(text_of(here.held.bytes), "newer");
            }
        });
        return are_over;
    }));
}

// A class fetches each sheet that its teacher copies, for hours.
TEST_F(clipboard_files, leave_no_thread_behind) {
    write("own/a", "a");
    copy_files(*host, {"own/a"});
    take(*viewer);
    EXPECT_EQ(wait(*viewer).state, peer::transfer_t::state_t::done);
    EXPECT_TRUE(eventually([] { return threads_named("files") == 0; }));
    // Nothing is wanted from the giver any more, so this must not start its thread again.
    host->set_limit(UINT64_MAX); // the line changes
    // A thread that must not appear can't be waited for, so some time has to pass.
    sleep_ms(200);
    EXPECT_EQ(threads_named("files"), 0);

    disk_thread_t disk(disk_thread_t::rest_t::ends_thread);
    std::atomic<int> calls = 0;
    // Twice, because the thread has to end when it has nothing to do and start again with the next
    // call.
    for (const int call : {1, 2}) {
        EXPECT_TRUE(disk.post([&] { ++calls; }));
        EXPECT_TRUE(eventually([&] { return calls == call && threads_named("files") == 0; }));
    }
}

TEST_F(clipboard_files, give_way_to_the_text_that_was_there_before) {
    write("own/a", "a");
    const copied_t text(copied_t::text, blob_t(bytes_of("a text")));
    for (const bool may_come : {true, false}) { // the files
        viewer->has_files = host->has_files = may_come;
        viewer->update_rights();
        host->update_rights();
        // The second time, the text has an id that the host got before. copy_files() has replaced
        // it in there.held meanwhile, so the check passes only if it is sent once more.
        for (const char* const time : {"first", "second"}) {
            EXPECT_TRUE(eventually([&] { // once the viewer has heard of them
                copy(*viewer, text);
                bool has_come = false;
                host->ui.send([&] { has_come = there.held.id == text.id; });
                return has_come;
            })) << may_come
                << " " << time;
            copy_files(*host, {"own/a"});
        }
    }
}

// They read as many bytes as it says, and only then look what it is.
TEST_F(clipboard_files, tell_other_programs_of_no_copy_that_is_none) {
    write("own/a", "a");
    std::atomic<bool> is_offered = false, has_copy = false;
    // Sees what arrives at the viewer, in place of the feature. It runs on another thread, hence
    // the atomic flags.
    viewer->take_instead([&](const ref_ptr<packet_t>& record) {
        if (record->is<copied_files_t>())
            is_offered = true;
        if (record->is<peer::clipboard_payload_t>())
            has_copy = true;
        return true;
    });
    copy_files(*host, {"own/a"});
    EXPECT_TRUE(eventually([&] { return is_offered.load(); }));
    EXPECT_FALSE(has_copy);
    // The lambda refers to the flags above, so it goes before they do.
    viewer->take_instead({});
}

TEST_F(clipboard_files, come_while_others_are_copied) {
    write("own/large", content(3'000'000));
    write("own/small", "small");
    // Slow enough that the large file is still on its way while the small ones are copied and
    // taken.
    host->set_limit(1'000'000);
    copy_files(*host, {"own/large"});
    take(*viewer);
    EXPECT_TRUE(eventually([&] { return host->data_bytes() > 0; }));
    constexpr size_t others = 40;
    for (size_t i = 0; i < others; ++i) {
        // The text ends the offer of the round before. Without it, take() could see that one and
        // not the new one.
        copy(*host, copied_t(copied_t::text, blob_t(bytes_of("between"))));
        expect(*viewer, offered_files_t::none);
        copy_files(*host, {"own/small"});
        take(*viewer);
    }
    host->set_limit(UINT64_MAX);
    // All 41 have to be done, also the large one, whose offer was replaced long ago.
    EXPECT_TRUE(eventually([&] {
        size_t done = 0;
        viewer->ui.send([&] {
            for (const peer::transfer_t& transfer : viewer->feature->file_transfers())
                done += transfer.state == peer::transfer_t::state_t::done;
        });
        return done == others + 1;
    }));
}

TEST_F(clipboard_files, come_without_those_that_fail) {
    write("own/tree/good", "good");
    write("own/tree/shorter", content(3'000'000));
    write("own/tree/gone", "gone");
    write("own/tree/zgood", "too");
    mkfifo(path("own/tree/fifo").c_str(), 0600);
    fs::create_symlink("nowhere", path("own/tree/link"));
    // The list comes through but no data, so the files can change between being listed and being
    // opened.
    host->set_limit(0);
    copy_files(*host, {"own/tree", "own/missing"});
    take(*viewer);
    // These are good, shorter, gone, zgood, link and missing. The folder is no file, and the pipe
    // isn't listed at all.
    EXPECT_TRUE(eventually([&] { return last(*viewer).files == 6; })); // it has the list
    fs::remove(path("own/tree/gone"));
    fs::resize_file(path("own/tree/shorter"), 1'000'000);
    host->set_limit(UINT64_MAX);
    const peer::transfer_t transfer = wait(*viewer);
    // The file shorter hasn't the listed size any more, gone and missing don't exist, and link
    // leads nowhere. Each fails alone and leaves nothing behind.
    EXPECT_EQ(transfer.failed_items, 4U);
    EXPECT_TRUE(eventually([&] { return viewer->has_notice.load(); }));
    EXPECT_EQ(tree(transfer.destination.c_str()), "tree/ tree/good=good tree/zgood=too");
    expect(*viewer, offered_files_t::there);
}

// A host of another program: after one that he can't read, he sends nothing until he hears something.
TEST_F(clipboard_files, come_behind_one_that_another_program_cannot_read) {
    std::vector<uint32_t> keys;
    // Plays the host by hand. The viewer's question gets a list of two files. When both have been
    // requested, the first is answered with an error, and the second is sent only once the viewer
    // cancels the first. Without that cancel, both ends would wait for each other.
    host->take_instead([&](const ref_ptr<packet_t>& record) {
        const auto said = packet_cast<copied_file_t>(record);
        if (const auto asked = packet_cast<copied_files_t>(record)) {
            copied_files_t list(copied_files_t::list, asked->number);
            for (const char* const name : {"secret", "good"})
                list.items.push({.path = name, .size = 4});
            host->say(list);
        } else if (const auto request = packet_cast<copied_file_request_t>(record)) {
            keys.push_back(request->key);
            if (keys.size() == 2)
                host->say(copied_file_t(copied_file_t::error, request->number, keys[0]));
        } else if (said && said->op == copied_file_t::cancel) {
            copied_file_t block(copied_file_t::data, said->number, keys[1]);
            block.bytes = blob_t(bytes_of("good"));
            host->say(block);
        }
        return true;
    });
    host->say(copied_files_t(copied_files_t::offer, 1));
    take(*viewer);
    const peer::transfer_t transfer = wait(*viewer);
    EXPECT_EQ(transfer.failed_items, 1U);
    EXPECT_EQ(tree(transfer.destination.c_str()), "good=good");
    host->take_instead({});
}

TEST_F(clipboard_files, pass_only_with_the_right_to_it) {
    write("own/large", content(5'000'000));
    copy_files(*host, {"own/large"});
    host->set_limit(1'000'000);
    take(*viewer);
    EXPECT_TRUE(eventually([&] { return host->data_bytes() > 0; }));
    // Only the host loses the right at first, so it has to stop by itself while the viewer still
    // wants the file.
    host->has_files = false; // and the viewer hasn't heard of it
    host->update_rights();
    // From here on the limit holds nothing back, so if the count of bytes stays as it is, that is
    // due to the right.
    host->set_limit(UINT64_MAX);
    const uint64_t sent = host->data_bytes();
    copy_files(*host, {"own/large"});
    // The host may neither answer a question nor take up an offer: it sends no data, and its state
    // stays none.
    for (const auto op : {copied_files_t::ask, copied_files_t::offer})
        viewer->say(copied_files_t(op, 1));
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_EQ(host->data_bytes(), sent);
    expect(*host, offered_files_t::none);

    viewer->has_files = false;
    viewer->update_rights();
    // The transfer has to fail and not stay open for data that won't come.
    EXPECT_EQ(wait(*viewer).state, peer::transfer_t::state_t::failed);
    expect(*viewer, offered_files_t::none);
    EXPECT_TRUE(eventually([&] { return tree(path("downloads")) == "Kelvane/"; })) << tree(path("downloads"));
}

// What a hostile host may send.
TEST_F(clipboard_files, do_not_leave_their_folder) {
    write("own/secret", "secret");
    host->take_instead([&](const ref_ptr<packet_t>& record) {
        if (const auto asked = packet_cast<copied_files_t>(record)) {
            copied_files_t list(copied_files_t::list, asked->number);
            using item_t = copied_files_t::item_t;
            // Names that climb out, start at the root, are empty, hold a backslash, or lie in
            // folders that the list doesn't have.
            for (const char* const name : {"../a", "/a", "..", "", "a\\b", "x/../../a", "no folder/a", "."})
                list.items.push({.path = name, .size = 1});
            list.items.push({.path = "..", .flags = item_t::folder});
            list.items.push({.path = "good", .size = 3});
            list.items.push({.path = "good", .size = 3}); // twice
            list.items.push({.path = "endless", .size = UINT64_MAX});
            host->say(list);
        } else if (const auto request = packet_cast<copied_file_request_t>(record)) {
            copied_file_t block(copied_file_t::data, request->number, request->key);
            // These are 24 bytes for a file listed with 3, so only "goo" may be written.
            block.bytes = blob_t(bytes_of("good, and more than that"));
            host->say(block);
            host->say(block); // what is over, or out of turn
            block.key = 12345;
            host->say(block);
        }
        return true;
    });
    host->say(copied_files_t(copied_files_t::offer, 1));
    take(*viewer);
    const peer::transfer_t transfer = wait(*viewer);
    EXPECT_EQ(transfer.done_items, 1U);
    // Twelve things are listed: eight files with bad names, the folder "..", good twice, and
    // endless. Only the first good arrives.
    EXPECT_EQ(transfer.failed_items, 11U);
    EXPECT_EQ(tree(transfer.destination.c_str()), "good=goo");
    EXPECT_EQ(tree(path("own")), "secret=secret");
}

// With what a request costs, this size adds up to nothing: so all would be asked for at once.
TEST_F(clipboard_files, are_not_asked_for_when_they_are_larger_than_any) {
    host->take_instead([&](const ref_ptr<packet_t>& record) {
        if (const auto asked = packet_cast<copied_files_t>(record)) {
            copied_files_t list(copied_files_t::list, asked->number);
            // This is 2^64 - 512, so adding 512 wraps round to 0. The host answers no request
            // here, so the viewer has to give the file up by itself.
            list.items.push({.path = "a", .size = UINT64_MAX - 511});
            host->say(list);
        }
        return true;
    });
    host->say(copied_files_t(copied_files_t::offer, 1));
    take(*viewer);
    EXPECT_EQ(wait(*viewer).failed_items, 1U);
    host->take_instead({});
}

TEST_F(clipboard_files, leave_what_came_whole_when_the_disk_is_full) {
    write("own/small", "small");
    write("own/large", content(2'000'000));
    copy_files(*host, {"own/small", "own/large"});
    expect(*viewer, offered_files_t::offered);
    rlimit limit = {};
    getrlimit(RLIMIT_FSIZE, &limit);
    // Above the 5 bytes of small and below the 2000000 of large. The hard limit stays, so the old
    // limit can be set again without special rights.
    const rlimit small = {1'000'000, limit.rlim_max};
    // Writing past the limit raises this signal, which would end the process. When it is ignored,
    // the write fails with an error instead.
    signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    take(*viewer);
    const peer::transfer_t transfer = wait(*viewer);
    // The limit holds for the whole process, so it goes before the second try.
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(transfer.state, peer::transfer_t::state_t::failed);
    EXPECT_EQ(tree(transfer.destination.c_str()), "small=small");
    expect(*viewer, offered_files_t::offered); // he can try again
    take(*viewer);
    // The second try is a new transfer and fetches both again: 5 and 2000000 bytes.
    EXPECT_EQ(wait(*viewer).done_bytes, 2'000'005U);
}

TEST_F(clipboard_files, are_gone_at_the_host_when_the_viewer_leaves) {
    write("own/a", "a");
    copy_files(*viewer, {"own/a"});
    take(*host);
    wait(*host);
    // The files reach the clipboard only after the transfer, so its end alone isn't enough.
    EXPECT_TRUE(eventually([&] {
        bool is_there = false;
        host->ui.send([&] { is_there = there.held.kind == copied_t::files; });
        return is_there;
    }));
    // The session ends without an error, and even then the host's clipboard may not keep what the
    // viewer brought.
    host->set_active(false);
    host->strand().send([&] {
        static_cast<session_feature_t&>(*host->feature)
            .on_stage(session_feature_t::stage_t::ended, result_success);
    });
    EXPECT_TRUE(eventually([&] {
        bool is_there = true;
        host->ui.send([&] { is_there = there.held.kind != copied_t::nothing; });
        return !is_there;
    }));
}

} // namespace
} // namespace app
