/*
 * Tests what the polkit client answers when a process wants something done that needs rights,
 * first against a real polkitd and then against a scripted authority. The fixture starts the
 * daemon on a test bus, in a mount namespace of its own, with rules, an action and three users
 * made up for the test. The tests run copies of sleep under chosen names, ask about them through a
 * bus thread and wait for the answer in a future. The last test needs no daemon: a stub service
 * and a handmade /proc show which process the client names as the subject.
 */
#include "desktop/polkit.h"

#include <gtest/gtest.h>
#include <sys/mount.h>

#include <atomic>
#include <future>
#include <thread>

#include "desktop/login_manager.h"
#include "desktop/test_bus.h"

namespace app {
namespace {

const uint32_t allowed_user = own_users; // polkit alone knows their names
const uint32_t asked_user = own_users + 1;
const uint32_t refused_user = own_users + 2;

// polkit itself, with rules and actions of the test's own.
class polkit : public testing::Test {
protected:
    // The order matters: the rules, the action and the user list must lie in the bus's folder
    // before the script copies or mounts them, and no test may ask before the daemon has its name
    // on the bus.
    void SetUp() override {
        if (getuid() != 0)
            GTEST_SKIP() << "only root can be several users";
        // The user's name decides: "allowed" gets a yes, "asked" has to prove that he is himself,
        // and anybody else is refused, as is any action other than test.run.
        write_file(bus.path("test.rules"), R"(polkit.addRule(function(action, subject) {
            if (action.id == "test.run")
                return subject.user == "allowed" ? polkit.Result.YES :
                       subject.user == "asked" ? polkit.Result.AUTH_SELF : polkit.Result.NO;
            return polkit.Result.NO;
        });)");
        // The defaults all say no, so a yes can come only from the rules. The annotation ties the
        // action to /opt/program, which is the program that ask() names unless told otherwise.
        write_file(bus.path("test.policy"), R"(<?xml version="1.0" encoding="UTF-8"?>
            <!DOCTYPE policyconfig PUBLIC "-//freedesktop//DTD PolicyKit Policy Configuration 1.0//EN"
                "http://www.freedesktop.org/standards/PolicyKit/1/policyconfig.dtd">
            <policyconfig><action id="test.run">
                <description>run</description><message>run</message>
                <defaults><allow_any>no</allow_any><allow_inactive>no</allow_inactive><allow_active>no</allow_active>
                </defaults>
                <annotate key="org.freedesktop.policykit.exec.path">/opt/program</annotate>
            </action></policyconfig>)");
        // The copy keeps the computer's own users, because the mount hides the whole file from the
        // daemon, which may need their names too.
        std::string users = read_file("/etc/passwd");
        for (const auto& [name, user] :
             {std::pair("allowed", allowed_user), {"asked", asked_user}, {"refused", refused_user}})
            users += name + (":x:" + std::to_string(user)) + ":65534::/:/bin/false\n";
        write_file(bus.path("passwd"), users);
        // Each item of the loop is a kind and a folder: from rules:/etc/polkit-1/rules.d the
        // script takes "rules" and the folder, and copies test.rules there. The empty tmpfs
        // mounted first hides what the computer has in that folder. The exec makes the daemon take
        // the place of the shell, so the child process held here is the daemon itself.
        const std::string script =
            "mount --bind " + bus.path("passwd") +
            " /etc/passwd && "
            "for kind in rules:/etc/polkit-1/rules.d policy:/usr/share/polkit-1/actions; do "
            "mount -t tmpfs -o mode=755 none ${kind#*:} && cp " +
            bus.path("test.") +
            "${kind%%:*} ${kind#*:} || exit 1; done; "
            "exec /usr/lib/polkit-1/polkitd";
        // With its own mount namespace only the daemon sees the other passwd file and folders; the
        // test and the rest of the computer keep theirs.
        daemon.emplace(start_program(
            {.arguments = {"unshare", "--mount", "sh", "-c", script}, .output = bus.path("polkit.log")}));
        ASSERT_TRUE(eventually([&] { return bus.has("org.freedesktop.PolicyKit1"); }))
            << read_file(bus.path("polkit.log"));
    }

