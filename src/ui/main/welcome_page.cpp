#include "ui/main/welcome_page.h"

#include "base/system/version.h"
#include "ui/main/groups.h"
#include "ui/main/own_address.h"
#include "ui/settings/pages.h"
#include "ui/toolkit/button.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr int32_t tile_width = 340, picture_height = 130, drawing_size = 72;
constexpr extent_t button_size = {170, 34};
constexpr tile_box_layout_t centered_row = {.spacing = 40, .is_centered = true};
constexpr text_style_t description = {.font = "DejaVu Sans Light 12", .wraps = true};
constexpr text_style_t centered_text = {.font = "DejaVu Sans Light 12", .wraps = true, .align = 0.5};

std::unique_ptr<widget_t> picture(const char* drawing, color_t color) {
    return column({.size = {-1, picture_height}, .panel = {.background = white, .frame = frame_grey}},
                  grow(centered(image({drawing, drawing_size, color}))));
}

std::unique_ptr<widget_t> feature(const char* drawing, const char* name) {
    const string_t key = string_format("kl.welcome.v6.%s", name);
    return column({.spacing = 5, .size = {tile_width, -1}},
                  picture(drawing, strong_blue),
                  label(tr(key), {.font = "DejaVu Sans Bold 14", .wraps = true}),
                  label(tr(key + ".2nd"), description));
}

std::unique_ptr<widget_t> step(const char* drawing, const char* name, const char* text,
                               callable_t<void()> taken) {
    return column({.spacing = 10, .size = {tile_width, -1}},
                  centered(image({drawing, drawing_size, dark_grey})),
                  centered(button(tr(name), std::move(taken), filled(quiet_grey, button_size, black))),
                  label(tr(text), centered_text));
}

} // namespace

welcome_page_t::welcome_page_t(page_frame_t& frame)
    : page_t(tr("kl.welcome.title"), {"star_filled"}, {.panel = {.background = calm_blue}}),
      application_(frame.application()), own_address_(frame, own_address_group_t::place_t::page),
      alias_(step("contact", "kl.inst.alias.set", "kl.inst.alias.description1",
                  [&frame] { frame.show_page(main_page_kind_t::alias); })),
      port_(application_.surroundings().ui),
      observer_(application_.surroundings().settings,
                string_array_t{"kl.vorlix.alias", "kl.vorlix.boot_addrs"}, [this] {
                    port_.post({this, &welcome_page_t::show_offers});
                }) {
    const version_t& version = program_version();
    auto start = column({.spacing = 20, .size = {tile_width, -1}},
                        label(tr("kl.welcome.v5.much_more"), centered_text),
                        centered(button(
                            tr("kl.welcome.start"),
                            [&frame] { frame.close_page(main_page_kind_t::welcome); },
                            filled(rgb(236, 28, 36), button_size))));
    auto password = step("shield", "kl.welcome.password", "kl.welcome.password.2nd", [&frame] {
        frame.show_page(main_page_kind_t::settings, settings_number::set_password);
    });
    password->set_visible(offers_password(application_.surroundings().settings));
    add(grow(scroll_area(column(
        {.spacing = 18, .border = 10, .panel = {.background = calm_blue}},
        filler(),
        centered(label(string_format("%S %u.%u", tr("kl.welcome.longtitle"), version.major, version.minor),
                       {.font = "DejaVu Sans Bold 30"})),
        centered(own_address_),
        std::make_unique<tile_box_t>(
            centered_row, feature("recordings", "recording"), feature("wake", "wake_on_lan")),
        std::make_unique<tile_box_t>(centered_row,
                                     feature("policies", "group_policies"),
                                     feature("two_factor", "two_factor_auth"),
                                     feature("phone_book", "android_abook")),
        std::make_unique<tile_box_t>(centered_row, *alias_, std::move(start), std::move(password)),
        filler()))));
    port_.open();
    show_offers();
}

void welcome_page_t::show_offers() {
    alias_->set_visible(offers_alias(application_));
}

} // namespace app
