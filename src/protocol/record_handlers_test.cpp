#include "protocol/record_handlers.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>

namespace base {
namespace {

struct order_t : packet_class_t<order_t, 1> {
    void fields(record_io_t& /*io*/) override {}
};

// Sessions come and go while their link is open.
TEST(record_handlers, do_not_run_any_more_once_they_are_removed) {
    log_set_file_path("/dev/null");
    record_handler_table_t table;
    semaphore_t inside;
    std::atomic<bool> has_ended = false;
    table.add(record_handler<order_t>([&](const ref_ptr<order_t>&) {
        inside.post();
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        has_ended = true;
    }));
    std::thread link([&] { table.deliver(make_ref<order_t>()); });
    inside.wait();
    table.remove(1);
    EXPECT_TRUE(has_ended);
    link.join();

    int calls = 0;
    table.add(record_handler<order_t>([&](const ref_ptr<order_t>&) {
        ++calls;
        table.remove(1); // itself
    }));
    for (int i = 0; i < 2; ++i)
        table.deliver(make_ref<order_t>());
    EXPECT_EQ(calls, 1);
}

TEST(record_handlers, let_a_link_read_their_class_and_take_no_other) {
    int calls = 0;
    const record_handler_t handler = record_handler<order_t>([&](const ref_ptr<order_t>&) { ++calls; });
    prot_registry_t registry;
    handler.add_reader(registry);
    EXPECT_TRUE(registry.has(1));

    struct other_t : packet_class_t<other_t, 1> {};
    EXPECT_FALSE(handler.call(make_ref<other_t>()));
    EXPECT_TRUE(handler.call(make_ref<order_t>()));
    EXPECT_EQ(calls, 1);
}

} // namespace
} // namespace base
