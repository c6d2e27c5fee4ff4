/*
 * Keeps one text in a group of entry fields and offers, below the one in use, the known and nearby
 * computers that fit it. A keystroke goes through on_typed() to set_text(), which copies it to the
 * other fields, then to open() and find(), which rebuild the rows. Up and Down move chosen_ over
 * them, and enter() calls the chosen row or else the typed text. News of neighbours adds rows at
 * the end, so that chosen_ still means the same one.
 */
#include "ui/main/address_fields.h"

#include <algorithm>

#include "base/system/clocks.h"
#include "base/text/caseless.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "base/text/views.h"
#include "ui/main/contact_section.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

// Ten known computers leave one place for a neighbour. The two fixed rows are the buttons below,
// counted even when one is hidden.
constexpr size_t most_known = 10, most_found = 11;
constexpr int32_t fixed_rows = 2;
constexpr button_style_t row_style = {.has_outline = false, .align = 0, .border = 8};

} // namespace

// watch_ is the last member: it is built after the popup and rows that on_neighbours() uses, and
// destroyed before them.
address_fields_t::address_fields_t(page_frame_t& frame, contacts_t& contacts, dialog_host_t& dialogs,
                                   calls_t calls)
    : calls_(std::move(calls)), actions_(frame, contacts, dialogs),
      book_(
          tr("kl.abook.title"),
          [this] {
              popup_.hide();
              actions_.frame.show_page(main_page_kind_t::address_book);
          },
          row_style),
      close_session_(
          tr("kl.menu.close_session"),
          [this] {
              popup_.hide();
              calls_.close_session();
          },
          row_style),
      popup_(column({.border = 1, .panel = framed}, view_, book_, close_session_)),
      watch_(frame.computers().neighbours.watch({this, &address_fields_t::on_neighbours})) {
    book_.set_visible(offers_address_book(frame));
    view_.on_open({this, &address_fields_t::call_other});
}

void address_fields_t::add(entry_t& field, const widget_t& group) {
    fields_.push_back({&field, &group});
    field.on_change([this, &field] { on_typed(field); });
    field.on_click([this, &field] { open(field); });
    field.on_step([this, &field](int32_t by) { step(field, by); });
    field.on_escape([this] { popup_.hide(); });
    field.on_enter({this, &address_fields_t::enter});
}

const string_t& address_fields_t::take() {
    // Text that an input method still holds may come in here through on_typed(), which sets
    // typed_ms_ and opens the popup; so both are undone afterwards.
    for (const field_t& field : fields_)
        field.entry->finish_input();
    typed_ms_.reset();
    popup_.hide();
    return text_;
}

void address_fields_t::set_text(const string_t& text) {
    if (text == text_)
        return;
    // This comes before the fields change: on_typed() then finds equal texts and stops.
    text_ = text;
    for (const field_t& field : fields_) {
        if (field.entry->text() != text_)
            field.entry->set_text(text_);
        field.entry->set_frame_color(frame_grey);
    }
}

bool address_fields_t::is_being_typed() const {
    constexpr uint64_t pause_ms = 60000;
    return typed_ms_ && !text_.is_empty() && monotonic_ms() < *typed_ms_ + pause_ms;
}

void address_fields_t::on_typed(const entry_t& field) {
    if (field.text() == text_) // by set_text(): nobody is writing there
        return;
    set_text(field.text());
    typed_ms_ = monotonic_ms();
    open(field);
}

void address_fields_t::open(const entry_t& field) {
    // The field must have been given to add(). With 400 below the group, 400 / 38 - 2 leaves 8
    // rows; with little room it stays at 3.
    const widget_t& group = *std::ranges::find(fields_, &field, &field_t::entry)->group;
    constexpr int32_t row_height = 38;
    room_ = static_cast<size_t>(std::max(3, field_popup_t::room_under(group) / row_height - fixed_rows));
    find();
    popup_.show_under(field, group);
}

void address_fields_t::step(const entry_t& field, int32_t by) {
    if (!is_open())
        return by > 0 ? open(field) : void();
    // No choice counts as -1, so Down leads to row 0. With three rows, Down on row 2 stays there;
    // Up on row 0 gives up the choice, and Return means the typed text again.
    const int64_t next = (chosen_ ? int64_t{*chosen_} : -1) + by;
    chosen_.reset();
    if (next < 0 || found_.empty())
        return actions_.deselect_all();
    chosen_ = static_cast<uint32_t>(std::min(next, std::ssize(found_) - 1));
    view_.select(*chosen_);
}

void address_fields_t::enter() {
    if (is_open() && chosen_)
        return call_other(roster_item_t(found_[*chosen_].item));
    calls_.call();
}

void address_fields_t::call_other(const roster_item_t& item) {
    popup_.hide();
    calls_.call_other(address_text(item));
}

void address_fields_t::find() {
    found_.clear();
    chosen_.reset();
    actions_.deselect_all();
    // IDs are typed as one reads them, in groups. Names have blanks, too.
    for (const string_t& wanted : {string_t(utf8_plain(text_)), string_t(view_trim(text_))}) {
        // The second spelling is tried if the first finds nothing. With an empty text wanted_
        // keeps the previous search, so on_neighbours() has to look at text_ itself.
        if (!found_.empty() || wanted.is_empty())
            break;
        wanted_ = wanted;
        for (const roster_item_t& item : actions_.contacts.search(wanted_, std::min(most_known, room_)))
            found_.push_back({item});
        add_neighbours();
    }
    show();
}

void address_fields_t::add_neighbours() {
    const string_t wanted = caseless(wanted_);
    roster_index_t known;
    for (const shown_entry_t& entry : found_)
        known.add(entry.item);
    for (const neighbour_t& neighbour : actions_.frame.computers().neighbours.list()) {
        const string_t about = caseless(string_format("%u\n%S\n%S\n%S",
                                                      neighbour.item.cid,
                                                      neighbour.item.alias,
                                                      neighbour.item.name,
                                                      neighbour.computer));
        // known.add() refuses what is listed already, so a contact that is also nearby gets one
        // row. If 8 contacts fill a room for 8, no neighbour is added.
        if (found_.size() < std::min(most_found, room_) && about.find(wanted) != string_t::not_found &&
            known.add(neighbour.item))
            found_.push_back(entry_of(neighbour));
    }
}

void address_fields_t::on_neighbours() {
    if (!is_open() || utf8_plain(text_).empty())
        return;
    add_neighbours(); // who has gone stays: else the next click would meet another row
    show();
}

void address_fields_t::show() {
    view_.show(found_, static_cast<uint32_t>(entry_look_t::rows));
    view_.set_visible(!found_.empty());
    close_session_.set_visible(calls_.has_session());
}

} // namespace app
