#include <gtest/gtest.h>

#include "base/text/utf8.h"
#include "input/keyboard_layout.h"
#include "input/test_typing.h"

namespace app {
namespace {

constexpr auto all_capabilities = peer::capability_flags_t(~uint64_t{0});

std::string utf8(char32_t character) {
    std::string text;
    utf8_append(text, character);
    return text;
}

constexpr std::u32string_view text =
    U"Hello, World! @#$%^&*()[]{}<>|~`'\"\\ 0189 zyZY qaQA éèêëÉÊ äöüßÄÖÜ ñ Привет, Ёж €µ§°";

class typing_t : public testing::Test {
protected:
    typing_t() { log_set_file_path(host_desktop_.path("log")); }

    // A program on the host's desktop, with a file to which it writes what it reads.
    child_process_t start_reader(const char* pause_ms = "0") {
        child_process_t reader =
            host_desktop_.start({HELPERS "/text_reader_helper", host_desktop_.path("typed"), pause_ms});
        host_desktop_.wait_for_window("reader");
        return reader;
    }
    std::string typed() const { return read_file(host_desktop_.path("typed").c_str()); }
    void expect_typed(const std::string& expected) {
        EXPECT_TRUE(eventually([&] { return typed().size() >= expected.size(); }));
        EXPECT_EQ(typed(), expected);
        std::ofstream(host_desktop_.path("typed")); // empties it
    }

