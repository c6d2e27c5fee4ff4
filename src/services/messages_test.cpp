#include "services/messages.h"

#include <gtest/gtest.h>

#include "base/files/directories.h"
#include "base/files/file_system.h"
#include "base/files/test_support.h"
#include "base/system/clocks.h"
#include "base/threads/msg_loop.h"
#include "base/threads/test_support.h"
#include "config/resources.h"
#include "services/client_events.h"
#include "services/test_messages.h"

namespace app {
namespace {

constexpr uint64_t second_us = 1'000'000;

msg_channel_t message(uint32_t channel, const char* id) {
    msg_channel_t made;
    made.channel = channel;
    made.id = id;
    made.name = "news";
    made.revision = 3;
    made.title = "Title; with, marks";
    made.text = "Text\nof two lines";
    made.title_color = made.text_color = 1;
    made.background = 0xFFFFFF;
    made.link = "https://example.com/?a=1,2;3";
    made.expiry = wall_clock_us() + 1000 * second_us;
    made.flags = 3;
    made.report_flags = 5;
    made.countdown = 4;
    made.delay = 60;
    made.width = 300;
    made.height = 200;
    made.tag = "t";
    made.attributes = "a=1,b=2";
    return made;
}

TEST(a_message, is_stored_in_one_line) {
    using enum msg_channel_t::kind_t;
    for (const msg_channel_t::kind_t kind : {text, picture, picture_with_text}) {
        msg_channel_t stored = message(10, "5");
        stored.kind = kind;
        if (kind == picture)
            stored.title = stored.text = "", stored.title_color = stored.text_color = 0;
        if (kind != text)
            stored.background = 0;
        const string_t line = stored.to_text();
        EXPECT_EQ(line.find(";"), string_t::not_found);
        EXPECT_TRUE(msg_channel_t::from_text(line) == stored) << line.c_str();
    }
    EXPECT_EQ(msg_channel_t::from_text("10,a,b,#ff,1,,9,1,0,,,,,,").revision, 255);

    const struct {
        const char *line, *error;
    } damaged[] = {
        {"", "unexpected end of data"},
        {"10,a,b,1,1,,9,1", "unexpected end of data"},
        {"10,a,b,70000,1,,9,1,0,0,0,0,0,,", "String conversion error: \"70000\" -> uint16_t"},
        {"ten,a,b,1,1,,9,1,0,0,0,0,0,,", "String conversion error: \"ten\" -> uint32_t"},
        {"10,a,b,1,1,,#9,1,0,0,0,0,0,,", "String conversion error: \"#9\" -> uint64_t"},
    };
    for (const auto& [line, error] : damaged) {
        try {
            msg_channel_t::from_text(line);
            ADD_FAILURE() << line;
        } catch (const exception_t& exception) {
            EXPECT_STREQ(exception.what(), error);
        }
    }
}

TEST(a_message, of_the_relay_is_kept_only_as_it_can_be_stored) {
    vorlix::account_response_t answer;
    answer.text = "Title\nA text\nof \xff lines";
    answer.text_number = 0xFFFFFF;
    answer.attributes = "id=7,color=red,title_color=#000001,text_color=2,tag=x,name=a=b";
    answer.lifetime = 60;
    answer.place = {5, 90};
    const msg_channel_t made = msg_channel_t::from_answer(101, answer, 1);
    EXPECT_TRUE(made.is_complete());
    EXPECT_EQ(made.title, "Title");
    EXPECT_EQ(made.text, "A text\nof \xEF\xBF\xBD lines");
    EXPECT_EQ(made.id + made.tag + made.name + made.attributes, "7xa=bcolor=red");
    EXPECT_EQ(made.delay, 90);
    EXPECT_EQ(made.expiry, 1 + 60 * second_us);
    EXPECT_EQ(msg_lifetime_us(0), 4 * 3600 * second_us);
    EXPECT_EQ(msg_lifetime_us(UINT32_MAX), 7 * 24 * 3600 * second_us);
    answer.attributes = "id=7;101";
    EXPECT_THROW(msg_channel_t::from_answer(101, answer, 1), invalid_argument_exception_t);
}

TEST(a_message, lives_no_longer_when_the_clock_is_set_back) {
    constexpr uint64_t day_us = 24 * 3600 * second_us;
    msg_channel_t made;
    made.expiry = 100 * day_us;
    EXPECT_TRUE(made.is_expired(100 * day_us));
    EXPECT_FALSE(made.is_expired(93 * day_us));
    EXPECT_TRUE(made.is_expired(60 * day_us));
}

TEST(a_client_event, is_a_line_of_json_whatever_its_texts) {
    ipc::client_event_t event;
    event.channel = 5;
    event.language = "de";
    event.tracking_id = "a\"b\\\n";
    event.ms_since_shown = 7;
    const string_t shown = client_event_text(event);
    EXPECT_TRUE(
        shown.starts_with("{\"client_event_type\":\"cet_msg_sys\",\"event\":\"evt_show\",\"channel\":5,"
                          "\"language\":\"de\",\"tracking_id\":\"a\\\"b\\\\\\u000a\",\"kl_version\":\""))
        << shown.c_str();
    EXPECT_FALSE(shown.ends_with(":7}"));
    event.event = 7;
    const string_t unknown = client_event_text(event);
    EXPECT_TRUE(unknown.ends_with(",\"ms_since_shown\":7}")) << unknown.c_str();
    EXPECT_NE(unknown.find("[unknown]"), string_t::not_found);
}

test_message_t picture(const char* id, extent_t size = {1, 1}) {
    const std::vector<uint8_t> pixels(4 * size.width * size.height, 200);
    return {.id = id,
            .kind = vorlix::account_response_t::kind_t::picture,
            .picture = std::string(text_of(picture_t(size, pixels.data(), 4 * size.width).to_png())),
            .report = 6};
}

class messages : public testing::Test {
protected:
    struct window_t { // a process of the user
        explicit window_t(messages& test) {
            settings.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
            settings.add_file_layer(layer_id_t::user, test.folder / "user.conf", 0600);
            sender.set_service(&test.relay);
            ui.start("ui");
            workers.start("work");
            ui.send([&] {
                store.emplace(sender, settings, ui, workers);
                store->subscribe(10, this, [this] { ++changes; });
            });
        }
        ~window_t() {
            ui.send([&] {
                store->unsubscribe(this);
                store.reset();
            });
        }
        std::string shown(uint32_t channel = 10) {
            std::string id;
            ui.send([&] {
                const msg_channel_t* const found = store->get(channel);
                id = found ? found->id.c_str() : "";
            });
            return id;
        }
        bool shows(const char* id) {
            return eventually([&] { return shown() == id; });
        }

