// Shows every widget in each of its states, and every drawing.
//
//   widget_gallery [--page NAME] [--size WIDTHxHEIGHT] [--save FOLDER]
//
// With --save it writes each page, or the one that was named, as FOLDER/NAME.png, and ends.
#include <gtk/gtk.h>

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <set>

#include "ui/toolkit/choice_box.h"
#include "ui/toolkit/dialog.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/file_dialog.h"
#include "ui/toolkit/gtk_thread.h"
#include "ui/toolkit/icon_button.h"
#include "ui/toolkit/id_color.h"
#include "ui/toolkit/menu.h"
#include "ui/toolkit/popup.h"
#include "ui/toolkit/progress.h"
#include "ui/toolkit/tabs.h"
#include "ui/toolkit/text_area.h"
#include "ui/toolkit/tile.h"
#include "ui/toolkit/timer.h"
#include "ui/toolkit/trial_lists.h"
#include "ui/toolkit/trial_settings.h"

using namespace app;

namespace {

constexpr const char* long_text =
    "A text that is long enough to take more than one line wherever it stands, even in a window as wide as "
    "the whole "
    "screen, because it goes on and on without saying anything that anybody would want to know.";

// The pattern for dialogs: the controls are members, and the constructor reads like the layout.
class rename_dialog_t : public dialog_t {
public:
    explicit rename_dialog_t(callable_t<void(string_t)> renamed)
        : dialog_t({.drawing = {"logo", 48}, .title = "Rename this computer"}), renamed_(std::move(renamed)) {
        set_content(label("Others see this name when they connect to it. The old one stays free for a month.",
                          wrapped),
                    name_,
                    tell_others_);
        set_buttons(ok_, cancel_);
        name_.set_text("Office");
    }

private:
    void accept() {
        const callable_t<void(string_t)> renamed = renamed_;
        const string_t name = name_.text();
        close();
        renamed(name);
    }

