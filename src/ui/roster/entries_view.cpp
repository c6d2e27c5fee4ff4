/*
 * Shows a list of entries as tiles and passes on what the user does with them. show() turns items
 * into rows with unique keys and carries over what an edit or a selection still needs; refresh()
 * then hands the keys to tiles_, which asks back by tile number through source(). Clicks and keys
 * go to actions_, while new names go to the contacts or, through send_name(), to the relay.
 * Presence, pictures and unanswered names are kept beside the rows and looked up for each tile.
 */
#include "ui/roster/entries_view.h"

#include <algorithm>

#include "base/files/file_system.h"
#include "base/system/clocks.h"
#include "roster/desktop_pictures.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

// Entries without a number are told apart by their address, so two with the same address get the
// same key here; show() separates them.
row_key_t key_of(const roster_item_t& item) {
    return item.item_id != 0 ? item.item_id : key_of_name(address_text(item));
}

string_t shown_name(const roster_item_t& item) {
    return item.name == "-" ? address_text(item) : display_text(item);
}

} // namespace

entries_view_t::entries_view_t(entry_place_t place, entry_actions_t& actions)
    : place_(place), actions_(actions), face_{entry_look_t::big_tiles, place},
      tiles_(face_.style(), source(), &actions.selection_) {
    actions_.views_.push_back(this);
    for (const entry_action_t& action : entry_actions())
        if (std::ranges::count(action.row_buttons, place_) != 0 && actions_.is_there(action, place_)) {
            // Both lists grow together, so place i in face_.buttons belongs to the action
            // buttons_[i]. tooltip() and click() rely on that.
            buttons_.push_back(&action);
            face_.buttons.push_back({action.drawing.name, 20, dark_grey});
        }
    add(grow(tiles_));
    tiles_.on_open([this](uint32_t tile) {
        if (tiles_.has_lost_chosen()) // Return was meant for another computer
            tiles_.select(tile);
        else
            open(tile);
    });
    tiles_.on_button({this, &entries_view_t::click});
    tiles_.on_tile_menu([this] {
        if (const auto at = tiles_.cursor_tile())
            actions_.show_menu(*this, entries_[*at].shown.item);
    });
    tiles_.on_delete([this] {
        const roster_items_t items = actions_.selected();
        if (!items.empty())
            actions_.run("kl.abook.item.menu.remove", *this, items.front());
    });
    tiles_.on_width([this] {
        // The limit is in lines, so the number of tiles depends on the columns: two lines are 8
        // tiles with four columns, but 6 with three.
        if (most_lines_ != 0)
            refresh();
    });
    if (place_ == entry_place_t::address_book || place_ == entry_place_t::contacts) {
        tiles_.on_edit({this, &entries_view_t::rename});
        tiles_.on_edit_canceled({this, &entries_view_t::refresh});
        tiles_.replace_input([](string_t typed) { // lists of names have them between two
            typed.replace_char_with_text(',', "");
            typed.replace_char_with_text(';', "");
            return typed;
        });
    }
}

entries_view_t::~entries_view_t() {
    // The constructor left a plain pointer to this view there, which must not outlive it.
    std::erase(actions_.views_, this);
}

// Tile n is always entries_[n], because refresh() hands over the keys from the front of entries_
// without gaps. Any change to entries_ therefore needs a refresh() before tiles are asked for
// again.
tile_source_t entries_view_t::source() {
    return {.paint = [this](cell_painter_t& to,
                            const tile_look_t& look) { face_.paint(to, look, content(look.tile)); },
            .name = {this, &entries_view_t::name},
            .spoken = {this, &entries_view_t::spoken},
            .name_place = [this](extent_t size) { return face_.parts(size).name; },
            .tooltip = {this, &entries_view_t::tooltip},
            .button_at = {this, &entries_view_t::button_at}};
}

// What shows

void entries_view_t::show(const roster_items_t& items, uint32_t look) {
    std::vector<shown_entry_t> entries;
    for (const roster_item_t& item : items)
        entries.push_back({item});
    show(std::move(entries), look);
}