    child_process_t start(const std::string& name, uint32_t user) { // a program that only has this name
        std::filesystem::copy_file(std::filesystem::canonical("/bin/sleep"),
                                   bus.path(name.c_str()),
                                   std::filesystem::copy_options::overwrite_existing);
        child_process_t process =
            start_program({.arguments = {bus.path(name.c_str()), "1000"}, .user_id = user});
        // Until the child has executed the copy, /proc can still show the program it was started
        // from, and a question asked then would be about the wrong name.
        EXPECT_TRUE(eventually([&] {
            const auto found = find_process(process.pid());
            return found && found->program.ends_with(name.c_str());
        }));
        return process;
    }
    // Tries until the process can be read. One that never shows up gives an empty process_info_t,
    // and the test then fails by its answer instead of reading an empty optional.
    static process_info_t info(const child_process_t& process) {
        std::optional<process_info_t> found;
        eventually([&] { return (found = find_process(process.pid())).has_value(); });
        return found.value_or(process_info_t());
    }
    // The callback shares the promise, which therefore outlives this call and can be fulfilled at
    // any later time. Each question must be answered just once, since a second set_value() would
    // throw.
    std::future<polkit_answer_t> ask(bus_thread_t& thread, const child_process_t& process,
                                     const char* program = "/opt/program") {
        const auto report = std::make_shared<std::promise<polkit_answer_t>>();
        ask_polkit(
            thread, info(process), program, [report](polkit_answer_t answer) { report->set_value(answer); });
        return report->get_future();
    }

    // Declared before the daemon, which is therefore destroyed first, while the bus and its folder
    // still exist.
    const test_bus_t bus;
    std::optional<child_process_t> daemon;
};

// The steps build on each other. The rules allow this user from the start, yet the answer is
// "missing" until a program with the name of an authentication agent runs for him.
TEST_F(polkit, decides_about_the_process_that_wants_something) {
    bus_thread_t thread;
    const child_process_t allowed = start("settings", allowed_user);
    EXPECT_EQ(ask(thread, allowed).get(), polkit_answer_t::missing) << "nothing could ask for a password";
    const child_process_t agent = start("lxpolkit", allowed_user);
    EXPECT_EQ(ask(thread, allowed).get(), polkit_answer_t::allowed);
    EXPECT_EQ(ask(thread, allowed, "/opt/other").get(), polkit_answer_t::refused);

    // This user gets an agent as well, so that the answer comes from the rules and isn't "missing"
    // for want of one.
    const child_process_t refused = start("settings2", refused_user);
    const child_process_t its_agent = start("gnome-shell", refused_user);
    EXPECT_EQ(ask(thread, refused).get(), polkit_answer_t::refused);

    // An action by its name needs no program that asks, where the user may do it anyway.
    for (const auto& [process, answer] :
         {std::pair(&allowed, polkit_answer_t::allowed), std::pair(&refused, polkit_answer_t::refused)}) {
        const auto report = std::make_shared<std::promise<polkit_answer_t>>();
        ask_polkit_about(thread, info(*process), "test.run", [report](polkit_answer_t given) {
            report->set_value(given);
        });
        EXPECT_EQ(report->get_future().get(), answer);
    }

    // Without the daemon the question that was allowed above gives "missing" and not "refused":
    // nobody has decided anything.
    daemon.reset();
    EXPECT_EQ(ask(thread, allowed).get(), polkit_answer_t::missing);
}

