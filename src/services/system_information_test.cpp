#include "services/system_information.h"

#include <gtest/gtest.h>

#include "base/processes/command.h"
#include "feature/test_feature_session.h"

namespace app {
namespace {

using information_t = peer::system_information_t;

TEST(system_information, reads_what_the_tools_print) {
    std::string cpuinfo;
    for (const char* processor : {"0", "1", "0", "1", "1"})
        cpuinfo += std::string("processor\t: 9\nmodel name\t: Fast ") + processor +
                   "\nphysical id\t: " + processor + "\n\n";
    cpuinfo += "model name\t: cut";
    array_t<information_t::processor_t> processors;
    read_processors(cpuinfo, processors);
    ASSERT_EQ(processors.count(), 2u);
    EXPECT_EQ(processors.at(0).model + string_format("%u", processors.at(0).count), "Fast 02");
    EXPECT_EQ(processors.at(1).model + string_format("%u", processors.at(1).count), "Fast 13");

    array_t<information_t::item_t> disks;
    read_disks("  512110190592 Samsung SSD 970  \n 1000\n\n x Old disk\n", disks);
    ASSERT_EQ(disks.count(), 2u);
    EXPECT_EQ(disks.at(0).name, "Samsung SSD 970");
    EXPECT_EQ(disks.at(0).size, 512110190592u);
    EXPECT_EQ(disks.at(1).name + string_format("%u", disks.at(1).size), "Old disk0");

    array_t<information_t::network_t> networks;
    for (const char* name : {"eth0", "eth1"})
        networks.push({name});
    read_gateway("10.0.0.0/8 dev eth1\ndefault via 192.168.1.1 dev eth0 proto dhcp metric 100\n", networks);
    read_gateway("default via fe80::1 dev eth0\n", networks);
    read_gateway("default dev eth1\n", networks);
    read_gateway("", networks);
    EXPECT_EQ(networks.at(0).gateway, "192.168.1.1, fe80::1");
    EXPECT_EQ(networks.at(1).gateway, "");
}

// The viewer's question, and its answer, through the form in which it travels.
TEST(system_information, is_told_to_whom_it_is_allowed) {
    test_feature_session_t host(session_side_t::host), viewer(session_side_t::viewer);
    system_information_source_t source(host);
    system_information_t asked(viewer);
    viewer.on_send = [&](const peer::record_t& record, uint8_t) {
        const auto& command = static_cast<const peer::command_t&>(record);
        EXPECT_EQ(static_cast<session_feature_t&>(source).on_command(session_command_t{command.command}, 0),
                  peer::command_result_t::done);
    };
    host.on_send = [&](const peer::record_t& record, uint8_t) {
        byte_fifo_t bytes;
        byte_writer_be_t writer(bytes);
        record.write_body(writer);
        byte_reader_be_t reader(bytes.unread());
        const auto arrived = make_ref<information_t>();
        arrived->read_body(reader);
        EXPECT_FALSE(reader.failed());
        viewer.receive(asked, arrived);
    };
    const auto wait = [&] {
        asked.ask();
        EXPECT_TRUE(eventually([&] { return asked.answer() != nullptr; }));
        return asked.answer();
    };
    EXPECT_EQ(wait()->flags, information_t::is_forbidden);
    EXPECT_TRUE(asked.answer()->computer.is_empty());

    host.state.set_supported(true);
    host.state.set_allowed(true);
    host.state.set_enabled(true);
    const auto told = wait();
    EXPECT_EQ(told->flags, 0u);
    EXPECT_EQ(told->computer, view_trim(run_command({"hostname", "-s"}, 60000).output));
    EXPECT_EQ(told->monitors.count(), 1u);
    EXPECT_GT(told->memory, 1u << 28);
    EXPECT_GT(told->processors.count(), 0u);
}

} // namespace
} // namespace app
