/*
 * Types on one X server and checks what a program on another one reads. A test starts the reader,
 * builds the host and then the viewer, gives both desktops a layout and tells the viewer what its
 * peer can do and which characters it wants. Strokes then travel through the viewer's window, its
 * composer and the host's receiver to the reader, which appends to the file "typed". Some tests
 * skip the viewer and hand records to the host themselves. Cases share one reader and one file, so
 * each waits for its whole text before the next changes a layout or a setting.
 */
#include <gtest/gtest.h>

#include <latch>

#include "base/text/utf8.h"
#include "input/key_codes.h"
#include "input/keyboard_layout.h"
#include "input/test_typing.h"

namespace app {
namespace {

// Every bit is set, also those without a name.
constexpr auto all_capabilities = peer::capability_flags_t(~uint64_t{0});

std::string utf8(char32_t character) {
    std::string text;
    utf8_append(text, character);
    return text;
}

// No layout here has all of these. What a typist can't write is neither pressed nor expected.
constexpr std::u32string_view text =
    U"Hello, World! @#$%^&*()[]{}<>|~`'\"\\ 0189 zyZY qaQA éèêëÉÊ äöüßÄÖÜ ñ Привет, Ёж €µ§°";

class typing_t : public testing::Test {
protected:
    typing_t() { log_set_file_path(host_desktop_.path("log")); }

    // A program on the host's desktop, with a file to which it writes what it reads. It comes before others,
    // for which it has to be root's: on a busy machine it would read a key after its meaning has changed.
    child_process_t start_reader(const char* pause_ms = "0") {
        child_process_t reader = start_program({.arguments = {"nice",
                                                              "--adjustment=-20",
                                                              HELPERS "/text_reader_helper",
                                                              host_desktop_.path("typed"),
                                                              pause_ms},
                                                .environment = {"DISPLAY=" + host_desktop_.display()}});
        // The reader takes this name right after it has asked for the focus, so keys reach it from
        // here on.
        host_desktop_.wait_for_window("reader");
        return reader;
    }
    std::string typed() const { return read_file(host_desktop_.path("typed").c_str()); }
    // Waits for as many bytes as expected and then compares everything, so that wrong or
    // additional characters fail too. Sizes count bytes: "œ" is two.
    void expect_typed(const std::string& expected) {
        EXPECT_TRUE(eventually([&] { return typed().size() >= expected.size(); }));
        EXPECT_EQ(typed(), expected);
        // The reader has opened the file for appending, so after this its next text stands at the
        // start again.
        std::ofstream(host_desktop_.path("typed")); // empties it
    }

