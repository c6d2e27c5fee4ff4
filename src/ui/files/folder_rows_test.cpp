#include "ui/files/folder_rows.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>

namespace app {
namespace {

peer::file_info_t file(const char* name, uint64_t size = 0, uint64_t mtime = 0) {
    peer::file_info_t info;
    info.path = name;
    info.size = size;
    info.mtime = mtime;
    return info;
}
peer::file_info_t folder(const char* name) {
    peer::file_info_t info = file(name);
    info.kind = peer::file_info_t::folder;
    return info;
}
std::string names(const folder_rows_t& rows) {
    std::string all;
    for (uint32_t row = 0; row < rows.count(); ++row)
        all += (all.empty() ? "" : " ") + std::string(rows[row].name.view());
    return all;
}

TEST(folder_rows, show_folders_first_and_the_largest_first_when_ascending) {
    const peer::file_info_t arriving = file(".a.12345678.part", 2, 40); // by whose coming nothing else moves
    folder_rows_t rows;
    rows.clear(true);
    rows.take(
        {.result = io_async_operation,
         .added = {
             file("b", 1, 30), folder("z"), file("c", 3, 10), file("a", 1, 20), folder("y"), arriving}});
    rows.show_new("New");
    constexpr struct {
        uint32_t order;
        const char* names;
    } orders[] = {{4, ".. New y z a b c"}, // nothing that is known: the name
                  {1, ".. New y z a b c"},
                  {33, ".. New z y c b a"},
                  {2, ".. New y z c a b"},
                  {34, ".. New z y b a c"},
                  {3, ".. New y z b a c"},
                  {35, ".. New z y c a b"}};
    for (const auto& [order, expected] : orders) {
        rows.sort(file_order_t::from_number(order));
        EXPECT_EQ(names(rows), std::string(expected) + " .a.12345678.part") << order;
        EXPECT_EQ(file_order_t::from_number(order).to_number(), order == 4 ? 1 : order);
    }
}

TEST(folder_rows, count_numbers_by_their_value) {
    folder_rows_t rows;
    rows.take({.result = io_async_operation,
               .added = {file("film 10", 1, 1), file("film 2", 1, 1), file("film 1", 1, 1)}});
    EXPECT_EQ(names(rows), "film 1 film 2 film 10");
}

// Files come, go, change, are renamed and listed anew. The rows are always those that were told, in order,
// and a file that is still there keeps its key.
TEST(folder_rows, follow_all_that_is_told) {
    std::mt19937 random(5);
    folder_rows_t rows;
    rows.clear(false);
    rows.take({});
    std::map<std::string, uint64_t> sizes, keys;
    const auto some = [&] { return std::string(1, static_cast<char>('a' + random() % 20)); };
    for (int round = 0; round < 3000; ++round) {
        folder_news_t news;
        switch (random() % 6) {
        case 0:
            rows.sort(file_order_t::from_number(random() % 4 + random() % 2 * 32));
            break;
        case 1: { // all anew, in two parts
            rows.list_again();
            std::erase_if(sizes, [&](const auto&) { return random() % 4 == 0; });
            folder_news_t first{.result = io_async_operation};
            for (const auto& [name, size] : sizes)
                (random() % 2 ? first : news).added.push_back(file(name.c_str(), size));
            rows.take(first);
            break;
        }
        case 2: {
            const std::string from = some(), to = some();
            if (!sizes.contains(from) || sizes.contains(to))
                break;
            rows.rename(from, to);
            sizes[to] = sizes[from];
            keys[to] = keys[from];
            sizes.erase(from);
            news.removed.push_back(file(from.c_str()));
            news.added.push_back(file(to.c_str(), sizes[to]));
            break;
        }
        default:
            for (std::set<std::string> names = {some(), some(), some()}; const std::string& name : names) {
                const bool is_there = sizes.contains(name);
                if (is_there && random() % 2) {
                    sizes.erase(name);
                    news.removed.push_back(file(name.c_str()));
                    continue;
                }
                sizes[name] = random() % 5;
                (is_there ? news.changed : news.added).push_back(file(name.c_str(), sizes[name]));
            }
        }
        rows.take(news);

        ASSERT_EQ(rows.count(), sizes.size()) << round;
        std::erase_if(keys, [&](const auto& known) { return !sizes.contains(known.first); });
        std::set<row_key_t> seen;
        for (uint32_t row = 0; row < rows.count(); ++row) {
            const std::string name(rows[row].info.path.view());
            ASSERT_TRUE(sizes.contains(name));
            ASSERT_EQ(rows[row].info.size, sizes[name]);
            ASSERT_EQ(rows.find(name), row) << round;
            ASSERT_EQ(keys.try_emplace(name, rows[row].key).first->second, rows[row].key) << round;
            ASSERT_TRUE(seen.insert(rows[row].key).second);
        }
    }
}

TEST(folder_rows, take_what_a_strange_computer_tells) {
    folder_rows_t rows;
    rows.clear(true);
    rows.take({.added = {file("a"), file("a", 5), file(""), file("..")},
               .removed = {file("b")},
               .changed = {file("c")}});
    EXPECT_EQ(rows.count(), 3u); // "..", a file that is called so, too, and "a"
    // What has become a folder meanwhile is another thing: it isn't selected where the file was.
    const row_key_t before = rows[*rows.find("a")].key;
    rows.take({.added = {folder("a")}, .removed = {file("a")}});
    EXPECT_NE(rows[*rows.find("a")].key, before);
}

} // namespace
} // namespace app
