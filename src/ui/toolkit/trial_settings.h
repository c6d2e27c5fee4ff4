/*
 * Lays out one page with settings of many kinds, optionally with lengthened texts to show how the
 * layout copes with them. The controls are public members that the constructor places in rows and
 * a grid, while their captions and hints go through text(). Members are built in the order of
 * their declaration, so what the controls need stands above them.
 */
#pragma once

#include "ui/toolkit/button.h"
#include "ui/toolkit/choice_box.h"
#include "ui/toolkit/number_entry.h"
#include "ui/toolkit/popup.h"
#include "ui/toolkit/text_area.h"

namespace app {

// A page of settings with rows of every kind, as windows write them. For tests and the widget gallery only.
class trial_settings_t : public column_t {
public:
    explicit trial_settings_t(bool has_long_texts = false)
        : column_t(layout_t{.spacing = 10, .border = 15}), has_long_texts_(has_long_texts) {
        add(label(text("Connections"), heading),
            label(text("These settings hold for everybody who uses this computer."), wrapped),
            grid({.column_spacing = 10, .row_spacing = 10},
                 label(text("Name")),
                 grow(name),
                 label(text("Network port")),
                 port,
                 label(text("Language")),
                 language,
                 label(text("Folder")),
                 folder,
                 label(text("Greeting")),
                 greeting,
                 label(text("Frame")),
                 aligned(0, 0.5, frame)),
            password,
            start,
            row({.spacing = 20}, best, fast),
            row({.spacing = 10}, forget, help, filler()),
            row({.spacing = 10}, filler(), save, cancel));
        // Refuses a password with a space anywhere in it.
        password.accept_only(
            [](const string_t& written) { return written.find(" ") == string_t::not_found; });
    }

private:
    // Must stay above the controls: their initializers call text(), which reads it.
    const bool has_long_texts_;

    // Other languages need a third more.
    string_t text(const char* english) const {
        // Adds a third of the length plus one. "Name" gets 4 / 3 + 1 = 2 more characters and
        // becomes "Name m". The length is taken once, before the text grows. Every sixth added
        // character is a space, so that long texts can still wrap.
        string_t result = english;
        for (uint32_t length = result.length(), i = 0; has_long_texts_ && i < length / 3 + 1; ++i)
            result += i % 6 == 0 ? " " : "m";
        return result;
    }
    // Both radio options below refer to this group, so it has to exist before them.
    radio_group_t quality_;

public:
    entry_t name{{.hint = text("As others see it")}};
    number_entry_t port{{.least = 1024, .most = 65535, .unit = "TCP"}};
    choice_box_t language{{"English", "Deutsch", "Polski"}};
    choice_box_t folder{{"/home", "/tmp"}, nullptr, choice_box_t::kind_t::editable};
    text_area_t greeting{{.size = {-1, 50}}};
    color_choice_t frame{strong_blue, [](color_t) {}};
    entry_t password{{.caption = text("Password"), .can_be_cleared = true}};
    check_box_t start{text("Start with the desktop")};
    radio_option_t best{text("Best quality"), quality_};
    radio_option_t fast{text("Best speed"), quality_};
    button_t forget{text("Forget all passwords"), nullptr, {.size = {110, 30}}};
    text_link_t help{text("What is this?"), nullptr};
    button_t save{text("Save"), nullptr, filled(accept_green)};
    button_t cancel{text("Cancel"), nullptr, {.size = {110, 30}}};
};

} // namespace app
