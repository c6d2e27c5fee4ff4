// Address books and online states, from the windows through services to the relay and back, while all of them
// are killed.

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <random>
#include <ranges>
#include <set>

#include "app/program.h"
#include "base/test_desktop.h"
#include "desktop/picture.h"
#include "desktop/test_bus.h"
#include "relay/test_relay.h"
#include "roster/address_books.h"
#include "test_people.h"
#include "test_window.h"

namespace app {
namespace {

using vorlix::relay_process_t;

// Counts what a window asks about address books.
struct counting_sender_t final : packet_sender_t {
    explicit counting_sender_t(packet_sender_t& sender) : target(sender) {}
    void send(const packet_t& record) override {
        questions += record.is<ipc::book_request_t>();
        target.send(record);
    }
    uint32_t pending_output() const override { return target.pending_output(); }
    void add_handler(record_handler_t handler) override { target.add_handler(std::move(handler)); }
    void remove_handler(uint8_t type) override { target.remove_handler(type); }

    packet_sender_t& target;
    uint32_t questions = 0;
};

class computer_t final : public test_window_t {
public:
    explicit computer_t(const relay_process_t& relay, const blob_t& token = {})
        : test_window_t(relay.settings() + "kl.vorlix.listen_socket=0\n") {
        states.emplace(service, settings, ui);
        books.emplace(service, *states, settings, texts, ui);
        if (!token.is_empty())
            books->set_account(token);
    }
    ~computer_t() override {
        watch_.reset();
        books.reset();
        states.reset();
        disconnect();
    }

    bool comes_online() {
        if (!watch_)
            watch_ = books->watch([this](uint32_t) { ++news; });
        return comes_true([this] { return books->state() == address_books_t::state_t::there; });
    }
    // What a change has said in the end.
    template <class Change>
    std::string wait_for(Change&& change) {
        std::optional<std::string> said;
        change([&](const string_t& trouble, const auto&... /*refused*/) { said = trouble.view(); });
        EXPECT_TRUE(comes_true([&] { return said.has_value(); }));
        return said.value_or("nothing");
    }
    uint32_t questions() const { return counter_->questions; }
    uint32_t online_answers() const { return online_answers_; } // one for each list and question
    uint64_t make_book(const string_t& name) {
        uint64_t number = 0;
        books->add_book(name, [&](const string_t&, uint64_t book) { number = book; });
        EXPECT_TRUE(comes_true([&] { return number != 0; }));
        return number;
    }

    std::optional<online_states_t> states;
    std::optional<address_books_t> books;
    uint32_t news = 0;

private:
    packet_sender_t& on_connected(ipc_channel_t& channel) override {
        channel.add_handler(record_handler<ipc::online_states_t>([this](const auto&) { ++online_answers_; }));
        return counter_.emplace(channel);
    }

    std::optional<counting_sender_t> counter_;
    std::atomic<uint32_t> online_answers_ = 0;
    std::unique_ptr<address_books_t::watch_t> watch_;
};

roster_item_t item(uint32_t id, const string_t& name) {
    roster_item_t made;
    made.cid = id;
    made.name = name;
    return made;
}

std::string names(const std::vector<book_entry_t>& entries) {
    std::string text;
    for (const book_entry_t& entry : entries)
        text += (text.empty() ? "" : " ") + std::string(display_text(entry.item).view());
    return text;
}

struct address_book : testing::Test {
    address_book() { log_nowhere(); }

