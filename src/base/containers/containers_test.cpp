#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "base/containers/array.h"
#include "base/containers/callable.h"
#include "base/containers/hash_table.h"
#include "base/containers/ref_ptr.h"

namespace base {
namespace {

template <class E>
string_t message_of(const std::function<void()>& call) {
    try {
        call();
    } catch (const E& error) {
        return error.message();
    }
    return "nothing was raised";
}

constexpr const char* wrong_index = "An invalid argument was passed as parameter \"index\".";
constexpr const char* wrong_other = "An invalid argument was passed as parameter \"other\".";

TEST(array, inserts_at_every_position) {
    array_t<int> items;
    for (const auto& [position, value] : {std::pair(0u, 3), {0u, 1}, {1u, 2}, {3u, 5}, {3u, 4}})
        EXPECT_EQ(items.insert(position, value), value);
    EXPECT_EQ(items, (array_t<int>{1, 2, 3, 4, 5}));
    for (uint32_t i = 0; i < 5; ++i)
        EXPECT_EQ(items.at(i), static_cast<int>(i) + 1);
    EXPECT_TRUE(items.remove(3));
    EXPECT_FALSE(items.remove(3));
    EXPECT_EQ(items, (array_t<int>{1, 2, 4, 5}));
}

TEST(array, raises_on_misuse_and_stays_as_it_was) {
    array_t<int> items{1, 2};
    EXPECT_EQ(message_of<invalid_argument_exception_t>([&] { items.insert(3, 0); }), wrong_index);
    EXPECT_EQ(message_of<invalid_argument_exception_t>([&] { items.at(2); }), wrong_index);
    EXPECT_EQ(message_of<invalid_argument_exception_t>([&] { items.append_all(items); }), wrong_other);
    EXPECT_EQ(items, (array_t<int>{1, 2}));

    array_t<int> none;
    EXPECT_EQ(message_of<invalid_state_exception_t>([&] { none.first(); }), "Get first on empty container.");
    EXPECT_EQ(message_of<invalid_state_exception_t>([&] { none.last(); }), "Get last on empty container.");
    EXPECT_EQ(message_of<invalid_state_exception_t>([&] { none.erase(0); }),
              "The iterator doesn't point to a valid element.");
}

TEST(hash_table, finds_keys_by_any_text) {
    hash_table_t<string_t, int> table;
    for (int i = 0; i < 100; ++i)
        table[string_t(std::to_string(i))] = i;
    EXPECT_EQ(table.find("42")->second, 42);
    EXPECT_EQ(table.find(char_view_t("421").substr(0, 2))->second, 42);
    EXPECT_EQ(table.find("100"), table.end());
}

TEST(hash_table, finds_numbers_by_any_type) {
    hash_table_t<uint64_t, int> wide{{5, 1}};
    hash_table_t<int16_t, int> narrow{{-5, 1}};
    EXPECT_TRUE(wide.contains(5));
    EXPECT_TRUE(narrow.contains(-5));
}

struct counted_t : ref_object_t {
    explicit counted_t(int& count) : alive(count) { ++alive; }
    ~counted_t() override { --alive; }
    void add(int n) { total += n; }
    int& alive;
    int total = 0;
};

TEST(ref_ptr, deletes_with_the_last_owner) {
    int alive = 0;
    ref_ptr<counted_t> first = make_ref<counted_t>(alive);
    ref_ptr<ref_object_t> second = first;
    ref_ptr<counted_t> third(first.get());
    first = nullptr;
    second = std::move(second);
    EXPECT_EQ(second.get(), third.get());
    third = nullptr;
    EXPECT_EQ(alive, 1);
    second = nullptr;
    EXPECT_EQ(alive, 0);
}

TEST(ref_ptr, may_be_replaced_while_others_copy_it) {
    std::atomic<int> alive = 0;
    struct object_t : ref_object_t {
        explicit object_t(std::atomic<int>& count) : alive(count) { ++alive; }
        ~object_t() override { --alive; }
        std::atomic<int>& alive;
    };
    ref_ptr<object_t> a = make_ref<object_t>(alive);
    ref_ptr<object_t> b = a;
    std::thread one([&] {
        for (int i = 0; i < 20000; ++i)
            a = i % 100 ? b : make_ref<object_t>(alive);
    });
    std::thread other([&] {
        for (int i = 0; i < 20000; ++i)
            b = a;
    });
    one.join();
    other.join();
    a = nullptr;
    b = nullptr;
    EXPECT_EQ(alive, 0);
}

TEST(callable, knows_what_it_is_bound_to) {
    int alive = 0;
    ref_ptr<counted_t> object = make_ref<counted_t>(alive);
    callable_t<void(int)> kept(object, &counted_t::add);
    callable_t<void(int)> plain(object.get(), &counted_t::add);
    callable_t<int()> lambda(&alive, [&] { return alive; });
    plain(1);
    callable_t<void(int)> copy = kept;
    copy(2);
    copy = {};
    EXPECT_EQ(object->total, 3);
    EXPECT_EQ(kept.bound_object(), object.get());
    EXPECT_EQ(plain.bound_object(), object.get());
    EXPECT_EQ(lambda.bound_object(), &alive);
    EXPECT_EQ(callable_t<void()>([] {}).bound_object(), nullptr);

    object = nullptr;
    EXPECT_EQ(lambda(), 1);
    kept = {};
    EXPECT_EQ(lambda(), 0);
    EXPECT_FALSE(kept);
    EXPECT_THROW(kept(1), null_pointer_exception_t);
}

} // namespace
} // namespace base
