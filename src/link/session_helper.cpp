/* A session between two computers, or two networks of this one, with full traffic both ways:

    session_helper answer FOLDER SETTINGS
    session_helper call FOLDER SETTINGS OTHER_FOLDER MEGABYTES

The folder holds what the computer keeps, and the file "id" as soon as it can be called. The settings lead to
a relay. Both tell what has come, and by which way it came in the end. */

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "actor/scheduler.h"
#include "base/system/memory.h"
#include "link/test_node.h"
#include "link/test_traffic.h"

using namespace vorlix;

namespace {

constexpr uint32_t patience = 600000;         // ms
constexpr uint32_t packets_per_megabyte = 33; // a talker's are 30 kB on average

bool run(bool calls, const std::string& folder, const std::string& settings, const std::string& other,
         uint32_t megabytes) {
    test_node_t node(read_file(settings));
    if (!comes_true([&] { return node.node.client()->state() == packet_client_t::state_t::connected; }))
        return std::puts("no relay"), false;

    connection_ptr_t connection;
    if (calls) {
        if (!comes_true([&] { return std::filesystem::exists(other + "/id"); }))
            return std::puts("nobody to call"), false;
        connection = call(node.node, endpoint_t(read_file(other + "/id")));
        if (const result_t result = wait_for_connection(*connection); !result.is_success())
            return std::printf("not connected: %s\n", result.to_string().c_str()), false;
        send_text(*connection, std::to_string(megabytes));
    } else {
        node.node.take_calls();
        std::filesystem::create_directories(folder);
        write_file(folder + "/new", std::to_string(node.node.client()->id()));
        std::filesystem::rename(folder + "/new", folder + "/id");
        connection = accept(node.node);
        megabytes = static_cast<uint32_t>(std::atoi(receive_text(*connection).c_str()));
    }
    const auto start = std::chrono::steady_clock::now();
    talker_t talker(connection, megabytes * packets_per_megabyte);
    talk({&talker}, patience);
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    if (talker.is_complete()) { // what this end has written may still be on its way
        if (!calls)
            send_text(*connection, "all has come");
        receive_text(*connection); // the caller hears that, and leaves
    }
    std::printf("%s: %s, %.1f MB in %.1f s, at last %s\n",
                calls ? "caller" : "called",
                talker.is_complete() ? "complete"
                : talker.is_intact() ? "cut off"
                                     : "damaged",
                static_cast<double>(talker.bytes()) / 1e6,
                time.count(),
                connection->remote().way == remote_t::way_t::direct ? "directly" : "by relay");
    return talker.is_complete();
}

} // namespace

int main(int count, char** arguments) {
    const std::string what = count > 1 ? arguments[1] : "";
    if ((what != "answer" || count != 4) && (what != "call" || count != 6)) {
        std::fputs("answer FOLDER SETTINGS, or call FOLDER SETTINGS OTHER_FOLDER MEGABYTES\n", stderr);
        return 2;
    }
    base::keep_freed_memory();
    const std::string folder = arguments[2];
    std::filesystem::create_directories(folder);
    base::log_set_file_path(folder + "/log");

    fiber::scheduler_t scheduler;
    fiber::fiber_create(scheduler, [&] {
        const bool is_complete = run(what == "call",
                                     folder,
                                     arguments[3],
                                     count > 4 ? arguments[4] : "",
                                     count > 5 ? static_cast<uint32_t>(std::atoi(arguments[5])) : 0);
        scheduler.set_quit_code(is_complete ? 0 : 1);
    });
    return static_cast<int>(scheduler.run());
}