    const test_desktop_t viewer_desktop_{{640, 480}};
    test_desktop_t host_desktop_{{640, 480}};
};

ref_ptr<packet_t> text_record(const std::string& content) {
    const auto record = make_ref<peer::text_t>();
    record->text = content;
    return record;
}

uint32_t number(x_dispatcher_t& x11, keyboard_layout_watch_t::keyboard_t keyboard) {
    uint32_t number = 0;
    const keyboard_layout_watch_t watch(x11, keyboard, [&](uint32_t now) { number = now; });
    return number;
}

// Any two of these, with locks on or off on either side.
const test_layout_t layouts[] = {
    {"us", ""},
    {"de", "", 0, true},
    {"de", "nodeadkeys"}, // which has the same number
    {"fr", "", 0, false, true},
    {"us", "dvorak", 0, true, true},
    {"ru", "", 0, true},
    {"us,ru", ",", 1},
    {"us,de", ",", 1, false, true},
    {"de,us", ",dvorak", 1, true},
};

class typing_between_t : public typing_t, public testing::WithParamInterface<size_t> {};
INSTANTIATE_TEST_SUITE_P(from, typing_between_t, testing::Range(size_t{0}, std::size(layouts)));

TEST_P(typing_between_t, keyboards_a_text_stays_the_same) {
    const child_process_t reader = start_reader();
    host_t host(host_desktop_);
    host.local_input.set_overrides(true, true);
    viewer_t viewer(viewer_desktop_.display(), {&host, &host_t::deliver});

    x_dispatcher_t viewer_x11(viewer_desktop_.display().c_str());

    const test_layout_t& from = layouts[GetParam()];
    set_layout(viewer_desktop_, from);
    const typist_t typist(from);
    for (const test_layout_t& to : layouts) {
        SCOPED_TRACE(from.name() + " to " + to.name());
        set_layout(host_desktop_, to);
        // The keyboard there is another one, whose keymap shows until the viewer types.
        host_desktop_.run({"setxkbmap", "-device", real_keyboard(host_desktop_), "-layout", "it"});
        press_real_key(host_desktop_, 50, true);
        press_real_key(host_desktop_, 50, false);

        const uint32_t layout = number(viewer_x11, keyboard_layout_watch_t::keyboard_t::user);
        const bool differs =
            !layout || layout != number(host.x11, keyboard_layout_watch_t::keyboard_t::injected);
        viewer.set_peer(all_capabilities, differs ? characters_t::all : characters_t::accents);
        std::string expected;
        for (const char32_t character : text) {
            const std::vector<stroke_t> strokes = typist.strokes(character);
            for (const stroke_t& stroke : strokes)
                viewer.press(stroke);
            if (!strokes.empty())
                expected += utf8(character);
        }
        expect_typed(expected);
    }
}

TEST_F(typing_t, composes_as_programs_there_do) {
    const child_process_t reader = start_reader();
    host_t host(host_desktop_);
    viewer_t viewer(viewer_desktop_.display(), {&host, &host_t::deliver});
    set_layout(host_desktop_, {"us", ""});
    constexpr uint8_t shift = 50, alt_gr = 108, key_minus = 20, key_e = 26, key_o = 32, key_bracket = 34,
                      key_a = 38, key_backtick = 49, key_z = 52;
    const struct {
        std::vector<std::string> layout;
        characters_t wanted;
        std::vector<stroke_t> strokes;
        const char* expected;
    } cases[] = {
        {{"us", "-option", "compose:ralt"}, characters_t::all, {{alt_gr, {}}, {key_o, {}}, {key_e, {}}}, "œ"},
        {{"us", "-option", "compose:ralt"},
         characters_t::accents,
         {{alt_gr, {}}, {key_o, {}}, {key_e, {}}},
         "œ"},
        {{"us", "altgr-intl"}, characters_t::all, {{key_minus, {alt_gr, shift}}, {key_a, {}}}, "ạ"},
        {{"fr"}, characters_t::all, {{key_bracket, {}}, {key_z, {}}}, "ŵ"},
        {{"fr"}, characters_t::all, {{key_bracket, {}}, {key_a, {}}}, "^q"}, // which no letter is
        {{"de"}, characters_t::none, {{key_backtick, {}}, {key_a, {}}}, "`a"},
    };
    for (const auto& [layout, wanted, strokes, expected] : cases) {
        SCOPED_TRACE(layout.front() + " " + expected);
        std::vector<std::string> command = {"setxkbmap", "-option", ""};
        command.insert(command.end(), layout.begin(), layout.end());
        viewer_desktop_.run(command);
        viewer.set_peer(all_capabilities, wanted);
        for (const stroke_t& stroke : strokes)
            viewer.press(stroke);
        expect_typed(expected);
    }
}

// Each understands keys in its own way.
TEST_F(typing_t, arrives_in_any_kind_of_program) {
    const std::string file = host_desktop_.path("typed");
    const std::vector<std::string> programs[] = {
        {HELPERS "/gtk_entry_helper", file},
        {"xterm", "-u8", "-T", "reader", "-e", "sh", "-c", "stty raw -echo; exec cat > " + file},
    };
    host_desktop_.start_window_manager();
    host_t host(host_desktop_);
    viewer_t viewer(viewer_desktop_.display(), {&host, &host_t::deliver});
    viewer.set_peer(all_capabilities, characters_t::all);
    const test_layout_t from = {"fr", "", 0, true};
    set_layout(viewer_desktop_, from);
    set_layout(host_desktop_, {"ru,us", ",", 0, false, true});
    const typist_t typist(from);
    for (const std::vector<std::string>& arguments : programs) {
        SCOPED_TRACE(arguments.front());
        std::filesystem::remove(file);
        const child_process_t program = host_desktop_.start(arguments, {"LC_ALL=C.UTF-8"});
        host_desktop_.wait_for_window("reader");
        const auto type = [&](std::u32string_view characters) {
            for (const char32_t character : characters) {
                for (const stroke_t& stroke : typist.strokes(character))
                    viewer.press(stroke);
            }
        };
        // Until it has the keyboard, keys go elsewhere.
        EXPECT_TRUE(eventually([&] {
            type(U"a");
            sleep_ms(20);
            return !typed().empty();
        }));
        type(U"É Hello, World! ê ï €~ 0189 é");
        const std::string expected = "Hello, World! ê ï €~ 0189 é";
        EXPECT_TRUE(eventually([&] { return typed().ends_with(expected); })) << typed();
    }
}

TEST_F(typing_t, works_with_viewers_and_hosts_that_know_less) {
    const child_process_t reader = start_reader();
    host_t host(host_desktop_);
    viewer_t viewer(viewer_desktop_.display(), {&host, &host_t::deliver});
    const test_layout_t caps = {"us", "", 0, true};
    set_layout(viewer_desktop_, caps);
    const typist_t typist(caps);
    using peer::capability_t;
    for (const auto capabilities :
         {peer::capability_flags_t(), peer::capability_flags_t::of(capability_t::keyboard2)}) {
        viewer.set_peer(capabilities, characters_t::all);
        for (const char32_t character : std::u32string_view(U"Hello, World! 42"))
            viewer.press(typist.strokes(character).front());
        expect_typed("Hello, World! 42");
    }
}

TEST_F(typing_t, fast_over_a_bad_line_loses_nothing) {
    const child_process_t reader = start_reader();
    host_t host(host_desktop_);
    const test_layout_t to = {"de", "", 0, true, false};
    set_layout(viewer_desktop_, {"us", ""});
    set_layout(host_desktop_, to);
    std::string expected;
    {
        bad_line_t line({&host, &host_t::deliver});
        viewer_t viewer(viewer_desktop_.display(), {&line, &bad_line_t::send});
        viewer.set_peer(all_capabilities, characters_t::all);
        const typist_t typist({"us", ""});
        uint8_t last = 0;
        for (int i = 0; i < 4; ++i) {
            for (const char32_t character :
                 std::u32string_view(U"The quick, brown fox: (jumps) over; 2 lazy dogs? \"Yes!\" ")) {
                const stroke_t stroke = typist.strokes(character).front();
                for (const uint8_t modifier : stroke.modifiers)
                    viewer.key(modifier, true);
                if (last == stroke.keycode)
                    viewer.key(last, false);
                viewer.key(stroke.keycode, true);
                for (const uint8_t modifier : stroke.modifiers) // he lets go of Shift first
                    viewer.key(modifier, false);
                if (last && last != stroke.keycode) // while the next key is down already
                    viewer.key(last, false);
                last = stroke.keycode;
                expected += utf8(character);
                sleep_ms(10);
            }
        }
        viewer.key(last, false);
    }
    expect_typed(expected);
    EXPECT_TRUE(eventually([&] { return keys_down(host_desktop_).empty(); }));
    EXPECT_EQ(pointer_state(host_desktop_).mask, 0u); // Caps Lock follows the viewer
}

TEST_F(typing_t, writes_500_characters_that_no_key_has) {
    const child_process_t reader = start_reader();
    host_t host(host_desktop_);
    std::string expected;
    for (char32_t character = U'\u4e00'; character < U'\u4e00' + 500; ++character)
        expected += utf8(character);
    // A program reads the keymap at its first key, and misses what changes right then.
    for (const std::string& part : {std::string("a"), expected}) {
        host.deliver(text_record(part));
        expect_typed(part);
    }
}

TEST_F(typing_t, commands_reach_the_same_key_in_another_alphabet) {
    const child_process_t reader = start_reader();
    host_t host(host_desktop_);
    viewer_t viewer(viewer_desktop_.display(), {&host, &host_t::deliver});
    viewer.set_peer(all_capabilities, characters_t::all);
    constexpr uint8_t control = 37, alt = 64, super = 133, shift = 50, key_c = 54, key_q = 24;
    const struct {
        test_layout_t from, to;
        std::vector<uint8_t> modifiers;
        uint8_t key;
        const char* expected;
    } cases[] = {
        {{"us", ""}, {"us,ru", ",", 1}, {control}, key_c, "<control+Cyrillic_es>"}, // as for a user there
        {{"ru", ""}, {"us", ""}, {control}, key_c, "<control+c>"},
        {{"ru", ""}, {"us", ""}, {control, shift}, key_c, "<control+c>"},
        {{"us", ""}, {"ru", ""}, {alt}, key_c, "<alt+Cyrillic_es>"},
        {{"ru", ""}, {"de", ""}, {super}, key_c, "<super+c>"},
        {{"us", ""}, {"fr", ""}, {control}, key_q, "<control+q>"}, // where that key writes "a"
    };
    for (const auto& [from, to, modifiers, key, expected] : cases) {
        SCOPED_TRACE(from.name() + " to " + to.name());
        set_layout(viewer_desktop_, from);
        set_layout(host_desktop_, to);
        viewer.press({key, modifiers});
        expect_typed(expected);
    }
}

} // namespace
} // namespace app