    const callable_t<void(string_t)> renamed_;
    entry_t name_{{.caption = "Name"}, {this, &rename_dialog_t::accept}};
    check_box_t tell_others_{"Tell everybody in my address book"};
    button_t ok_{"Rename", {this, &rename_dialog_t::accept}, filled(accept_green)};
    button_t cancel_{"Cancel", {this, &dialog_t::close}};
};

// As if the pointer were over the control, or a button down on it, or the focus there.
enum class pose_t { resting, hovered, pressed, focused, disabled };
constexpr std::pair<pose_t, const char*> poses[] = {{pose_t::resting, "resting"},
                                                    {pose_t::hovered, "hovered"},
                                                    {pose_t::pressed, "pressed"},
                                                    {pose_t::focused, "focused"},
                                                    {pose_t::disabled, "disabled"}};

std::vector<std::pair<GtkWidget*, pose_t>> posing; // only what is on the screen gets events

template <class W>
std::unique_ptr<W> posed(std::unique_ptr<W> control, pose_t pose) {
    control->set_enabled(pose != pose_t::disabled);
    posing.emplace_back(control->gtk(), pose);
    return control;
}

void send(GtkWidget* control, GdkEventType type) {
    GdkEvent* const event = gdk_event_new(type);
    event->any.window = GDK_WINDOW(g_object_ref(gtk_widget_get_window(control)));
    if (type == GDK_BUTTON_PRESS)
        event->button.button = 1;
    if (type == GDK_FOCUS_CHANGE)
        event->focus_change.in = TRUE;
    gtk_widget_event(control, event);
    gdk_event_free(event);
}

void take_poses() {
    for (const auto& [control, pose] : std::exchange(posing, {})) {
        if (pose == pose_t::hovered || pose == pose_t::pressed)
            send(control, GDK_ENTER_NOTIFY);
        if (pose == pose_t::pressed)
            send(control, GDK_BUTTON_PRESS);
        if (pose == pose_t::focused)
            send(control, GDK_FOCUS_CHANGE);
    }
}

// One row for each control that is made, one column for each pose.
template <class... Make>
std::unique_ptr<widget_t> table_of_poses(Make... make) {
    auto table = grid({.columns = std::size(poses), .column_spacing = 15, .row_spacing = 10});
    for (const auto& [pose, name] : poses)
        table->add(label(name, {.color = disabled_grey}));
    const auto add_row = [&table](auto make_one) {
        for (const auto& [pose, name] : poses)
            table->add(aligned(0, 0.5, posed(make_one(), pose)));
    };
    (add_row(make), ...);
    return table;
}

std::unique_ptr<widget_t> texts() {
    return column(
        {.spacing = 10},
        label("A heading that is long enough to be wrapped in a narrow window", heading),
        label(long_text, wrapped),
        label(long_text, {.is_cut = true}),
        label("To the right", {.align = 1}),
        label("In the middle", {.align = 0.5}),
        label("Bold", {.is_bold = true}),
        label("No <b>markup</b> & no &amp;", {.color = alert_red}),
        row({}, link("A link", [] { std::puts("link"); }), filler()),
        rule(),
        column({.border = 8, .panel = framed}, label("Framed"), label(long_text, wrapped)),
        column({.border = 8,
                .panel = {.background = page_grey, .frame = line_grey, .left = false, .right = false}},
               label("Lines above and below")),
        accented(warning_amber, {-1, -1}, label(long_text, wrapped)),
        column({.border = 20,
                .panel = {.background = strong_blue,
                          .watermark = {"logo", 55, {255, 255, 255, 60}},
                          .watermark_at = {140, 5}}},
               label("A watermark", {.color = white})));
}

std::unique_ptr<widget_t> buttons() {
    const auto make = [](const char* text, const button_style_t& style, bool is_on = false) {
        return [=] {
            auto made = button(text, {}, style);
            made->set_on(is_on);
            return made;
        };
    };
    const auto icon = [](const icon_button_style_t& style, bool is_on = false) {
        return [=] {
            auto made = std::make_unique<icon_button_t>(style);
            made->set_on(is_on);
            made->show_badge(true);
            return made;
        };
    };
    return column({.spacing = 20},
                  table_of_poses(make("Flat", {}),
                                 make("Drawing", {.drawing = {"check"}}),
                                 make("Behind", {.end_drawing = {"cross"}, .is_bold = true}),
                                 make("Filled", filled(accept_green)),
                                 make("Quiet", quiet({-1, 30})),
                                 make("Stays", staying),
                                 make("Down", staying, true),
                                 icon({.drawing = {"check", 20}, .badge = {"logo", 10}}),
                                 icon(tool("cross")),
                                 icon(tool("cross"), true)),
                  label("Left and right", {.is_bold = true}),
                  button("To the left", {}, {.drawing = {"check"}, .align = 0}),
                  button("To the right", {}, {.end_drawing = {"check"}, .align = 1}));
}

std::unique_ptr<widget_t> choices() {
    const auto check = [](bool is_on) {
        return [=] {
            auto made = std::make_unique<check_box_t>("Check");
            made->set_on(is_on);
            return made;
        };
    };
    const auto option = [](bool is_on) {
        return [=] {
            auto made = std::make_unique<radio_option_t>("Option", radio_group_t());
            made->set_on(is_on);
            return made;
        };
    };
    const radio_group_t group;
    const radio_group_t tools;
    auto editable = std::make_unique<choice_box_t>(
        string_array_t{"/home", "/tmp"}, nullptr, choice_box_t::kind_t::editable);
    editable->set_text("/home/somebody");
    auto fixed = std::make_unique<choice_box_t>(string_array_t{"First", "Second", "Third"});
    fixed->choose(1);
    return column(
        {.spacing = 15},
        table_of_poses(check(false), check(true), option(false), option(true)),
        std::make_unique<check_box_t>(long_text),
        std::make_unique<radio_option_t>("One of three", group),
        std::make_unique<radio_option_t>("Two of three", group),
        std::make_unique<radio_option_t>(long_text, group),
        row({},
            std::make_unique<button_t>("Pen", tools),
            std::make_unique<button_t>("Line", tools),
            std::make_unique<button_t>("Circle", tools),
            filler()),
        row({.spacing = 10}, std::move(fixed), grow(std::move(editable))),
        std::make_unique<choice_tile_t>(drawing_t{"check", 32, accept_green},
                                        "Copy and replace",
                                        long_text,
                                        [] { std::puts("replace"); }),
        posed(std::make_unique<choice_tile_t>(
                  drawing_t{"cross", 32, alert_red}, "Leave it", "The pointer is over this one.", nullptr),
              pose_t::hovered));
}

std::unique_ptr<widget_t> entries() {
    const auto entry = [](const entry_style_t& style, const char* text) {
        auto made = std::make_unique<entry_t>(style);
        made->set_text(text);
        return made;
    };
    auto digits = entry({.caption = "Only digits", .caption_width = 110}, "5938");
    digits->accept_only([](const string_t& text) {
        return text.view().find_first_not_of("0123456789") == char_view_t::npos;
    });
    auto disabled = entry({.caption = "Disabled", .caption_width = 110}, "hidden");
    disabled->set_enabled(false);
    auto wrong = entry({}, "Its frame says that something is wrong");
    wrong->set_frame_color(alert_red);
    auto ended = entry({.drawing = {"check"}}, "Something stands behind the text");
    ended->add(button(
        "Remove", {}, {.end_drawing = {"cross"}, .has_outline = false, .border = 0, .size = {-1, -1}}));
    auto area = std::make_unique<text_area_t>();
    area->set_text(long_text);
    return column({.spacing = 10},
                  entry({}, "Plain"),
                  std::move(digits),
                  std::move(disabled),
                  entry({.caption = "Password", .caption_width = 110, .is_secret = true}, "secret"),
                  entry({.is_read_only = true, .font = "DejaVu Sans Light 18"}, "1 234 567 890"),
                  entry({.can_be_cleared = true}, "Can be cleared"),
                  std::move(wrong),
                  std::move(ended),
                  std::move(area));
}

std::unique_ptr<widget_t> facts() {
    const info_row_style_t permission = {.on = {"check", 20, accept_green},
                                         .off = {"cross", 20, alert_red},
                                         .on_color = accept_green,
                                         .off_color = alert_red,
                                         .indent = 10,
                                         .name_width = 120,
                                         .value_width = 200};
    auto allowed = std::make_unique<info_row_t>(permission, "Clipboard", "May be used in both directions");
    allowed->set_on(true);
    return column({.spacing = 10},
                  std::move(allowed),
                  std::make_unique<info_row_t>(permission, "Sound", "Isn't allowed"));
}

std::unique_ptr<widget_t> colors() {
    auto ids = row({});
    for (uint32_t i = 0; i < 20; ++i) {
        ids->add(
            column({},
                   column({.size = {20, 20}, .panel = {.background = id_to_color(i * 50000000, true)}}),
                   column({.size = {20, 20}, .panel = {.background = id_to_color(i * 50000000, false)}})));
    }
    const auto bar = [](uint32_t percent) {
        auto made = std::make_unique<progress_bar_t>();
        made->set_value(percent);
        return made;
    };
    return column({.spacing = 10},
                  row({.spacing = 10, .size = {-1, 100}},
                      bar(0),
                      bar(40),
                      bar(100),
                      centered(std::make_unique<spinner_t>()),
                      centered(std::make_unique<color_choice_t>(rgb(255, 0, 0), [](color_t) {}))),
                  std::move(ids));
}

std::unique_ptr<widget_t> drawings() {
    std::set<string_t> names;
    for (const auto& file : std::filesystem::directory_iterator(DRAWINGS))
        names.insert(string_t(file.path().stem().string()));
    auto all = grid({.columns = 6, .column_spacing = 15, .row_spacing = 5});
    for (const string_t& name : names) {
        static std::set<string_t> kept; // a drawing only points to its name
        const char* const text = kept.insert(name).first->c_str();
        all->add(row({.spacing = 8}, image({text, 16}), image({text, 24, strong_blue}), image({text, 48})));
        all->add(label(name));
    }
    return all;
}

// Pages of which the user opens more.
class tab_page_t : public column_t {
public:
    tab_page_t() : column_t(layout_t{.size = {-1, 300}}) {
        add(grow(tabs_));
        tabs_.toolbar().add(button("Another tab", {this, &tab_page_t::open}), filler(), label("The toolbar"));
        tabs_.add(centered(label("This page can't be closed")),
                  {.title = "New Session", .can_be_closed = false});
        open();
    }

private:
    void open() {
        const string_t title = string_format("Page %u", ++opened_);
        auto page = column({.border = 20}, label(title, heading), label(long_text, wrapped));
        const widget_t& shown = *page;
        tabs_.add(std::move(page), {.title = title, .drawing = {"logo"}});
        tabs_.select(shown);
    }

