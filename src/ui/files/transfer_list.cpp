#include "ui/files/transfer_list.h"

#include <algorithm>

#include "ui/files/sizes.h"
#include "ui/toolkit/spoken.h"
#include "ui/toolkit/type_icons.h"

namespace app {

namespace {

using peer::transfer_t;
using kind_t = transfer_t::kind_t;
using state_t = transfer_t::state_t;

// At 96 dpi, from the corner of an item.
constexpr int32_t item_height = 80;
constexpr int32_t bar_height = 7;
constexpr rect_t icon_place = {{0, 13}, {56, 56}};
constexpr int32_t icon_size = 48, badge_size = 16, stack_shift = 4;
constexpr int32_t text_left = 61, line_height = 18;
constexpr const char* small_letters = "8"; // for what is long, such as "123.45 MiB / 678.90 MiB (18.2%)"
constexpr int32_t cross_size = 16, cross_room = 26;
constexpr int32_t rule_top = 74, rule_height = 2;

constexpr size_t most_items = 1000; // the other computer decides how many there are

constexpr color_t done_green = rgb(0x58, 0xC2, 0x68), rest_green = rgb(0x61, 0x7C, 0x65);
constexpr color_t done_red = rgb(0xEC, 0x1C, 0x24), rest_red = rgb(0x86, 0x52, 0x54);
constexpr color_t rule_color = rgb(0xA0, 0xA0, 0xA0);

string_t title_of(const transfer_t& transfer) {
    if (transfer.kind == kind_t::clipboard)
        return tr("kl.accept.file_from_clipboard");
    const string_t name = transfer.first ? shown_file_name(transfer.first->path) : string_t();
    if (transfer.first && transfer.files + transfer.folders <= 1)
        return transfer.last ? name + ", ..." : name;
    string_t title;
    const auto add = [&](uint32_t count, const char* one, const char* several) {
        if (count)
            title.append_separated(string_format(runtime_format(tr(count == 1 ? one : several)), count),
                                   ", ");
    };
    add(transfer.folders, "kl.file_op_info.title.folder", "kl.file_op_info.title.folders");
    add(transfer.files, "kl.file_op_info.title.file", "kl.file_op_info.title.files");
    const bool is_one_folder =
        transfer.first && transfer.last && transfer.last->path.starts_with(transfer.first->path + "/");
    return is_one_folder ? string_format("%s (%s)", name, title) : title;
}

string_t tooltip_of(const transfer_t& transfer) {
    const bool is_removed = transfer.kind == kind_t::remove;
    string_t text = tr(is_removed ? "kl.file_op_info.ttip.path" : "kl.file_op_info.ttip.dst_path");
    text += ": " + shown_file_name(transfer.destination) + "\n" + shown_file_name(transfer.first->path);
    if (transfer.last)
        text += "\n ... \n" + shown_file_name(transfer.last->path);
    string_t result;
    string_array_t parts;
    text.replace_char('\\', '/');
    string_split(text, parts, '/', false);
    for (const string_t& part : parts)
        result.append_separated(part, "\\");
    return result;
}

// Why it has ended, where that says more than how many have failed; else null.
const char* reason_of(const transfer_t& transfer) {
    const bool concerns_all = transfer.error == io_access_denied || transfer.error == io_disk_full ||
                              transfer.error == io_connection_lost;
    if (transfer.error == io_ok || transfer.error == io_unknown_error ||
        (transfer.failed_items != 0 && !concerns_all))
        return nullptr;
    return transfer.error == io_file_busy ? "kl.file_op_info.state.busy" : io_result_key(transfer.error);
}

// "1.00 MiB / 4.00 MiB (25.0%)", or of a deletion "1 / 4 (25.0%)".
string_t progress_of(const transfer_t& transfer, double part) {
    if (transfer.kind == kind_t::clipboard)
        return transfer.state == state_t::done ? "100%" : "";
    if (transfer.state == state_t::walking)
        return size_text(transfer.total_bytes);
    if (transfer.files + transfer.folders == 0) // it was refused
        return {};
    if (transfer.kind == kind_t::remove)
        return string_format(
            "%u / %u (%.1f%%)", transfer.done_items, transfer.files + transfer.folders, part * 100);
    if (transfer.state == state_t::done)
        return size_text(transfer.total_bytes);
    return string_format(
        "%s / %s (%.1f%%)", size_text(transfer.done_bytes), size_text(transfer.total_bytes), part * 100);
}

string_t state_of(const transfer_t& transfer) {
    const string_t name = tr(transfer.kind == kind_t::remove ? "kl.file_op_info.kind.delete"
                             : transfer.kind == kind_t::send ? "kl.file_op_info.kind.upload"
                                                             : "kl.file_op_info.kind.download");
    switch (transfer.state) {
    case state_t::walking:
        return tr("kl.file_op_info.state.waiting");
    case state_t::running: {
        if (transfer.kind == kind_t::remove)
            return tr("kl.file_op_info.state.deleting");
        const string_t how_far = transfer.kind == kind_t::clipboard
                                     ? string_format("%.2f%%", transfer.progress() * 100)
                                     : size_text(static_cast<uint64_t>(transfer.bytes_per_second())) + "/s";
        return string_format(
            runtime_format(tr(transfer.kind == kind_t::send ? "kl.file_op_info.state.uploading"
                                                            : "kl.file_op_info.state.downloading")),
            how_far);
    }
    case state_t::done:
        return string_format("%s (%s)", tr("kl.file_op_info.state.finished"), name);
    case state_t::cancelled:
        return string_format("%s (%s)", tr("kl.file_op_info.state.cancelled"), name);
    default:
        if (const char* const reason = reason_of(transfer))
            return tr(reason);
        const string_t failed = string_format(runtime_format(tr("kl.file_op_info.state.failed")), name);
        return transfer.failed_items ? string_format("%s: %u", failed, transfer.failed_items) : failed;
    }
}

} // namespace

transfer_list_t::transfer_list_t(callable_t<void(uint32_t)> closed)
    : closed_(std::move(closed)),
      view_({.size = {-1, item_height}, .background = white},
            {.paint = {this, &transfer_list_t::paint},
             .name = [this](uint32_t item) { return items_[item].title; },
             .spoken =
                 [this](uint32_t item) {
                     const item_t& said = items_[item];
                     const string_t how_far = said.progress.is_empty() ? string_t() : said.progress + ", ";
                     return said.title + ", " + how_far + said.state;
                 },
             .tooltip = [this](uint32_t item, point_t) { return items_[item].tooltip; },
             .button_at = [this](uint32_t, point_t at) { return only_button(is_on_cross(at)); }}) {
    add(grow(scroll_area(view_)));
    view_.on_button([this](uint32_t item, point_t) { close(item); });
    if (closed_)
        view_.on_delete([this] {
            const std::vector<uint32_t> selected = view_.selected();
            for (auto item = selected.rbegin(); item != selected.rend(); ++item)
                close(*item);
        });
}

void transfer_list_t::begin() {
    for (item_t& item : items_)
        item.is_known = false;
    gone_.clear();
}

void transfer_list_t::show(const transfer_t& transfer) {
    if (gone_.contains(transfer.id))
        return;
    const auto found = std::ranges::find_if(
        items_, [&](const item_t& item) { return item.is_known && item.id == transfer.id; });
    if (found == items_.end()) {
        if (items_.size() == most_items) {
            const auto old = std::ranges::find_if(items_, &item_t::is_over);
            items_.erase(old == items_.end() ? items_.begin() : old);
        }
        items_.push_back({.key = ++last_key_, .id = transfer.id});
        update(items_.back(), transfer);
        announce_end(items_.back());
        show_items();
        return view_.select(view_.count() - 1); // somebody wants to see what he has begun
    }
    const bool was_over = found->is_over;
    update(*found, transfer);
    if (!was_over)
        announce_end(*found);
    view_.redraw_tile(static_cast<uint32_t>(found - items_.begin()));
}

void transfer_list_t::announce_end(const item_t& item) const {
    if (item.is_over)
        announce(*this, item.title + ", " + item.state);
}

void transfer_list_t::show_items() {
    std::vector<row_key_t> keys;
    for (const item_t& item : items_)
        keys.push_back(item.key);
    view_.show(std::move(keys));
}

void transfer_list_t::close(uint32_t item) {
    const uint32_t id = items_[item].id;
    const bool is_known = items_[item].is_known;
    items_.erase(items_.begin() + item);
    show_items();
    if (!is_known)
        return;
    gone_.insert(id);
    closed_(id);
}

void transfer_list_t::update(item_t& item, const transfer_t& transfer) {
    const bool has_begun = transfer.done_bytes != 0 || transfer.done_items != 0;
    item.part = transfer.state == state_t::done    ? 1
                : transfer.is_over() && !has_begun ? 0
                                                   : transfer.progress();
    item.is_over = transfer.is_over();
    item.has_failures = transfer.state == state_t::failed && transfer.error == io_ok;
    if (!item.badge)
        item.badge = transfer.kind == kind_t::remove ? "cross"
                     : transfer.kind == kind_t::send ? "upload"
                                                     : "download";
    if (transfer.first && (!item.icon.is_set() || item.has_several != transfer.last.has_value())) {
        item.has_several = transfer.last.has_value();
        item.icon = item.has_several ? text_file_icon(icon_size) : file_type_icon(*transfer.first, icon_size);
    }
    if (transfer.state == state_t::none || transfer.state == state_t::asking)
        return;
    item.title = title_of(transfer);
    if (transfer.first && transfer.kind != kind_t::clipboard)
        item.tooltip = tooltip_of(transfer);
    item.progress = progress_of(transfer, item.part);
    item.state = state_of(transfer);
}

bool transfer_list_t::is_on_cross(point_t at) const {
    return closed_ && at.x >= width_ - cross_room && at.y < icon_place.top + line_height;
}

void transfer_list_t::paint(cell_painter_t& to, const tile_look_t& look) const {
    const item_t& item = items_[look.tile];
    const int32_t width = width_ = to.size().width;
    const auto done = static_cast<int32_t>(item.part * width);
    to.fill({0, 0, width, bar_height}, item.has_failures ? rest_red : rest_green);
    to.fill({0, 0, done, bar_height}, item.has_failures ? done_red : done_green);

    const point_t corner = icon_place.top_left() + point_t{(icon_place.width() - icon_size) / 2,
                                                           (icon_place.height() - icon_size) / 2};
    for (const int32_t shift : {stack_shift, 0, -stack_shift})
        if (!shift || item.has_several)
            to.draw(item.icon, {corner + point_t{shift, -shift}, {icon_size, icon_size}});
    to.draw(
        drawing_t{item.badge, badge_size, item.badge == std::string_view("cross") ? alert_red : dark_grey},
        {icon_place.left + (icon_place.width() - badge_size) / 2, icon_place.bottom - badge_size});

    const auto lines = [width](int32_t first, int32_t last) {
        constexpr int32_t step = line_height + 1;
        return rect_t{
            text_left, icon_place.top + first * step, width, icon_place.top + last * step + line_height};
    };
    rect_t title = lines(0, 0);
    if (closed_) {
        title.right -= cross_room;
        const point_t cross = {title.right + (cross_room - cross_size) / 2,
                               title.top + (line_height - cross_size) / 2};
        const bool is_over = look.pointer && is_on_cross(*look.pointer);
        to.draw(drawing_t{"cross", cross_size, is_over ? alert_red : disabled_grey}, cross);
    }
    to.write(item.title, title, {.is_bold = true});
    const auto fits = [&](const string_t& text) { return to.text_width(text) <= width - text_left; };
    // A long reason takes the place of how far it has come, which the bar shows, too.
    const bool is_long = item.is_over && !fits(item.state);
    if (!is_long)
        to.write(item.progress, lines(1, 1), {.font = fits(item.progress) ? "" : small_letters});
    // Words leave a part of the first line free.
    const bool is_longest = to.text_width(item.state) > (width - text_left) * 17 / 10;
    to.write(
        item.state, lines(is_long ? 1 : 2, 2), {.font = is_longest ? small_letters : "", .wraps = is_long});
    to.fill({0, rule_top, width, rule_top + rule_height}, rule_color);
}

} // namespace app