    test_desktop_t viewer_desktop_{{640, 480}};
    test_desktop_t host_desktop_{{640, 480}};
};

// Text for a host without any keys, so neither a viewer nor its composer takes part.
ref_ptr<packet_t> text_record(const std::string& content) {
    const auto record = make_ref<peer::text_t>();
    record->text = content;
    return record;
}

// Asks once: the watch lives only for this call, and the result is what it has reported until
// then, or 0 if it has reported nothing. The callback writes to a local variable, which has to be
// declared before the watch to outlive it.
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

// The parameter is an index of the layout typed on, and each test goes through all layouts on the
// other side: 9 tests with 9 pairs each.
class typing_between_t : public typing_t, public testing::WithParamInterface<size_t> {};
INSTANTIATE_TEST_SUITE_P(from, typing_between_t, testing::Range(size_t{0}, std::size(layouts)));

TEST_P(typing_between_t, keyboards_a_text_stays_the_same) {
    const child_process_t reader = start_reader();
    host_t host(host_desktop_);
    host.local_input.set_overrides(true, true);
    // The viewer's thread calls the host directly. The viewer is declared after it and so ends
    // first.
    viewer_t viewer(viewer_desktop_.display(), {&host, &host_t::deliver});

    x_dispatcher_t viewer_x11(viewer_desktop_.display().c_str());

    const test_layout_t& from = layouts[GetParam()];
    set_layout(viewer_desktop_, from);
    // Has to be the layout just set, or its keycodes would write something else.
    const typist_t typist(from);
    for (const test_layout_t& to : layouts) {
        SCOPED_TRACE(from.name() + " to " + to.name());
        set_layout(host_desktop_, to);
        // The keyboard there is another one, whose keymap shows until the viewer types.
        host_desktop_.run({"setxkbmap", "-device", real_keyboard(host_desktop_), "-layout", "it"});
        // The server shows the keymap of the keyboard used last, so this press brings the Italian
        // one to the front. Shift writes nothing that could get into the file.
        press_real_key(host_desktop_, 50, true);
        press_real_key(host_desktop_, 50, false);

        const uint32_t layout = number(viewer_x11, keyboard_layout_watch_t::keyboard_t::user);
        // An unknown layout, 0, counts as different even if both sides are unknown. Only two equal
        // numbers let the viewer send keys as they are, apart from accents.
        const bool differs =
            !layout || layout != number(host.x11, keyboard_layout_watch_t::keyboard_t::injected);
        viewer.set_peer(all_capabilities, differs ? characters_t::all : characters_t::accents);
        std::string expected;
        for (const char32_t character : text) {
            // Empty where this layout lacks the character, as for "П" on an American keyboard;
            // then it is missing from "expected" as well.
            const std::vector<stroke_t> strokes = typist.strokes(character);
            for (const stroke_t& stroke : strokes)
                viewer.press(stroke);
            if (!strokes.empty())
                expected += utf8(character);
        }
        // Also keeps the order: the next round changes the host's layout, which mustn't happen
        // while keys are on their way.
        expect_typed(expected);
    }
}

TEST_F(typing_t, composes_as_programs_there_do) {
    const child_process_t reader = start_reader();
    host_t host(host_desktop_);
    viewer_t viewer(viewer_desktop_.display(), {&host, &host_t::deliver});
    set_layout(host_desktop_, {"us", ""});
    // Named after what they write on an American keyboard, wherever the layout puts other
    // characters there. On the French one key_z writes "w", which makes "ŵ" with the circumflex on
    // key_bracket, and key_a writes "q".
    constexpr uint8_t shift = 50, alt_gr = 108, key_minus = 20, key_e = 26, key_o = 32, key_bracket = 34,
                      key_a = 38, key_backtick = 49, key_z = 52, key_space = 65;
    // In the last case nothing is composed: the German dead circumflex and "a" go over as plain
    // keys, and the American host writes what it has in their places, "`a".
    const struct {
        // Arguments for setxkbmap: a layout, perhaps a variant, perhaps options.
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
        {{"cz"}, characters_t::all, {{key_backtick, {shift}}, {key_space, {}}}, "°"},
        {{"fr"}, characters_t::all, {{key_bracket, {}}, {key_z, {}}}, "ŵ"},
        {{"fr"}, characters_t::all, {{key_bracket, {}}, {key_a, {}}}, "^q"}, // which no letter is
        {{"de"}, characters_t::none, {{key_backtick, {}}, {key_a, {}}}, "`a"},
    };
    for (const auto& [layout, wanted, strokes, expected] : cases) {
        SCOPED_TRACE(layout.front() + " " + expected);
        // Options add up from call to call, so this clears them first. Otherwise the Compose key
        // of the first cases would stay for the others.
        std::vector<std::string> command = {"setxkbmap", "-option", ""};
        command.insert(command.end(), layout.begin(), layout.end());
        viewer_desktop_.run(command);
        viewer.set_peer(all_capabilities, wanted);
        for (const stroke_t& stroke : strokes)
            viewer.press(stroke);
        expect_typed(expected);
    }
}

// Whatever the viewer has made of his keyboard, each key does there what it does in his own programs.
TEST_F(typing_t, follows_the_options_of_the_viewers_keyboard) {
    // Named after the plain keyboard; what they do changes with the option. key_7 is the one on
    // the keypad, for numpad:mac.
    constexpr uint8_t escape = 9, key_7 = 79, caps = 66, control = 37, alt = 64, super = 133, menu = 135,
                      right_control = 105, right_alt = 108, right_super = 134, key_o = 32, key_e = 26,
                      key_a = 38, key_q = 24, key_x = 53;
    // The first is no option at all, for comparison.
    static constexpr const char* options[] = {"",
                                              "ctrl:nocaps",
                                              "ctrl:swapcaps",
                                              "ctrl:swap_lalt_lctl",
                                              "ctrl:menu_rctrl",
                                              "caps:escape",
                                              "caps:swapescape",
                                              "caps:backspace",
                                              "caps:super",
                                              "caps:ctrl_modifier",
                                              "caps:none",
                                              "caps:shiftlock",
                                              "altwin:swap_lalt_lwin",
                                              "altwin:swap_alt_win",
                                              "altwin:ctrl_alt_win",
                                              "altwin:menu_win",
                                              "altwin:meta_win",
                                              "compose:caps",
                                              "grp:caps_toggle",
                                              "lv3:caps_switch",
                                              "lv3:ralt_switch",
                                              "numpad:mac"};
    // One series for all options, in which Caps Lock is tapped, held and followed by letters. With
    // compose:caps the first three strokes write "œ", and with ctrl:nocaps "q" with Caps Lock held
    // is "<control+q>". The last key has to be one that writes nothing earlier in the series,
    // since read() waits for it.
    const stroke_t strokes[] = {{caps, {}},
                                {key_o, {}},
                                {key_e, {}},
                                {caps, {}},
                                {escape, {}},
                                {key_a, {}},
                                {escape, {}},
                                {key_7, {}},
                                {key_q, {caps}},
                                {key_q, {}},
                                {key_q, {caps}},
                                {key_a, {control}},
                                {key_a, {alt}},
                                {key_a, {super}},
                                {key_a, {menu}},
                                {key_a, {right_control}},
                                {key_q, {right_alt}},
                                {key_a, {right_super}},
                                {key_x, {}}}; // the end
    // Equal layouts send keys and accents, different ones all characters, so the options are tried
    // both ways.
    const struct {
        const char *from, *to;
        characters_t wanted;
    } keyboards[] = {{"us", "us", characters_t::accents},
                     {"de", "de", characters_t::accents},
                     {"us", "de", characters_t::all}};
    const auto set_option = [&](const char* layout, const char* option) {
        viewer_desktop_.run({"setxkbmap", "-layout", layout, "-option", "", "-option", option});
    };
    // How long the text gets depends on the option, so its last letter marks the end. That may be
    // a capital: with ctrl:swapcaps the Control key locks them. If the end doesn't come, the test
    // fails and gets what there is.
    const auto read = [](const test_desktop_t& desktop) {
        std::string all;
        EXPECT_TRUE(eventually([&] {
            all = read_file(desktop.path("typed").c_str());
            return all.ends_with('x') || all.ends_with('X');
        }));
        std::ofstream(desktop.path("typed")); // empties it
        return all;
    };

    // What the viewer's own program has read, by layout and option. It is recorded, not written
    // down here, so an option needs no expectation by hand.
    std::map<std::pair<std::string, std::string>, std::string> expected;
    {
        // The same reader as on the host, or the two texts couldn't be compared.
        const child_process_t own_program =
            viewer_desktop_.start({HELPERS "/text_reader_helper", viewer_desktop_.path("typed"), "0"});
        viewer_desktop_.wait_for_window("reader");
        Display* const keyboard = XOpenDisplay(viewer_desktop_.display().c_str());
        for (const char* const layout : {"us", "de"}) {
            for (const char* const option : options) {
                set_option(layout, option);
                for (const stroke_t& stroke : strokes)
                    stroke.press(keyboard);
                // Reads before the next option is set, so that no stroke falls under the wrong
                // one.
                expected[{layout, option}] = read(viewer_desktop_);
            }
        }
        XCloseDisplay(keyboard);
    }
    const child_process_t reader = start_reader();
    host_t host(host_desktop_);
    viewer_t viewer(viewer_desktop_.display(), {&host, &host_t::deliver});
    for (const auto& [from, to, wanted] : keyboards) {
        set_layout(host_desktop_, {to, ""});
        viewer.set_peer(all_capabilities, wanted);
        for (const char* const option : options) {
            SCOPED_TRACE(std::string(from) + " to " + to + " " + option);
            set_option(from, option);
            for (const stroke_t& stroke : strokes)
                viewer.press(stroke);
            // Looked up by the viewer's layout alone: the host's mustn't make a difference.
            EXPECT_EQ(read(host_desktop_), (expected[{from, option}]));
        }
    }
}

// He gives a key another meaning while he works, and takes it back. Nobody has borrowed it.
TEST_F(typing_t, a_changed_key_keeps_its_place) {
    const child_process_t reader = start_reader();
    host_t host(host_desktop_);
    viewer_t viewer(viewer_desktop_.display(), {&host, &host_t::deliver});
    constexpr uint8_t key_a = 38;
    viewer.set_peer(all_capabilities, characters_t::none);
    // The key now writes "b" for the viewer. The host gets the key itself, for which its own
    // layout has "a".
    viewer_desktop_.run({"xmodmap", "-e", "keycode 38 = b B"});
    viewer.press({key_a, {}});
    expect_typed("a");
    viewer.set_peer(all_capabilities, characters_t::accents);
    // The key means "a" again, and this time its keysym may matter. One left from the keymap
    // before would write "b".
    viewer_desktop_.run({"setxkbmap", "us"});
    viewer.press({key_a, {}});
    expect_typed("a");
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
    // Caps Lock on one side, Num Lock and Russian on the other: hardly a key means the same on
    // both.
    const test_layout_t from = {"fr", "", 0, true};
    set_layout(viewer_desktop_, from);
    set_layout(host_desktop_, {"ru,us", ",", 0, false, true});
    const typist_t typist(from);
    for (const std::vector<std::string>& arguments : programs) {
        SCOPED_TRACE(arguments.front());
        // These programs keep their own position in the file, so it is removed before each starts
        // and not emptied while one runs.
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
        // "É" and the space behind it are typed, but what is compared starts after them.
        type(U"É Hello, World! ê ï €~ 0189 é");
        const std::string expected = "Hello, World! ê ï €~ 0189 é";
        EXPECT_TRUE(eventually([&] { return typed().ends_with(expected); })) << typed();
    }
}

// Such a program puts each character that the keyboard lacks on a free keycode, for a moment. A window that
// is busy for longer looks at each too late. On a busy machine nobody sees every one in time, so that the
// program and the window get slower with each attempt.
TEST_F(typing_t, gets_what_other_programs_type_for_the_viewer) {
    const child_process_t reader = start_reader();
    host_t host(host_desktop_);
    viewer_t viewer(viewer_desktop_.display(), {&host, &host_t::deliver});
    const std::string wanted = "Grüße, привет, Ελλάδα, שלום (12) Ăâ ДдЖж ώς ñ€ the end!";
    for (const characters_t characters : {characters_t::accents, characters_t::all}) {
        viewer.set_peer(all_capabilities, characters);
        std::string last;
        // Doubled before its first use, so the attempts take 12, 24, 48 and then 96 ms for each
        // key.
        uint32_t delay_ms = 6;
        EXPECT_TRUE(eventually([&] {
            delay_ms = std::min(2 * delay_ms, 96u);
            // A quarter longer than the program leaves a character on its key: 15 ms for 12, 120
            // for 96. The window falls further behind with each key.
            viewer.set_pause(delay_ms * 5 / 4);
            std::ofstream(host_desktop_.path("typed")); // empties it
            viewer_desktop_.run({"xdotool", "type", "--delay", std::to_string(delay_ms), "--", wanted});
            // The result doesn't matter here: if the end never comes, the comparison below fails
            // and the next attempt begins. "!" stands nowhere else in the text.
            eventually([&] { return (last = typed()).ends_with("!"); });
            return last == wanted;
        })) << last;
    }
}

// Its next letter came and went while this computer was busy: the window has seen it, and the keymap is free
// again when it is read.
TEST_F(typing_t, takes_no_borrowed_key_for_the_letter_before_it) {
    x_dispatcher_t x11(viewer_desktop_.display().c_str());
    borrowed_keys_t keys(x11);
    // A connection of its own, as another program on this desktop would have.
    const std::unique_ptr<Display, int (*)(Display*)> program(XOpenDisplay(viewer_desktop_.display().c_str()),
                                                              XCloseDisplay);
    constexpr uint8_t spare_key = 97;
    const Window window =
        XCreateSimpleWindow(program.get(), DefaultRootWindow(program.get()), 0, 0, 1, 1, 0, 0, 0);
    XSelectInput(program.get(), window, PropertyChangeMask);
    // Puts a keysym on the spare key and returns the server's time just after that. Changing a
    // property, even to the same name, brings an event with the time, and since requests of one
    // connection are handled in order, the keymap has changed by then.
    const auto lend = [&](KeySym keysym) { // and tells when
        XChangeKeyboardMapping(program.get(), spare_key, 1, &keysym, 1);
        XStoreName(program.get(), window, "");
        XEvent event;
        XWindowEvent(program.get(), window, PropertyChangeMask, &event);
        return static_cast<uint32_t>(event.xproperty.time);
    };
    // Plays a key press for which the window has read this keysym at this time, and returns what
    // it is taken for.
    const auto correct = [&](uint32_t keysym, uint32_t time) {
        view_key_event_t event = {.keycode = spare_key, .keysym = keysym, .is_down = true, .time = time};
        keys.correct(event);
        return event.keysym;
    };
    lend(0);
    // The window has read nothing for the key, yet at that time it wrote "ß".
    EXPECT_EQ(correct(0, lend(XKB_KEY_ssharp)), XKB_KEY_ssharp);

    std::latch is_busy(1), is_free(1);
    std::thread work([&] {
        // The job holds up the dispatcher until is_free. It is sent from another thread, so that
        // the test can go on meanwhile.
        x11.send([&] {
            is_busy.count_down();
            is_free.wait();
        });
    });
    // Only when the dispatcher is surely stuck may the keymap change, or it could see the steps
    // one by one.
    is_busy.wait();
    // Empty, "ü" and empty again, all while nobody looks. Only the keysym and the time in the
    // event still tell of the "ü".
    lend(0);
    const uint32_t time = lend(XKB_KEY_udiaeresis);
    lend(0);
    is_free.count_down();
    work.join();
    // "ß" was the last letter seen on this key, and mustn't take the place of the one that the
    // window has read.
    EXPECT_EQ(correct(XKB_KEY_udiaeresis, time), XKB_KEY_udiaeresis);
}

// Somebody works at the viewer's computer from afar, in another alphabet than the one that is active there.
TEST_F(typing_t, reaches_a_session_in_a_session) {
    const child_process_t reader = start_reader();
    // "between" is a host on the viewer's own desktop: what it types there goes to the viewer's
    // window and from there on to "host".
    host_t host(host_desktop_), between(viewer_desktop_);
    viewer_t viewer(viewer_desktop_.display(), {&host, &host_t::deliver});
    set_layout(viewer_desktop_, {"us,ru", ","});
    set_layout(host_desktop_, {"us,ru", ","});
    viewer.set_peer(all_capabilities, characters_t::accents); // both are American
    // The Russian letters are in the second group of both keyboards, while the first is active.
    // They have to get through both sessions.
    between.deliver(text_record("Привет, all!"));
    expect_typed("Привет, all!");
}

TEST_F(typing_t, works_with_viewers_and_hosts_that_know_less) {
    const child_process_t reader = start_reader();
    host_t host(host_desktop_);
    viewer_t viewer(viewer_desktop_.display(), {&host, &host_t::deliver});
    const test_layout_t caps = {"us", "", 0, true};
    // With Caps Lock on, small letters need Shift, and the host has to end up with the same case.
    set_layout(viewer_desktop_, caps);
    const typist_t typist(caps);
    using peer::capability_t;
    // First a peer that can do nothing beyond the basics, then one with keyboard2 alone. All
    // characters are wanted either way.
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
    // Another layout and a lock that the viewer doesn't have.
    const test_layout_t to = {"de", "", 0, true, false};
    set_layout(viewer_desktop_, {"us", ""});
    set_layout(host_desktop_, to);
    std::string expected;
    {
        // The order of these two matters at the end of the block: the viewer goes first and hands
        // over its last keys, then the line delivers all that it still holds. After the block the
        // host has every record.
        bad_line_t line({&host, &host_t::deliver});
        viewer_t viewer(viewer_desktop_.display(), {&line, &bad_line_t::send});
        viewer.set_peer(all_capabilities, characters_t::all);
        const typist_t typist({"us", ""});
        // The key that is still down, 0 for none.
        uint8_t last = 0;
        for (int i = 0; i < 4; ++i) {
            for (const char32_t character :
                 std::u32string_view(U"The quick, brown fox: (jumps) over; 2 lazy dogs? \"Yes!\" ")) {
                const stroke_t stroke = typist.strokes(character).front();
                for (const uint8_t modifier : stroke.modifiers)
                    viewer.key(modifier, true);
                // A key that is down can't be pressed again, so the same one has to come up first.
                if (last == stroke.keycode)
                    viewer.key(last, false);
                // Keys overlap as with a fast typist: for "Th" this gives Shift down, T down,
                // Shift up, H down, T up.
                viewer.key(stroke.keycode, true);
                for (const uint8_t modifier : stroke.modifiers) // he lets go of Shift first
                    viewer.key(modifier, false);
                if (last && last != stroke.keycode) // while the next key is down already
                    viewer.key(last, false);
                last = stroke.keycode;
                expected += utf8(character);
                // Far less than the line's delays, so many keys are under way at once.
                sleep_ms(10);
            }
        }
        viewer.key(last, false);
    }
    expect_typed(expected);
    // A release that got lost or came before its press would leave a key down here.
    EXPECT_TRUE(eventually([&] { return keys_down(host_desktop_).empty(); }));
    EXPECT_EQ(pointer_state(host_desktop_).mask, 0u); // Caps Lock follows the viewer
}

TEST_F(typing_t, writes_500_characters_that_no_key_has) {
    const child_process_t reader = start_reader();
    host_t host(host_desktop_);
    // At its first key a program reads the keymap, and could miss what changes meanwhile.
    host.deliver(text_record("a"));
    expect_typed("a");
    std::string expected;
    // U+4E00 to U+4FF3, three bytes each. With 18 free keycodes, each has to take on a new
    // character some 28 times, and none may change before the program has looked it up.
    for (char32_t character = U'\u4e00'; character < U'\u4e00' + 500; ++character)
        expected += utf8(character);
    host.deliver(text_record(expected));
    expect_typed(expected);
}

// Whose hands tremble has his keys wait until they are held.
TEST_F(typing_t, needs_no_patience_where_real_keys_do) {
    const child_process_t reader = start_reader();
    Display* const settings = XOpenDisplay(host_desktop_.display().c_str());
    // The first mask says which control changes and the second turns it on. From now on the server
    // ignores a key that is let go too soon.
    XkbChangeEnabledControls(settings, XkbUseCoreKbd, XkbSlowKeysMask, XkbSlowKeysMask);
    XCloseDisplay(settings);
    host_t host(host_desktop_);
    // A whole word without a pause, which has to arrive as if the setting were off.
    host.deliver(text_record("hello"));
    expect_typed("hello");
}

TEST_F(typing_t, takes_a_modifier_along_that_is_held_already) {
    const child_process_t reader = start_reader();
    host_t host(host_desktop_);
    constexpr uint8_t control = 37, key_c = 54;
    Display* const keyboard = XOpenDisplay(viewer_desktop_.display().c_str());
    // Pressed before the viewer has a window, which therefore never gets an event for it. Only the
    // state of later keys shows that it is down.
    XTestFakeKeyEvent(keyboard, control, true, 0);
    XSync(keyboard, 0);
    viewer_t viewer(viewer_desktop_.display(), {&host, &host_t::deliver}); // gets the keyboard
    viewer.set_peer(all_capabilities, characters_t::all);
    viewer.press({key_c, {}});
    XTestFakeKeyEvent(keyboard, control, false, 0);
    // The next key comes over another connection, so the server has to know of the release first.
    XSync(keyboard, 0);
    XCloseDisplay(keyboard);
    viewer.press({key_c, {}});
    expect_typed("<control+c>c");
    // The host has to let go of Control although the viewer never saw it go down.
    EXPECT_TRUE(eventually([&] { return keys_down(host_desktop_).empty(); }));
}

// Each new character changes the keymap, after which Qt forgets the modifiers that are down.
TEST_F(typing_t, keeps_shift_down_while_characters_come_that_no_key_has) {
    host_desktop_.start_window_manager();
    // Writes its whole text anew at each change, so emptying the file would achieve nothing, and
    // the tests below look at the end of it.
    const child_process_t program = host_desktop_.start({"/usr/bin/python3",
                                                         "-c",
                                                         R"(
import sys
from PyQt5.QtWidgets import QApplication, QLineEdit
application = QApplication([])
entry = QLineEdit()
entry.setWindowTitle('reader')
entry.textChanged.connect(lambda text: open(sys.argv[1], 'w').write(text))
entry.show()
application.exec()
)",
                                                         host_desktop_.path("typed")},
                                                        {"LC_ALL=C.UTF-8"});
    host_desktop_.wait_for_window("reader");
    host_t host(host_desktop_);
    // Makes the record of one key: with a character it is sent as such, and without one, 0, by its
    // key code.
    const auto key = [&](uint16_t code, char32_t character, bool is_down) {
        const auto record = make_ref<peer::key_t>();
        record->op = character ? peer::key_t::op_t::character : peer::key_t::op_t::key;
        record->key = code;
        record->code_point = character;
        record->flags = is_down ? 0 : peer::key_t::release;
        host.deliver(record);
    };
    EXPECT_TRUE(eventually([&] { // until it has the keyboard, keys go elsewhere
        host.deliver(text_record("a"));
        sleep_ms(50);
        return !typed().empty();
    }));
    const std::string before = typed();
    std::string expected;
    // Held through the whole loop and never repeated, so it is up to the host to keep it in force.
    key(KC_LSHIFT, 0, true);
    for (const char32_t character : std::u32string_view(U"БЖЩ")) {
        key(KC_INVALID, character, true);
        key(KC_INVALID, character, false);
        // Tells whether Shift has survived the change of the keymap: if not, this writes "b". The
        // whole should read "БBЖBЩB".
        key(KC_B, 0, true);
        key(KC_B, 0, false);
        expected += utf8(character) + "B";
    }
    key(KC_LSHIFT, 0, false);
    EXPECT_TRUE(eventually([&] { return typed().ends_with(expected); })) << typed();
}

TEST_F(typing_t, commands_reach_the_same_key_in_another_alphabet) {
    const child_process_t reader = start_reader();
    host_t host(host_desktop_);
    viewer_t viewer(viewer_desktop_.display(), {&host, &host_t::deliver});
    viewer.set_peer(all_capabilities, characters_t::all);
    constexpr uint8_t control = 37, alt = 64, super = 133, shift = 50, key_c = 54, key_q = 24,
                      key_backtick = 49, key_y = 29; // where a German "z" is
    // The letter that the viewer's key stands for decides, not its place: "q" on an American
    // keyboard presses the French key with "q", although the same place has "a" there. A key from
    // a foreign alphabet counts by its Latin letter, so the German and Greek keyboard's key 29 is
    // "z".
    const struct {
        test_layout_t from, to;
        std::vector<uint8_t> modifiers;
        uint8_t key;
        // The reader names the key in the host's active group and without Shift, so Control with
        // Shift and "c" is still "<control+c>", and a Russian group gives "Cyrillic_es" for the
        // same key.
        const char* expected;
    } cases[] = {
        {{"us", ""}, {"us,ru", ",", 1}, {control}, key_c, "<control+Cyrillic_es>"}, // as for a user there
        {{"ru", ""}, {"us", ""}, {control}, key_c, "<control+c>"},
        {{"ru", ""}, {"us", ""}, {control, shift}, key_c, "<control+c>"},
        {{"us", ""}, {"ru", ""}, {alt}, key_c, "<alt+Cyrillic_es>"},
        {{"ru", ""}, {"de", ""}, {super}, key_c, "<super+c>"},
        {{"us", ""}, {"fr", ""}, {control}, key_q, "<control+q>"}, // where that key writes "a"
        {{"de", ""}, {"us", ""}, {alt}, key_backtick, "<alt+grave>"},
        {{"de", ""}, {"us,gr", ",", 1}, {control}, key_y, "<control+Greek_zeta>"},
        {{"de,gr", ",", 1}, {"us", ""}, {alt}, key_y, "<alt+z>"},
    };
    for (const auto& [from, to, modifiers, key, expected] : cases) {
        SCOPED_TRACE(from.name() + " to " + to.name());
        set_layout(viewer_desktop_, from);
        set_layout(host_desktop_, to);
        viewer.press({key, modifiers});
        // The command has to be read before the next case replaces both keymaps.
        expect_typed(expected);
    }
}

} // namespace
} // namespace app
