#include "ui/main/first_page.h"

#include <algorithm>

#include "base/system/platform.h"
#include "base/system/version.h"
#include "ui/main/groups.h"
#include "ui/settings/pages.h"
#include "ui/toolkit/page_area.h"
#include "ui/toolkit/poster.h"
#include "ui/toolkit/program_icon.h"
#include "ui/toolkit/shield.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr int32_t column_width = 260;
constexpr color_t news_blue = rgb(47, 116, 233);
constexpr uint32_t message_channels[] = {0, 10, 11, 12, 13, 1, 20, 21, 22, 23}; // in this order

struct link_tile_t {
    color_t color;
    const char* drawing;
    string_t title;
    const char* text;
    const char* action = nullptr;
};

// A tile that leads somewhere, wherever one clicks it.
std::unique_ptr<widget_t> link_tile(const link_tile_t& tile, callable_t<void()> clicked) {
    constexpr text_style_t text = {.font = "DejaVu Sans Light 10", .color = white, .wraps = true};
    auto content =
        column({.spacing = 5,
                .border = 10,
                .size = single_tile,
                .panel = {.watermark = {tile.drawing, 55, {255, 255, 255, 38}}, .watermark_at = {140, 80}}},
               label(tile.title, {.font = "DejaVu Sans Bold 12", .color = white, .wraps = true}),
               label(tr(tile.text), text));
    if (tile.action) {
        text_style_t action = text;
        action.is_underlined = true;
        content->add(label(tr(tile.action), action));
    }
    auto poster = std::make_unique<poster_t>(std::move(content), std::move(clicked));
    poster->set_background(tile.color);
    return poster;
}

std::vector<shown_entry_t> first_of(const roster_items_t& items, size_t most) {
    std::vector<shown_entry_t> entries;
    for (size_t i = 0; i < std::min(most, items.size()); ++i)
        entries.push_back({items[i]});
    return entries;
}

string_array_t observed_keys() {
    string_array_t keys = own_address_keys();
    keys.append_all(
        {"kl.features.", "kl.roster.adv_view", "kl.ui.show_connect_group", "kl.vorlix.cur_version"});
    return keys;
}

} // namespace

first_page_t::first_page_t(page_frame_t& frame, contacts_t& contacts, callable_t<void()> call,
                           callable_t<void(uint32_t)> call_for, callable_t<void(const string_t&)> selected)
    : column_t({.panel = {.background = page_grey}}), frame_(frame),
      settings_(frame.application().surroundings().settings), contacts_(contacts),
      connect_group_(frame.application(), std::move(call), std::move(call_for)),
      password_(link_tile(
          {.color = group_color(settings_, "kl.ui.id_group.color"),
           .drawing = "padlock",
           .title = tr("kl.connect.share.set_passwd"),
           .text = "kl.connect.share.set_passwd.detail"},
          [&frame] { frame.show_page(main_page_kind_t::settings, settings_number::set_password); })),
      news_(link_tile({.color = news_blue,
                       .drawing = "star_filled",
                       .title = string_format(runtime_format(tr("kl.connect.feature.whats_new.title")),
                                              program_version().major, program_version().minor),
                       .text = "kl.connect.feature.whats_new.info",
                       .action = "kl.connect.feature.whats_new.action"},
                      [&frame] { frame.show_page(main_page_kind_t::welcome); })),
      left_column_({.size = {column_width, -1},
                    .panel = {.frame = line_grey, .top = false, .bottom = false, .left = false}}),
      dialogs_(row({}, left_column_,
                   grow(std::make_unique<page_area_t>(content_, [this] { actions_.deselect_all(); })))),
      actions_(frame, contacts, dialogs_),
      nearby_(
          "kl.abook.view.title.discovered", entry_place_t::nearby, 3,
          [this](size_t most) {
              std::vector<shown_entry_t> entries;
              for (const neighbour_t& found : frame_.computers().neighbours.list()) {
                  if (entries.size() < most)
                      entries.push_back(entry_of(found));
              }
              return entries;
          },
          actions_),
      favorites_(
          "kl.abook.view.title.favorites", entry_place_t::contacts, 4,
          [this](size_t most) { return first_of(contacts_.favorites(), most); }, actions_),
      recent_(
          "kl.abook.view.title.recent", entry_place_t::contacts, 4,
          [this](size_t most) { return first_of(contacts_.recent(), most); }, actions_),
      watch_(frame.computers().neighbours.watch({this, &first_page_t::show_neighbours})),
      port_(frame.application().surroundings().ui), observer_(settings_, observed_keys(), [this] {
          port_.post({this, &first_page_t::refresh});
      }) {
    if (settings_.is_on("kl.features.motd")) {
        for (const uint32_t channel : message_channels)
            messages_.push_back(std::make_unique<message_tile_t>(frame.application().messages(), channel));
    }
    actions_.on_select([this, selected = std::move(selected)] {
        const roster_items_t items = actions_.selected();
        if (is_asked_for() && items.size() == 1) // else the user may be writing another address
            selected(address_text(items.front()));
    });
    content_.add(tiles_, nearby_, favorites_, recent_);
    favorites_.set_visible(false);
    recent_.set_visible(false);
    add(grow(dialogs_));
    port_.open();
    refresh();
    show_neighbours();
}

first_page_t::~first_page_t() {
    port_.close();
}

void first_page_t::refresh() {
    place_own();
    own_->refresh();
    own_->set_visible(settings_.is_on("kl.features.accept"));
    status_->refresh();
    connect_group_.refresh();
    password_->set_visible(offers_password(settings_));
    show_neighbours();
}

// Address and status stand among the tiles, or in the column.
void first_page_t::place_own() {
    constexpr int32_t least_width = 760; // with the widest tile beside the column
    const bool has_column = !settings_.is_on("kl.roster.adv_view") && screen_size().width >= least_width;
    if (std::exchange(has_column_, has_column) == has_column)
        return;
    tiles_.clear();
    left_column_.clear();
    own_.reset();
    const auto place =
        has_column ? own_address_group_t::place_t::left_column : own_address_group_t::place_t::page;
    own_.emplace(frame_, place);
    const layout_t tile = {.spacing = 10, .border = 10, .size = single_tile, .panel = framed};
    status_.emplace(settings_, has_column ? layout_t{.spacing = 5, .border = 16} : tile);

    if (const picture_t logo = custom_picture("custom_logo"); has_column && logo.is_set())
        left_column_.add(row({.border = 5}, image(logo)));
    const auto add_own = [&](widget_t& widget) {
        has_column ? left_column_.add(widget) : tiles_.add(widget);
    };
    add_own(*own_);
    tiles_.add(connect_group_);
    add_own(*status_);
    tiles_.add(*password_, *news_);
    for (const auto& message : messages_)
        tiles_.add(*message);
    left_column_.set_visible(has_column);
}

void first_page_t::show_contacts() {
    favorites_.show(); // before it has a place, which the page would keep
    recent_.show();
    favorites_.set_visible(!contacts_.favorites().empty());
    recent_.set_visible(!contacts_.recent().empty());
}

void first_page_t::show_neighbours() {
    const neighbours_t& neighbours = frame_.computers().neighbours;
    nearby_.show();
    nearby_.set_visible(neighbours.is_on() && settings_.is_on("kl.features.discovery") &&
                        settings_.is_on("kl.features.connect"));
}

} // namespace app