// One question stays open for the whole inner block, and the same bus thread must go on with its
// other work meanwhile. The rules demand authentication for this user, so polkit turns to the
// agent registered below, whose filter swallows the request.
TEST_F(polkit, keeps_nobody_waiting_while_the_user_is_asked) {
    const child_process_t process = start("settings", asked_user);
    const child_process_t agent = start("lxpolkit", asked_user);
    const child_process_t others = start("settings2", allowed_user);
    const child_process_t their_agent = start("lxqt-policykit-agent", allowed_user);
    // The agent of this process is the test itself, which never answers.
    static std::atomic<bool> is_asked =
        false; // not on the stack: the sanitizer can't see how GLib hands it over
    // GDBus calls filters on its own worker thread, hence the atomic flag. A filter owns the
    // message: it hands it back to pass it on, or returns null to drop it and must then release it
    // itself. With the request dropped, polkit gets neither a reply nor an error.
    const GDBusMessageFilterFunction see = [](GDBusConnection* /*connection*/,
                                              GDBusMessage* message,
                                              gboolean is_incoming,
                                              void* seen) -> GDBusMessage* {
        if (!is_incoming || string_t(g_dbus_message_get_member(message)) != "BeginAuthentication")
            return message;
        *static_cast<std::atomic<bool>*>(seen) = true;
        g_object_unref(message);
        return nullptr;
    };
    // In place before the agent is registered, so that no request can slip past it.
    const uint32_t filter = g_dbus_connection_add_filter(bus.connection(), see, &is_asked, nullptr);
    // polkit knows a process by its number together with its start time, as numbers are used
    // again. The value must exist here, which start() has already waited for.
    const auto about = find_process(process.pid());
    bus.call({"org.freedesktop.PolicyKit1",
              "/org/freedesktop/PolicyKit1/Authority",
              "org.freedesktop.PolicyKit1.Authority"},
             "RegisterAuthenticationAgent",
             string_format(
                 "(('unix-process', {'pid': <uint32 %i>, 'start-time': <uint64 %u>, 'uid': <int32 %u>}), "
                 "'en_US', '/agent')",
                 process.pid(),
                 about->start_time,
                 asked_user)
                 .c_str());
    // Outlives the bus thread, because the answer is expected from that thread's end.
    std::future<polkit_answer_t> answer;
    {
        bus_thread_t thread;
        follow_login_sessions(thread);
        answer = ask(thread, process);
        // Only from here on is polkit known to be waiting for the agent; the checks below would
        // prove nothing earlier.
        EXPECT_TRUE(eventually([&] { return is_asked.load(); }));
        for (int i = 0; i < 1000; ++i)
            EXPECT_EQ(active_login_session(), own_login_session());
        EXPECT_EQ(ask(thread, others).get(), polkit_answer_t::allowed);
        // A wait of zero seconds only looks: the second question has been answered while the first
        // is still open.
        EXPECT_EQ(answer.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
    }
    EXPECT_EQ(answer.get(), polkit_answer_t::refused) << "the thread has ended";
    g_dbus_connection_remove_filter(bus.connection(), filter);
}

// polkit has no rights for a process that belongs to no login session, and asks nobody there.
TEST(polkit_subject, is_in_the_session_of_who_sits_there) {
    if (getuid() != 0)
        GTEST_SKIP() << "only root can have another /proc";
    constexpr char name[] = "org.freedesktop.PolicyKit1", path[] = "/org/freedesktop/PolicyKit1/Authority",
                   interface[] = "org.freedesktop.PolicyKit1.Authority";
    const test_bus_t bus;
    // The stub allows a request only if the action is "test." followed by the process number in
    // the subject. Asking for test.5000003 on behalf of process 5000002 thus succeeds only if the
    // client names 5000003 as the subject.
    const test_service_t authority(bus, name, path, {name, path, interface});
    authority.add_method(path,
                         interface,
                         "CheckAuthorization",
                         "(sa{sv})sa{ss}us",
                         "(bba{ss})",
                         "ret = (args[1] == 'test.%d' % args[0][1]['pid'], False, {})");
    constexpr uint32_t anna = 1001, ben = 1002;
    login_session_set(login_session_t{.number = 1, .user_id = anna, .id = "3"});
    std::thread([&] { // it and its own threads have another /proc
        ASSERT_EQ(unshare(CLONE_NEWNS), 0);
        // Without this the mount over /proc could spread to the namespace that the computer itself
        // uses.
        ASSERT_EQ(mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
        ASSERT_EQ(mount("none", "/proc", "tmpfs", 0, nullptr), 0);
        constexpr int other = 5000000; // no process of this computer has such a number
        // Anna sits there in session 3. Her process outside any session, 5000002, is therefore
        // represented by 5000003, which is in that session. The others stand for themselves: the
        // test's own process, Anna's in session 4 and both of Ben's.
        const struct {
            int pid;
            uint32_t user;
            const char* control_group;
            int subject;
        } processes[] = {
            {getpid(), 0, "/system.slice/own.service", getpid()},
            {other + 2, anna, "/system.slice/own.service", other + 3},
            {other + 3, anna, "/user.slice/user-1001.slice/session-3.scope", other + 3},
            {other + 4, anna, "/user.slice/user-1001.slice/session-4.scope", other + 4}, // a remote shell
            {other + 5, ben, "/system.slice/own.service", other + 5},
            {other + 6, ben, "/user.slice/user-1002.slice/session-5.scope", other + 6},
        };
        for (const auto& process : processes) {
            const std::string folder = "/proc/" + std::to_string(process.pid);
            std::filesystem::create_directory(folder);
            write_file(folder + "/status", "Name:\tx\nUid:\t" + std::to_string(process.user) + "\n");
            write_file(folder + "/cmdline", "x");
            // The start time is the 22nd field, here 1.
            write_file(folder + "/stat", "1 (x) S 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1");
            write_file(folder + "/cgroup", std::string("0::") + process.control_group + "\n");
        }
        // Made inside this thread, since a new thread inherits the mount namespace of its creator
        // and must read the handmade /proc.
        bus_thread_t thread;
        // A loop of its own, because all folders must exist before the first question: one
        // process's answer depends on the folder of another.
        for (const auto& process : processes) {
            std::promise<polkit_answer_t> answer;
            ask_polkit_about(thread,
                             *find_process(process.pid),
                             string_format("test.%i", process.subject),
                             [&answer](polkit_answer_t given) { answer.set_value(given); });
            EXPECT_EQ(answer.get_future().get(), polkit_answer_t::allowed) << process.pid;
        }
    })
        .join();
    // The session is shared by the whole process, so the other tests need it back.
    login_session_set(own_login_session());
}

} // namespace
} // namespace app
