/*
 * Checks that a message is recognised by its class, its base classes and its sender, and that
 * classes made from one template, or first used on several threads at once, keep distinct and
 * stable numbers.
 */
#include "actor/message.h"

#include <gtest/gtest.h>

#include <set>
#include <thread>
#include <vector>

#include "base/text/string.h"

namespace fiber {
namespace {

struct stream_t : sender_t {};

FIBER_MSG(plain_msg_t, (int, count), (string_t, text));
FIBER_NOTICE(packet_msg_t, (string_t, bytes));
template <class Record>
FIBER_NOTICE(record_msg_t, (Record, record));

TEST(message, tells_what_it_is_and_what_it_holds) {
    // Neither has members, but two objects have two addresses, and msg_cast() compares just these.
    const stream_t stream, other;
    const ref_ptr<msg_t> packet = make_ref<packet_msg_t>(&stream, "abc");
    ASSERT_TRUE(msg_cast<packet_msg_t>(*packet));
    EXPECT_EQ(msg_cast<packet_msg_t>(*packet)->bytes, "abc");
    EXPECT_TRUE(msg_cast<base_msg_t>(*packet, stream));
    EXPECT_FALSE(msg_cast<packet_msg_t>(*packet, other));
    EXPECT_FALSE(msg_cast<plain_msg_t>(*packet));
    EXPECT_TRUE(packet->is_a(msg_t::type_id()));
    // The count begins at 1, so 0 belongs to no class.
    EXPECT_FALSE(packet->is_a(0));

    EXPECT_STREQ(packet->type_name(), "packet_msg_t");
}

TEST(message, is_told_from_others_of_the_same_template) {
    const stream_t stream;
    const record_msg_t<int> message(&stream, 5);
    EXPECT_TRUE(msg_cast<record_msg_t<int>>(message));
    EXPECT_FALSE(msg_cast<record_msg_t<char>>(message));
}

template <int number>
FIBER_MSG(numbered_msg_t);

TEST(message, gets_one_id_for_each_class_on_all_threads) {
    // Made in full before the threads start, as each of them keeps a reference to its own element.
    std::vector<std::vector<uint32_t>> found(4);
    std::vector<std::thread> threads;
    for (auto& ids : found) {
        threads.emplace_back([&ids] {
            [&]<int... n>(std::integer_sequence<int, n...>) {
                (ids.push_back(numbered_msg_t<n>::type_id()), ...);
            }
            (std::make_integer_sequence<int, 50>());
        });
    }
    for (auto& thread : threads)
        thread.join();
    // 50 distinct numbers rule out a shared one, and equal lists show that threads racing for the
    // same class got the same number.
    EXPECT_EQ(std::set(found[0].begin(), found[0].end()).size(), 50u);
    for (const auto& ids : found)
        EXPECT_EQ(ids, found[0]);
}

} // namespace
} // namespace fiber
