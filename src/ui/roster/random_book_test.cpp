// Whatever somebody clicks and types, whatever others do to the same book at that moment, and whatever the
// relay says: the page goes on.

#include <random>

#include "ui/roster/address_book_page.h"
#include "ui/roster/test_roster_window.h"

namespace app {
namespace {

class random_book : public roster_window_test_t {
protected:
    random_book() {
        page.emplace(frame());
        content.add(*page->toolbar(), grow(*page));
    }
    ~random_book() override { page.reset(); }

    uint32_t number(uint32_t limit) { return static_cast<uint32_t>(random_()) % limit; }
    string_t text() {
        static const char* const texts[] = {"",
                                            "-",
                                            "%s%n",
                                            "<b>&amp;",
                                            "\xff\xfe",
                                            "a\nb",
                                            "a/b/c",
                                            "a",
                                            ";,;",
                                            "سلام",
                                            "\xf0\x9f\x98\x80",
                                            "Anna",
                                            "//",
                                            "A/",
                                            "10.0.0.1",
                                            "123456789",
                                            "office@kl",
                                            "_x",
                                            "x\xfd"};
        return number(20) == 0 ? string_t(std::string(3000, 'W')) : string_t(texts[number(std::size(texts))]);
    }
    roster_item_t item() {
        roster_item_t made =
            test_item(text(), number(3) ? 100000000 + number(200) : 0, number(2) ? text() : string_t());
        made.address = text();
        while (number(2))
            made.tags.push(text());
        return made;
    }

    // On the windows' thread.
    void change_something() {
        using enum vorlix::roster_request_kind_t;
        auto& books = relay.account.books;
        if (books.is_empty() || (number(40) == 0 && books.count() < 20))
            relay.add_book(string_t(text().view().substr(0, 300)));
        const vorlix::test_books::book_t& book = books.at(number(books.count()));
        const uint64_t id = book.items.is_empty() ? 0 : book.items.at(number(book.items.count())).item_id;
        const auto change = [&](vorlix::roster_request_kind_t kind, auto&& fill) {
            vorlix::roster_request_t request(kind, book.head.book_id);
            fill(request);
            static_cast<void>(relay.try_change(request)); // the relay may refuse it
        };
        switch (number(12)) {
        case 0:
            relay.refusal = number(2) ? result_t(vorlix_roster_limit) : result_t(result_success);
            break;
        case 1:
            relay.is_silent = number(4) == 0;
            break;
        case 2:
            set_service(number(3) != 0);
            break;
        case 3:
            for (uint32_t i = 0; i < 200; ++i)
                relay.states[100000000 + i] = static_cast<uint8_t>(number(5));
            relay.tell_states();
            break;
        case 4:
            if (number(10) == 0)
                change(delete_roster, [](auto&) {});
            break;
        case 5:
        case 6:
            change(delete_multiple_roster_items, [&](auto& request) { request.item_keys.push(id); });
            break;
        case 7:
            change(tag_multiple_roster_items, [&](auto& request) {
                request.item_keys.push(id);
                request.tag_names.push(text());
            });
            break;
        case 8:
            change(update_roster_item, [&](auto& request) {
                request.item = item();
                request.item.item_id = id;
            });
            break;
        default:
            change(add_multiple_roster_items, [&](auto& request) { request.items.push(item()); });
        }
    }
    void do_something(test_desktop_t& desktop) {
        static const char* const keys[] = {"Return",
                                           "Escape",
                                           "Tab",
                                           "shift+Tab",
                                           "Down",
                                           "Up",
                                           "Left",
                                           "Right",
                                           "F2",
                                           "Delete",
                                           "ctrl+a",
                                           "Menu",
                                           "shift+F10",
                                           "space",
                                           "Next",
                                           "End",
                                           "Home",
                                           "shift+Down",
                                           "BackSpace"};
        static const char* const words[] = {"an", "Zoe", "a/b", "123456789", "office@kl;10.0.0.1", ";;", "1"};
        if (number(3) == 0)
            desktop.press(keys[number(std::size(keys))]);
        else if (number(4) == 0)
            desktop.type(words[number(std::size(words))]);
        else
            desktop.click(point_t{static_cast<int32_t>(number(1010)), static_cast<int32_t>(25 + number(720))},
                          number(4) == 0 ? 3 : 1);
    }

    std::optional<address_book_page_t> page;

private:
    std::minstd_rand random_{std::getenv("SEED") ? static_cast<uint32_t>(std::atoi(std::getenv("SEED")))
                                                 : 1u};
};

TEST_F(random_book, leaves_the_page_in_order) {
    use_windows([&](test_desktop_t& desktop) {
        const char* const rounds = std::getenv("ROUNDS");
        const uint32_t end = 50 * (rounds ? static_cast<uint32_t>(std::strtoul(rounds, nullptr, 10)) : 1u);
        for (uint32_t step = 0; step < end; ++step) {
            test_windows().thread.send([&] {
                for (uint32_t changes = number(5); changes > 0; --changes)
                    change_something();
            });
            do_something(desktop);
        }
        EXPECT_LE(desktop.wait_for_window("page").width(), test_screen.width)
            << "it grows with what others say";

        test_windows().thread.send([&] {
            relay.refusal = result_success;
            relay.is_silent = false;
            set_service(true);
            page.emplace(frame());
            content.add(*page->toolbar(), grow(*page));
        });
        desktop.press("Escape"); // a menu
        desktop.click("Add Entry...");
        desktop.wait_for("New Address:");
        desktop.press("Escape");
    });
}

} // namespace
} // namespace app