void entries_view_t::show(std::vector<shown_entry_t> entries, uint32_t look) {
    // A number above 2 falls back to big tiles, so the cast yields no value outside the known
    // looks.
    const entry_look_t wanted = look <= 2 ? static_cast<entry_look_t>(look) : entry_look_t::big_tiles;
    if (wanted != face_.look) {
        face_.look = wanted;
        tiles_.set_style(face_.style());
    }
    std::unordered_set<row_key_t> keys;
    std::vector<entry_row_t> rows;
    for (shown_entry_t& entry : entries) {
        row_key_t key = key_of(entry.item);
        // Counts up to the next free key: if 7 comes twice, the second becomes 8, and a real 8
        // after that becomes 9.
        while (!keys.insert(key).second) // whatever a relay or a neighbour says
            ++key;
        rows.push_back({key, std::move(entry)});
    }
    // Somebody else has changed the list. Who is writing a name goes on, and what is selected is still meant.
    const std::optional<row_key_t> edited = tiles_.edited();
    std::vector<entry_row_t> absent;
    // Decides about a row that the new list lacks. The one being edited goes back in at its old
    // place, or at the end if the list is now shorter: place 5 in a list of 3 becomes 3. In an
    // address book, a marked row moves to absent, unless forget() has named it. Others are
    // dropped.
    const auto keep = [&](entry_row_t& row, size_t at) {
        if (keys.contains(row.key))
            return;
        if (row.key == edited) {
            row.is_gone = true;
            rows.insert(rows.begin() + static_cast<ptrdiff_t>(std::min(at, rows.size())), std::move(row));
        } else if (place_ == entry_place_t::address_book && tiles_.is_marked(row.key) &&
                   !gone_.contains(row.key))
            absent.push_back(std::move(row));
    };
    for (size_t i = 0; i < entries_.size(); ++i)
        keep(entries_[i], i);
    // Those missing before are tested again, so a selection outlasts several lists in a row. One
    // that is back in the new list leaves absent_, as its key is now in keys.
    for (entry_row_t& row : absent_)
        keep(row, 0);
    entries_ = std::move(rows);
    absent_ = std::move(absent);
    std::erase_if(pictures_, [&](const auto& known) { return !keys.contains(known.first); });
    // Makes picture() look at the file again at the next painting instead of waiting out its
    // second.
    for (auto& [key, file] : pictures_)
        file.checked_ms = 0;
    refresh();
    watch_states();
}

void entries_view_t::refresh() {
    const std::optional<row_key_t> edited = tiles_.edited();
    // A row kept only for its edit goes as soon as that edit is over.
    std::erase_if(entries_, [&](const entry_row_t& row) { return row.is_gone && row.key != edited; });
    std::vector<row_key_t> keys;
    size_t most = most_lines_ == 0 ? entries_.size() : size_t{most_lines_} * tiles_.columns();
    // The edited row must stay among the tiles even beyond the limit: with a limit of 8 and the
    // edited row at index 10, 11 are shown.
    for (size_t i = most; edited && i < entries_.size(); ++i) // others may have come before it
        if (entries_[i].key == edited)
            most = i + 1;
    for (const entry_row_t& row : entries_) {
        if (keys.size() == most)
            break;
        keys.push_back(row.key);
    }
    std::unordered_set<row_key_t> absent;
    for (const entry_row_t& row : absent_)
        absent.insert(row.key);
    tiles_.show(std::move(keys), absent);
    const callable_t<void()> more = more_;
    // Calls the handler only when has_more() differs from last time, in either direction. It runs
    // from a copy, so it may replace more_ meanwhile.
    if (std::exchange(had_more_, has_more()) != has_more() && more)
        more();
}

void entries_view_t::limit_lines(uint32_t most) {
    if (std::exchange(most_lines_, most) != most)
        refresh();
}

void entries_view_t::watch_states() {
    std::vector<uint32_t> ids;
    for (const entry_row_t& row : entries_)
        if (row.shown.item.cid != 0)
            ids.push_back(row.shown.item.cid);
    // Sorted, so that the same computers in another order don't start a new watch.
    std::ranges::sort(ids);
    if (ids == watched_)
        return;
    watched_ = ids;
    watch_ = actions_.frame.computers().states.watch(ids, [this](const online_states_t::found_t& found) {
        if (found == states_)
            return;
        states_ = found;
        tiles_.redraw();
    });
}