    uint32_t opened_ = 0;
    tab_view_t tabs_;
};

class dialog_page_t : public column_t {
public:
    dialog_page_t() : column_t(layout_t{.spacing = 10}) {
        add(row({.spacing = 10},
                button("Rename", {this, &dialog_page_t::ask}),
                button("Message", {this, &dialog_page_t::tell}),
                menu_button_,
                button("File", [this] { file_.show(*this); }),
                filler()),
            grow(area_));
        ask();
    }

private:
    void ask() {
        area_.show_dialog(std::make_unique<rename_dialog_t>(
            [this](const string_t& name) { name_.set_text("Its name is " + name); }));
    }
    void tell() {
        area_.show_dialog(
            message_dialog({.drawing = {"cross", 48, alert_red}, .title = "Error", .width = 400}, long_text));
    }

    bool has_sound_ = true;
    uint32_t quality_ = 1;
    menu_item_t quality(const char* text, uint32_t value) {
        return {.text = text,
                .chosen = [=, this] { quality_ = value; },
                .is_on = [=, this] { return quality_ == value; }};
    }
    menu_t menu_{{{.text = "With a drawing", .drawing = {"check"}, .chosen = [] { std::puts("chosen"); }},
                  {.text = "Disabled", .drawing = {"cross"}, .is_enabled = [] { return false; }},
                  {},
                  {.text = "Sound",
                   .is_on = [this] { return has_sound_; },
                   .turn = [this](bool on) { has_sound_ = on; }},
                  {},
                  quality("Best quality", 0),
                  quality("Balanced", 1),
                  quality("Best speed", 2),
                  {},
                  {.text = "A key", .key = [](bool is_down) { std::puts(is_down ? "down" : "up"); }}}};
    button_t menu_button_{"Menu", [this] { menu_.show_under(menu_button_); }};
    file_dialog_t file_{{.title = "Choose a file", .confirm = "Open", .cancel = "Cancel"},
                        [](const string_t& path) { std::puts(path.c_str()); }};
    label_t name_{"What the dialog hides"};
    dialog_area_t area_{centered(name_)};
};

template <class W>
std::unique_ptr<widget_t> make() {
    return std::make_unique<W>();
}

constexpr struct {
    const char* name;
    std::unique_ptr<widget_t> (*make)();
} pages[] = {
    {"texts", texts},
    {"buttons", buttons},
    {"choices", choices},
    {"entries", entries},
    {"settings", make<trial_settings_t>},
    {"facts", facts},
    {"files", make<trial_files_t>},
    {"tiles", make<trial_tiles_t>},
    {"tags", make<trial_tags_t>},
    {"tabs", make<tab_page_t>},
    {"dialogs", make<dialog_page_t>},
    {"colours", colors},
    {"drawings", drawings},
};

class gallery_t {
public:
    explicit gallery_t(extent_t size) : window_({.title = "Widgets", .size = size}) {
        auto names = column({.spacing = 2});
        for (size_t i = 0; i < std::size(pages); ++i) {
            names_.push_back(std::make_unique<button_t>(pages[i].name, group_, [this, i] { show(i); }));
            names->add(*names_.back());
        }
        window_.set_content(row({},
                                column({.border = 5, .panel = {.background = strip_grey}}, std::move(names)),
                                grow(scroll_area(place_))));
    }
    void show(size_t page) {
        names_[page]->set_on(true);
        posing.clear();
        place_.clear();
        place_.add(grow(pages[page].make()));
        posing_.start(100);
    }
    window_t& window() { return window_; }

private:
    ui_timer_t posing_{take_poses};
    radio_group_t group_;
    std::vector<std::unique_ptr<button_t>> names_;
    column_t place_{{.border = 15, .panel = {.background = page_grey}}};
    window_t window_;
};

void save(window_t& window, const string_t& path) {
    const extent_t size = window.place().extent();
    const picture_t picture(gdk_pixbuf_get_from_drawable(
        nullptr, gtk_widget_get_window(window.gtk()), nullptr, 0, 0, 0, 0, size.width, size.height));
    if (!picture.save_png(path))
        std::fprintf(stderr, "Can't write %s\n", path.c_str());
}

} // namespace