        msg_loop_t ui, workers;
        config_store_t settings;
        lasting_sender_t sender;
        std::optional<msg_channel_store> store;
        std::atomic<uint32_t> changes = 0;
    };

    messages() {
        log_set_file_path("/dev/null");
        directories_t directories;
        directories.user_config = folder.path();
        dirs_setup(directories);
    }
    bool has_picture(const char* file) const {
        return eventually([&] { return path_exists(folder / file); });
    }

    const scratch_dir_t folder;
    test_message_relay_t relay;
};

TEST_F(messages, are_asked_for_once_for_all_of_the_users_windows) {
    relay.messages[10] = picture("ab");
    window_t first(*this);
    EXPECT_TRUE(first.shows("ab"));
    EXPECT_TRUE(has_picture("msg_thumbnails/10/6162.png"));
    EXPECT_EQ(relay.asked, "10: ");

    window_t second(*this);
    EXPECT_TRUE(second.shows("ab"));
    EXPECT_EQ(relay.asked, "10: ");
    first.settings.write(layer_id_t::user, "kl.ui.lang", "de"); // those that are there are in another one
    EXPECT_TRUE(eventually([&] { return relay.asked == "10: 10: "; }));
    EXPECT_TRUE(first.shows("ab"));
}

TEST_F(messages, stay_closed_until_there_is_another_one) {
    relay.messages[10] = picture("1");
    window_t window(*this);
    EXPECT_TRUE(window.shows("1"));
    window.ui.send([&] {
        window.store->report(msg_channel_t::event_t::shown, *window.store->get(10));
        sleep_ms(100);
        window.store->report(msg_channel_t::event_t::closed, *window.store->get(10));
        window.store->close(10);
    });
    EXPECT_EQ(relay.events, "2 "); // the one that it asks for
    EXPECT_GE(relay.ms_since_shown, 100u);
    EXPECT_TRUE(window.shows(""));
    EXPECT_EQ(window.settings.read("kl.msg.channels_states")->text, "10,2");

    relay.tell_news(10);
    EXPECT_TRUE(eventually([&] { return relay.asked == "10: 10:1 "; }));
    EXPECT_TRUE(window.shows(""));
    relay.messages[10] = picture("2");
    relay.tell_news(10);
    EXPECT_TRUE(window.shows("2"));
}

TEST_F(messages, go_when_they_are_too_old_and_the_relay_has_none) {
    relay.messages[10] = picture("1");
    relay.messages[10].lifetime = 5;
    window_t window(*this);
    EXPECT_TRUE(window.shows("1"));
    relay.messages.clear();
    EXPECT_TRUE(window.shows(""));
    EXPECT_TRUE(eventually([&] { return relay.asked == "10: 10:1 "; }));
    EXPECT_TRUE(eventually([&] { return window.settings.read("kl.msg.data")->text.is_empty(); }));
}

TEST_F(messages, survive_damaged_settings) {
    const string_t good = message(10, "1").to_text(), twin = message(10, "2").to_text();
    write_file(folder / "user.conf", ("kl.msg.data=version=4;;nonsense;" + good + ";" + twin + "\n").c_str());
    {
        window_t window(*this);
        EXPECT_TRUE(window.shows("1"));
        EXPECT_EQ(relay.asked, "");
    }
    make_dirs_recursive(folder / "msg_thumbnails/11");
    write_file(folder / "user.conf", ("kl.msg.data=version=3;;" + good + "\n").c_str());
    window_t window(*this);
    EXPECT_TRUE(eventually([&] { return !path_exists(folder / "msg_thumbnails"); }));
    EXPECT_TRUE(eventually([&] { return relay.asked == "10: "; }));
}

// Whatever the relay sends.
TEST_F(messages, are_no_larger_than_the_place_where_they_show) {
    relay.messages[10] = picture("1", {1, 2400});
    std::string text = "Title\n";
    for (int i = 0; i < 1000; ++i)
        text += "a\xE2\x80\xA8"; // a line's end, too
    relay.messages[11] = {.text = text.c_str()};
    window_t window(*this);
    window.ui.send([&] { window.store->ask(11); });
    EXPECT_TRUE(window.shows("1"));
    EXPECT_TRUE(eventually([&] { return window.shown(11) == "1"; }));
    window.ui.send([&] {
        EXPECT_EQ(window.store->get(10)->picture.size(), (extent_t{1, 600}));
        EXPECT_LT(window.store->get(11)->text.length(), 200u);
        EXPECT_TRUE(window.store->get(11)->text.ends_with("a..."));
    });
    relay.messages[10] = picture("2", {1, 4000});
    relay.tell_news(10);
    EXPECT_TRUE(window.shows(""));
}

TEST_F(messages, are_not_wanted_by_everybody) {
    write_file(folder / "user.conf", "kl.features.motd=false\n");
    relay.messages[10] = picture("1");
    window_t window(*this);
    relay.tell_news(10);
    sleep_ms(300);
    EXPECT_EQ(window.shown() + relay.asked, "");
}

} // namespace
} // namespace app