presence_t entries_view_t::state(const roster_item_t& item) const {
    if (item.cid == 0)
        return presence_t::not_monitored;
    const auto found = states_.find(item.cid);
    // A computer the watch hasn't reported on is unknown, which differs from one without a number,
    // which isn't watched at all.
    return found == states_.end() ? presence_t::unknown : found->second;
}

const picture_t& entries_view_t::picture(const entry_row_t& row) {
    if (row.shown.picture.is_set())
        return row.shown.picture;
    constexpr uint64_t fresh_ms = 1000; // a session may bring a new one, also in another window
    picture_file_t& known = pictures_[row.key];
    const uint64_t now = monotonic_ms();
    // Painting is frequent, so the file is looked at no more than once a second for each entry. It
    // is loaded again only if its path or time has changed; an empty path counts as time 0 and
    // gives an empty picture.
    if (now - known.checked_ms > fresh_ms) {
        const string_t path = picture_file(row.shown.item);
        const int64_t time = path.is_empty() ? 0 : file_mtime_us(path);
        if (path != known.path || time != known.time)
            known = {path.is_empty() ? picture_t() : load_picture(path), path, time};
        known.checked_ms = now;
    }
    return known.picture;
}

entry_face_t::content_t entries_view_t::content(uint32_t tile) {
    const entry_row_t& row = entries_[tile];
    return {.entry = row.shown,
            .name = name(tile),
            .picture = picture(row),
            .state = state(row.shown.item),
            .is_waking = actions_.is_waking(row.shown.item),
            .is_favorite =
                place_ == entry_place_t::contacts && actions_.contacts.is_favorite(row.shown.item)};
}

string_t entries_view_t::name(uint32_t tile) const {
    const entry_row_t& row = entries_[tile];
    // A name that was sent but not yet answered goes before the one in the row, so the old name
    // doesn't flash up in between.
    const auto draft = drafts_.find(row.key);
    return draft == drafts_.end() ? shown_name(row.shown.item) : draft->second;
}

string_t entries_view_t::spoken(uint32_t tile) const {
    const shown_entry_t& entry = entries_[tile].shown;
    string_t text = name(tile);
    const string_t address = address_text(entry.item);
    // The address is left out where it already serves as the name, and empty parts add no comma.
    for (const string_t& more : {text == address ? string_t() : address,
                                 entry.computer,
                                 entry.system,
                                 tr(state_text(state(entry.item)))})
        if (!more.is_empty())
            text += ", " + more;
    return text;
}

string_t entries_view_t::tooltip(uint32_t tile, point_t at) const {
    const roster_item_t& item = entries_[tile].shown.item;
    const entry_face_t::parts_t parts = face_.parts(tiles_.shown_size());
    // Star, state and buttons come first; anywhere else on the tile the address is told.
    if (parts.star.contains_point(at))
        return tr(actions_.contacts.is_favorite(item) ? "kl.abook.item.menu.favorite.remove"
                                                      : "kl.abook.item.menu.favorite.add");
    if (parts.state.contains_point(at))
        return tr(state_text(state(item)));
    for (size_t i = 0; i < parts.buttons.size(); ++i)
        if (parts.buttons[i].contains_point(at))
            return tr(buttons_[i]->text);
    return address_tooltip(item);
}

// What is done with them

std::optional<tile_button_t> entries_view_t::button_at(uint32_t /*tile*/, point_t at) const {
    const entry_face_t::parts_t parts = face_.parts(tiles_.shown_size());
    // A click on the star leaves the selection as it is.
    if (parts.star.contains_point(at))
        return tile_button_t{.place = parts.star, .selects = false};
    if (parts.more.contains_point(at))
        return tile_button_t{.place = parts.more};
    for (const rect_t& button : parts.buttons)
        if (button.contains_point(at))
            return tile_button_t{.place = button};
    return only_button(place_ == entry_place_t::suggestions);
}

void entries_view_t::click(uint32_t tile, point_t at) {
    // A copy, since the action may lead to a new list, which would replace the row while it is
    // still in use.
    const roster_item_t item = entries_[tile].shown.item;
    const entry_face_t::parts_t parts = face_.parts(tiles_.shown_size());
    for (size_t i = 0; i < parts.buttons.size(); ++i)
        if (parts.buttons[i].contains_point(at))
            return actions_.run(buttons_[i]->text, *this, item);
    if (parts.star.contains_point(at))
        actions_.run("kl.abook.item.menu.favorite.add", *this, item);
    else if (parts.more.contains_point(at))
        actions_.show_menu(*this, item);
    else
        open(tile);
}