int main(int count, char** arguments) {
    string_t wanted;
    string_t folder;
    extent_t size = {900, 700};
    for (int i = 1; i + 1 < count; i += 2) {
        const char_view_t name = arguments[i];
        if (name == "--page")
            wanted = arguments[i + 1];
        else if (name == "--save")
            folder = arguments[i + 1];
        else if (name == "--size")
            std::sscanf(arguments[i + 1], "%dx%d", &size.width, &size.height);
    }

    log_set_file_path(folder + "/complaints.txt"); // of GTK
    log_set_switch(!folder.is_empty());
    log_set_threshold(5);
    gtk_thread_t ui;
    gallery_t gallery(size);
    gallery.window().on_close({&ui, &gtk_thread_t::quit});
    size_t next = 0;
    const auto show_next = [&] {
        while (next < std::size(pages) && !wanted.is_empty() && wanted != pages[next].name)
            ++next;
        if (next < std::size(pages))
            gallery.show(next);
    };
    show_next();
    gallery.window().show();

    // GTK draws in the meantime.
    ui_timer_t saving([&] {
        if (next >= std::size(pages)) // the end is under way
            return;
        save(gallery.window(), folder + "/" + pages[next++].name + ".png");
        show_next();
        if (next >= std::size(pages))
            ui.quit();
    });
    if (!folder.is_empty())
        saving.start(250);
    ui.run();
}