    const scratch_dir_t folder;
    relay_process_t relay{folder / "relay"};
};

TEST_F(address_book, shows_what_the_relay_holds) {
    computer_t office(relay);
    address_books_t& books = *office.books;
    ASSERT_TRUE(office.comes_online());
    const uint64_t work = office.make_book("Work"), home = office.make_book("Home");
    EXPECT_TRUE(office.comes_true([&] { return books.books().size() == 2; }));
    EXPECT_EQ(books.books().front().book_name, "Home");
    books.select(work);

    const roster_items_t four = {item(7, "Zoe"), item(5, "anna"), item(9, "Öl"), item(0, "Nobody")};
    EXPECT_EQ(office.wait_for([&](auto done) { books.add(work, four, done); }),
              "Failed to add address to address book (address invalid)\nNobody");
    EXPECT_EQ(office.wait_for([&](auto done) {
        books.add(work, {item(7, "Again"), item(8, "Ben")}, done);
    }),
              "Could not add the entry. It already exists in the address book.\nAgain");
    EXPECT_TRUE(office.comes_true([&] { return names(books.entries()) == "anna Ben Zoe Öl"; }));
    books.show({.text = "öL"});
    EXPECT_TRUE(office.comes_true([&] { return names(books.entries()) == "Öl"; }));
    books.show({.sort_key = 1, .sort_order = 1});
    EXPECT_TRUE(office.comes_true([&] { return names(books.entries()) == "Öl Ben Zoe anna"; }));

    const roster_items_t two = {books.entries()[0].item, books.entries()[1].item};
    EXPECT_EQ(office.wait_for([&](auto done) { books.tag(two, {"floor/two", "old"}, done); }), "");
    EXPECT_TRUE(office.comes_true([&] { return books.tags().count() == 2; }));
    EXPECT_EQ(find_tag(books.tag_tree(), "floor")->children.front().tag.tag_value, 2u);
    EXPECT_EQ(office.wait_for([&](auto done) { books.rename_tag("old", "new", done); }), "");
    EXPECT_EQ(office.wait_for([&](auto done) { books.delete_tags({"floor/two"}, done); }), "");
    EXPECT_EQ(office.wait_for([&](auto done) { books.untag({two[0]}, {"new"}, done); }), "");
    books.show({.tags = {"new"}});
    EXPECT_TRUE(office.comes_true([&] { return names(books.entries()) == "Ben"; }));

    roster_item_t renamed = two[1];
    renamed.name = "Benjamin";
    EXPECT_EQ(office.wait_for([&](auto done) { books.update(renamed, done); }), "");
    EXPECT_EQ(office.wait_for([&](auto done) { books.move({renamed}, home, done); }), "");
    EXPECT_EQ(office.wait_for([&](auto done) { books.remove({two[0]}, done); }), "");
    books.select(home);
    EXPECT_TRUE(office.comes_true([&] { return names(books.entries()) == "Benjamin"; }));
    EXPECT_EQ(office.wait_for([&](auto done) { books.delete_books({home}, done); }), "");
    EXPECT_TRUE(office.comes_true([&] { return names(books.entries()) == "anna Zoe"; }));

    relay.command("on 27 refuse 26");
    EXPECT_EQ(office.wait_for([&](auto done) { books.add(work, {item(1, "Late")}, done); }),
              "There is no room for more entries.\n(vorlix_roster_limit)\nLate");
    relay.kill();
    const std::string offline =
        "Kelvane is not connected to the server.\nPlease check your internet connection.";
    EXPECT_TRUE(office.comes_true([&] { return books.trouble() == offline.c_str(); }));
    const auto add = [&] {
        return office.wait_for([&](auto done) { books.add(work, {item(1, "Late")}, done); });
    };
    EXPECT_EQ(add(), offline + "\nLate");

    const scratch_dir_t other;
    const relay_process_t impostor(other / "relay", {relay.address()});
    EXPECT_TRUE(
        eventually([&] { return add().starts_with("The certificate of the server is not trusted"); }));
}

TEST_F(address_book, pages_through_ten_thousand) {
    computer_t office(relay);
    address_books_t& books = *office.books;
    ASSERT_TRUE(office.comes_online());
    const uint64_t work = office.make_book("Work");
    std::mt19937 random(1);
    std::vector<std::string> all;
    for (uint32_t i = 0; i < 5; ++i) {
        roster_items_t some;
        for (uint32_t k = 0; k < 2000; ++k) {
            some.push_back(
                item(100000 + i * 2000 + k, string_format("%u with a longer name", random() % 5000)));
            all.push_back(std::string(some.back().name.view()));
        }
        ASSERT_EQ(office.wait_for([&](auto done) { books.add(work, some, done); }), "");
    }
    std::ranges::sort(all);
    address_books_t::query_t query{.page_size = 500};
    books.show(query);
    ASSERT_TRUE(office.comes_true([&] { return books.total() == 10000 && books.entries().size() == 500; }));
    const auto show = [&] { // with one question
        const uint32_t questions = office.questions();
        const uint64_t old_first = books.entries().front().item.item_id;
        books.show(query);
        EXPECT_TRUE(office.comes_true([&] { return books.entries().front().item.item_id != old_first; }));
        EXPECT_EQ(office.questions(), questions + 1);
    };
    std::vector<std::string> shown;
    std::set<uint32_t> ids;
    for (query.page = 20; query.page-- > 0;) {
        show();
        for (const book_entry_t& entry : std::views::reverse(books.entries())) {
            shown.push_back(std::string(entry.item.name.view()));
            ids.insert(entry.item.cid);
        }
    }
    std::ranges::reverse(shown);
    EXPECT_TRUE(shown == all);
    EXPECT_EQ(ids.size(), 10000u);
    query = {.text = "107777"};
    show();
    EXPECT_EQ(books.total(), 1u);
    query = {.sort_key = 1, .sort_order = 1};
    show();
    EXPECT_EQ(books.entries().front().item.cid, 109999u);
}

// Two people change the books of their team, each some computers of their own, which they can judge. ROUNDS
// and SEED choose other lives.
TEST_F(address_book, is_true_whoever_is_killed) {
    struct entry_t { // as it must be
        uint64_t book = 0;
        string_t name = {};
        bool is_tagged = false;

        bool operator==(const entry_t&) const = default;
    };
    struct person_t {
        computer_t computer;
        std::map<uint32_t, entry_t> entries = {};
        std::set<uint32_t> changing = {};
    };
    const auto number = [](const char* variable, uint32_t usual) {
        const char* const text = std::getenv(variable);
        return text ? static_cast<uint32_t>(std::stoul(text)) : usual;
    };
    std::mt19937 random(number("SEED", 7));
    std::optional<relay_process_t> server(std::in_place, folder / "team");
    const std::string address = server->address();
    const blob_t token(bytes_of("team"));
    person_t people[] = {{computer_t(*server, token)}, {computer_t(*server, token)}};
    for (person_t& person : people)
        ASSERT_TRUE(person.computer.comes_online());
    const uint64_t ids[] = {people[0].computer.make_book("Home"), people[0].computer.make_book("Work")};
    for (person_t& person : people) {
        EXPECT_TRUE(person.computer.comes_true([&] { return person.computer.books->books().size() == 2; }));
        person.computer.books->show({.page_size = 1000});
    }
    const auto entry_of = [](const address_books_t& books, const roster_item_t& item) {
        return entry_t{books.current(), item.name, !item.tags.is_empty()};
    };
    uint32_t failures = 0, changes = 0;
    const auto change = [&](person_t& person) {
        address_books_t& books = *person.computer.books;
        const uint64_t here = books.current(), there = ids[here == ids[0]];
        const uint32_t id = (&person == people ? 1000 : 2000) + random() % 40;
        const auto known =
            std::ranges::find(books.entries(), id, [](const auto& one) { return one.item.cid; });
        const bool is_shown = known != books.entries().end();
        const entry_t old = person.entries[id];
        if (person.changing.contains(id) || (is_shown ? entry_of(books, known->item) != old : old.book != 0))
            return; // the window doesn't show it yet, or another book
        const uint32_t kind = is_shown ? random() % 5 : 4;
        entry_t wanted = old;
        if (kind == 0)
            wanted = {};
        else if (kind == 1)
            wanted.book = there;
        else if (kind == 2)
            wanted.is_tagged = !old.is_tagged;
        else
            wanted = {here, string_format("%u", random() % 1000), old.is_tagged};
        const auto done = [&, id, wanted](const string_t& trouble, const auto&... /*refused*/) {
            person.changing.erase(id);
            if (trouble.is_empty())
                person.entries[id] = wanted;
            ++(trouble.is_empty() ? changes : failures);
        };
        person.changing.insert(id);
        roster_item_t changed = is_shown ? known->item : item(id, {});
        changed.name = wanted.name;
        if (kind == 0)
            books.remove({changed}, done);
        else if (kind == 1)
            books.move({changed}, there, done);
        else if (kind == 2 && wanted.is_tagged)
            books.tag({changed}, {"tag"}, done);
        else if (kind == 2)
            books.untag({changed}, {"tag"}, done);
        else if (is_shown)
            books.update(changed, done);
        else
            books.add(here, {changed}, done);
    };
    const auto work_until = [&](auto&& is_enough) {
        EXPECT_TRUE(eventually([&] {
            for (person_t& person : people) {
                person.computer.look_after();
                if (person.computer.books->state() == address_books_t::state_t::there || random() % 50 == 0)
                    change(person);
                if (random() % 100 == 0)
                    person.computer.books->select(ids[random() % 2]);
            }
            return is_enough();
        }));
    };
    const char* const faults[] = {"hangup", "late 300", "cut", "twice"}; // after it has made a change
    for (uint32_t round = 0, rounds = number("ROUNDS", 4); round < rounds; ++round) {
        work_until([&, wanted = changes + 5 + random() % 20] { return changes >= wanted; });
        if (round % 4 == 0) {
            server->kill();
            server.emplace(folder / "team", std::vector{address});
        } else if (round % 4 == 3) {
            server->command(std::string("on 27 ") + faults[round / 4 % std::size(faults)]);
            const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(random() % 500);
            work_until([&] { return std::chrono::steady_clock::now() > end; });
            server->command("on 27 well");
        } else {
            people[round % 4 - 1].computer.kill_service();
            people[round % 4 - 1].computer.start_service();
        }
    }
    std::map<uint32_t, entry_t> expected;
    for (person_t& person : people) {
        EXPECT_TRUE(person.computer.comes_true([&] { return person.changing.empty(); }));
        for (const auto& [id, entry] : person.entries) {
            if (entry.book != 0)
                expected[id] = entry;
        }
    }
    for (person_t& person : people) {
        address_books_t& books = *person.computer.books;
        for (const uint64_t id : ids) {
            std::map<uint32_t, entry_t> right = expected, shown;
            std::erase_if(right, [&](const auto& entry) { return entry.second.book != id; });
            books.select(id);
            EXPECT_TRUE(person.computer.comes_true([&] {
                shown.clear();
                for (const book_entry_t& entry : books.entries())
                    shown[entry.item.cid] = entry_of(books, entry.item);
                return shown == right;
            }));
            for (const auto& [computer, entry] : right)
                EXPECT_EQ(shown[computer], entry) << computer;
            EXPECT_EQ(shown.size(), right.size());
        }
    }
    RecordProperty("changes", static_cast<int>(changes));
    RecordProperty("failures", static_cast<int>(failures));

    const auto begin = std::chrono::steady_clock::now();
    const uint32_t before = people[1].computer.books->total();
    people[0].computer.books->add(ids[1], {item(1, "News")}, [](const string_t&, const roster_items_t&) {});
    EXPECT_TRUE(eventually([&] {
        for (person_t& person : people)
            person.computer.look_after();
        return people[1].computer.books->total() == before + 1;
    }));
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - begin;
    RecordProperty("news_ms", static_cast<int>(time.count() * 1000));
}

// Computers that come and go. However many lists show one, the relay is asked once for all of them, and not
// at all without any.
TEST_F(address_book, tells_who_is_online) {
    computer_t office(relay);
    ASSERT_TRUE(office.comes_online());
    std::vector<std::unique_ptr<online_states_t::watch_t>> watches;
    std::vector<presence_t> states(10);
    const uint32_t home_id = 100'000'002;
    const stopwatch_t watch_time;
    for (presence_t& state : states)
        watches.push_back(
            office.states->watch({home_id}, [&](const auto& found) { state = found.at(home_id); }));
    const auto time_until = [&](presence_t wanted) {
        const auto begin = std::chrono::steady_clock::now();
        EXPECT_TRUE(
            office.comes_true([&] { return std::ranges::count(states, wanted) == std::ssize(states); }));
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - begin;
        return static_cast<int>(time.count() * 1000);
    };
    time_until(presence_t::offline);

    relay_process_t other_relay(folder / "other");
    computer_t quiet(other_relay);
    ASSERT_TRUE(quiet.comes_online());
    bool is_told = false;
    auto watch = quiet.states->watch({5}, [&](const auto&) { is_told = true; });
    EXPECT_TRUE(quiet.comes_true([&] { return is_told; }));
    watch.reset();
    quiet.look_after();
    other_relay.command("on 29 hangup"); // which the window would hear of
    quiet.news = 0;

    std::optional<computer_t> home(std::in_place, relay);
    ASSERT_TRUE(home->comes_online());
    RecordProperty("online_ms", time_until(presence_t::online));
    home->kill_service();
    RecordProperty("offline_ms", time_until(presence_t::offline));
    const auto questions = 2 + static_cast<uint64_t>(watch_time.elapsed()) / 14'000'000;
    EXPECT_LE(office.online_answers(), questions * states.size());
    quiet.look_after();
    EXPECT_EQ(quiet.news, 0u);
}

// Those of an account are for whoever has its token.
TEST_F(machines_test_t, leaves_the_computers_books_to_who_sits_there) {
    const test_machine_t machine;
    const child_process_t relay =
        machine.start({.arguments = {"sh", "-c", "exec relay_server /tmp/relay </dev/null >/tmp/settings"}});
    ASSERT_TRUE(eventually([&] { return read_file(machine.file("/tmp/settings")).ends_with("\n\n"); }));
    machine.output("mkdir /etc/kelvane; cp /tmp/settings /etc/kelvane/system.conf");
    const child_process_t login_manager = machine.run([] { run_login_manager(":0", test_machine_t::anna); });
    std::string bus;
    ASSERT_TRUE(eventually([&] { return (bus = read_file(machine.file("/tmp/bus"))) != ""; }));
    const child_process_t service = machine.start(
        {.arguments = {PROGRAM, "--service"}, .environment = {"DBUS_SYSTEM_BUS_ADDRESS=" + bus}});
    ASSERT_TRUE(eventually([&] { return machine.output("kelvane --get-status") == "online"; }));

    const auto ask = [&](uint32_t user, const char* token) {
        machine.output("rm -f /tmp/answer");
        child_process_t window = machine.run([&] {
            become_user(user);
            log_nowhere();
            set_own_version();
            test_client_t client(string_t("/run/kelvane"));
            client.records().add<ipc::book_answer_t>();
            client.hello(ipc::role_t::frontend);
            ipc::book_request_t question;
            question.request->kind = vorlix::roster_request_kind_t::get_rosters;
            question.token = blob_t(bytes_of(char_view_t(token)));
            client.send(question);
            while (client.is_connected()) {
                if (const auto answer = packet_cast<ipc::book_answer_t>(client.receive()))
                    return write_file("/tmp/answer", answer->result.to_string().c_str());
            }
        });
        EXPECT_EQ(window.wait(), 0);
        return read_file(machine.file("/tmp/answer"));
    };
    EXPECT_EQ(ask(test_machine_t::anna, ""), "vorlix_success");
    EXPECT_TRUE(eventually([&] { // once the login manager has told the service who sits there
        return ask(test_machine_t::ben, "") == "result_disabled";
    }));
    EXPECT_EQ(ask(test_machine_t::ben, "account"), "vorlix_success");
}

// Whom one has called is known the next time, by name and picture: the wallpaper there, or what one has seen.
TEST_F(machines_test_t, remembers_whom_one_has_called) {
    const auto picture = [](uint8_t red) {
        const std::vector<uint8_t> pixels(size_t{4} * 400 * 300, red);
        return picture_t({400, 300}, pixels.data(), 4 * 400);
    };
    for (const bool shows_wallpaper : {true, false}) {
        person_t viewer, host;
        test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
        const auto set = [](const person_t& person, const std::string& setting) {
            person.machine.output("mkdir -p ~/.kelvane; echo '" + setting + "' >>~/.kelvane/user.conf",
                                  test_machine_t::anna);
        };
        set(viewer, "kl.roster.favorites=10.0.0.2,,Office,fav");
        set(host, "kl.privacy.bkgnd.show=" + std::to_string(shows_wallpaper));
        EXPECT_TRUE(picture(200).save_png(host.machine.file("/home/anna/wall.png")));
        host.machine.output("mkdir -p ~/.config/glib-2.0/settings; printf \"[org/gnome/desktop/background]\\n"
                            "picture-uri='file:///home/anna/wall.png'\\n\" "
                            ">~/.config/glib-2.0/settings/keyfile",
                            test_machine_t::anna);
        std::vector<std::string> environment = host.environment();
        environment.insert(environment.end(),
                           {"XDG_CURRENT_DESKTOP=GNOME",
                            "GNOME_DESKTOP_SESSION_ID=this-is-deprecated",
                            "GSETTINGS_BACKEND=keyfile"});
        const child_process_t window = host.machine.start(
            {.arguments = {PROGRAM}, .environment = environment, .user_id = test_machine_t::anna});
        viewer.open_window();
        viewer.call(host.own_address());
        host.desktop.click("Accept");
        viewer.wait_until_in();
        viewer.desktop.wait_for("Office");

        const std::string folder = "/home/anna/.kelvane/thumbnails";
        std::string listed;
        EXPECT_TRUE(eventually([&] {
            listed = viewer.machine.output("cd " + folder + " && stat -c '%a %n' *.png 2>/dev/null");
            return !listed.empty();
        }));
        ASSERT_EQ(listed.substr(0, 4), "600 ") << listed;
        const std::string name = listed.substr(4, listed.find('\n') - 4);
        const picture_t kept = load_picture(viewer.machine.file(folder + "/" + name));
        EXPECT_EQ(kept.size(), (extent_t{210, 150}));
        EXPECT_EQ(kept.to_png() == picture(200).scaled({210, 150}).to_png(), shows_wallpaper);
        EXPECT_TRUE(eventually([&] {
            return viewer.machine.output("grep roster.items /home/anna/.kelvane/user.conf")
                .starts_with("kl.roster.items=10.0.0.2,,Office,fav");
        }));
    }
}

TEST_F(machines_test_t, keeps_a_comment_on_a_session) {
    person_t viewer, host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    const child_process_t relay = viewer.machine.start(
        {.arguments = {
             "sh",
             "-c",
             "(echo sessions times 77 88; sleep 1000) | relay_server /tmp/relay 10.0.0.1 >/tmp/settings"}});
    const std::string settings = viewer.machine.file("/tmp/settings");
    ASSERT_TRUE(eventually([&] { return read_file(settings).ends_with("\n\nok\n"); }));
    for (const person_t* const person : {&viewer, &host}) {
        write_file(person->machine.file("/tmp/relay.conf"),
                   read_file(settings).substr(0, read_file(settings).size() - 3));
        person->machine.output("mkdir ~/.kelvane; cp /tmp/relay.conf ~/.kelvane/system.conf",
                               test_machine_t::anna);
    }
    viewer.open_window();
    host.open_window();
    std::string id = host.own_address();
    std::erase(id, ' ');
    viewer.call(id);
    host.desktop.click("Accept");
    viewer.wait_until_in();
    viewer.desktop.click(point_t{115, 46}); // the cross of its tab
    viewer.desktop.wait_for("You have closed the session.");
    viewer.desktop.click("OK");
    viewer.call(id);
    host.desktop.click("Accept");
    viewer.wait_until_in();
    host.turn_to_callers();
    host.desktop.click("Disconnect");
    viewer.desktop.wait_for("The session was closed by the remote user.");
    const rect_t hint = viewer.desktop
                            .wait_for("Leave a comment on this session. You can read it later at "
                                      "https://my.kelvane.com")
                            .place;
    viewer.desktop.click(point_t{hint.center().x, hint.bottom + 50});
    viewer.desktop.type("All is well.");
    viewer.desktop.click("OK");
    EXPECT_TRUE(eventually(
        [&] { return read_file(viewer.machine.file("/tmp/relay/comments/77")) == "All is well."; }));
    EXPECT_EQ(viewer.machine.output("grep roster.items /home/anna/.kelvane/user.conf"),
              "kl.roster.items=" + id + "," + id + ",,\n");
}

} // namespace
} // namespace app