void entries_view_t::open(uint32_t tile) {
    const roster_item_t item = entries_[tile].shown.item;
    // Without a handler of its own, the view connects. The handler is copied too, in case it is
    // replaced while it runs.
    const callable_t<void(const roster_item_t&)> opened = opened_;
    if (opened)
        opened(item);
    else
        actions_.run("kl.abook.item.menu.connect", *this, item);
}

roster_items_t entries_view_t::selected() const {
    roster_items_t items;
    for (const uint32_t tile : tiles_.selected())
        items.push_back(entries_[tile].shown.item);
    // Marked entries that the present list lacks belong to the selection as well, so an action
    // covers them; they come after the visible ones.
    for (const entry_row_t& row : absent_)
        if (tiles_.is_marked(row.key))
            items.push_back(row.shown.item);
    return items;
}

void entries_view_t::forget(const roster_items_t& items) {
    // Remembered until leave_book(), so that a later show() doesn't take these for selected
    // entries that are merely out of sight.
    for (const roster_item_t& item : items)
        gone_.insert(key_of(item));
    std::erase_if(absent_, [&](const entry_row_t& row) { return gone_.contains(row.key); });
    refresh();
}

void entries_view_t::leave_book() {
    // All of this is tied to keys, and another book may use the same numbers: a draft or a
    // forgotten key left here would hit the wrong entry.
    entries_.clear();
    absent_.clear();
    gone_.clear();
    drafts_.clear();
    refresh(); // nobody writes a name any more
    actions_.deselect_all();
}

void entries_view_t::go_to_start() {
    for (const entry_row_t& row : std::exchange(absent_, {}))
        tiles_.deselect(row.key); // else the cursor stays with it, and so behind all that is there now
    refresh();
    tiles_.go_to_start();
}

// Names

void entries_view_t::edit(const roster_item_t& item, const std::optional<string_t>& text) {
    const auto row = std::ranges::find(entries_, key_of(item), &entry_row_t::key);
    const auto tile = static_cast<uint32_t>(row - entries_.begin());
    // If the item isn't found, tile equals the number of entries and nothing happens. The same
    // goes for a row behind the line limit, which has no tile to edit.
    if (tile < tiles_.count())
        tiles_.edit(tile, text);
}

void entries_view_t::rename(uint32_t tile, const string_t& name) {
    // Copied, and is_new worked out, before refresh(): that may drop this very row if it was gone
    // and kept only for the edit, and then the tile number means another entry.
    const entry_row_t row = entries_[tile];
    // Who changes nothing keeps what others have made of it meanwhile.
    const bool is_new = name != tiles_.name_before() && name != this->name(tile);
    refresh();
    if (is_new && place_ == entry_place_t::contacts)
        actions_.contacts.rename(row.shown.item, name);
    else if (is_new)
        send_name(row, name);
}

void entries_view_t::send_name(const entry_row_t& row, const string_t& name) {
    address_books_t& books = actions_.frame.computers().books;
    // Shown from now on by name(), until the answer comes.
    drafts_[row.key] = name;
    roster_item_t item = row.shown.item;
    item.name = name;
    // While another book is, one of its entries may have the same number.
    const auto is_shown = [&books, book = books.current()] { return books.current() == book; };
    const auto done = [this, item, key = row.key, is_shown](const string_t& trouble) {
        // Only the draft this answer belongs to is dropped. If the user wrote "A" and then "B",
        // the answer to "A" leaves "B" showing.
        const auto draft = drafts_.find(key);
        if (draft != drafts_.end() && draft->second == item.name)
            drafts_.erase(draft);
        // Looked up by key again, because show() may have replaced the rows while the relay was
        // answering.
        const auto now = std::ranges::find(entries_, key, &entry_row_t::key);
        if (!trouble.is_empty())
            actions_.tell(trouble, [this, item, is_shown] {
                // After a refusal, the field opens again with the refused text, so it needn't be
                // typed anew; but not once another book is shown.
                if (is_shown())
                    edit(item, item.name);
            });
        else if (is_shown() && now != entries_.end())
            now->shown.item.name = item.name;
        tiles_.redraw();
    };
    books.update(item, actions_.while_there(done));
}

} // namespace app
