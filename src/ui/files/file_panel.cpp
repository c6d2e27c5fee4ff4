/*
 * Shows one folder of a file system as a sorted list, with a field for the path, buttons for the
 * way back, up and home, and a menu for what is done with the files. A way to a folder begins in
 * open or open_place and ends in on_opened, which asks for the content; on_news takes that into
 * rows_, and show_rows brings the list up to date. Answers can come late, so choices_ counts what
 * the user has chosen, and wanted_ holds the name of a row to select once it is there. Copying and
 * deleting are left to callbacks, and errors wait while a name is being written.
 */
#include "ui/files/file_panel.h"

#include <algorithm>

#include "base/files/paths.h"
#include "ui/files/properties_panel.h"
#include "ui/files/sizes.h"
#include "ui/toolkit/field_name.h"
#include "ui/toolkit/shortcuts.h"
#include "ui/toolkit/texts.h"
#include "ui/toolkit/type_icons.h"

namespace app {

namespace {

using transfers_t = file_panel_style_t::transfers_t;

constexpr int32_t row_icon = 16;
constexpr uint64_t long_date = 1'798'668'000'000'000; // a Wednesday at the end of December, before midnight

icon_button_style_t way(const char* name) {
    return {.drawing = {name, 22, color_t::grey(128, 255)}, .hovered = dark_grey, .pressed = strong_blue};
}

// The widest texts are samples for the width of a column: 1023 << 10 is 1047552 bytes, a size with
// many digits, and long_date has a long weekday and month.
list_style_t columns() {
    return {.columns = {{.title = tr("kl.file_browser.sort_header_file_name"), .grows = true},
                        {.title = tr("kl.file_browser.sort_header_file_size"),
                         .is_number = true,
                         .widest = size_text(1023 << 10)},
                        {.title = tr("kl.file_browser.sort_header_last_modified_date"),
                         .widest = format_file_time(long_date),
                         .needs_width = 450}},
            .has_titles = true,
            .selects_many = true};
}

// "b", where b/c lies in the folder; "" where it doesn't.
string_t name_on_the_way(const string_t& folder, const string_t& path) {
    // The slash at the end keeps "/home/a" from matching "/home/ab/c"; the root has one already.
    // For the folder "/home" and the path "/home/a/b", the rest is "a/b" and the result "a". A
    // rest without a slash is returned whole.
    const string_t base = folder.ends_with("/") ? folder : folder + "/";
    if (!path.starts_with(base))
        return {};
    const char_view_t rest = path.view().substr(base.length());
    return rest.substr(0, rest.find('/'));
}

// "/a/b" gives "/a", and "/a" gives "/", as at least one character is kept. "/" itself and a name
// without a slash give "", which ends the climb in open.
string_t folder_above(const string_t& path) { // "" where there is none
    const size_t slash = path.view().rfind('/');
    return slash == char_view_t::npos || path == "/" ? char_view_t()
                                                     : path.view().substr(0, std::max<size_t>(slash, 1));
}

} // namespace

// The list asks for texts and pictures by row number and gets them from rows_. So after each
// change of rows_ it must be given the new keys, which show_rows does; otherwise a number could
// mean another file, or none.
file_panel_t::file_panel_t(const config_store_t& settings, file_system_t& files,
                           const file_panel_style_t& style)
    : settings_(settings), files_(files), style_(style),
      back_(way("arrow_left"), {this, &file_panel_t::go_back}),
      up_(way("arrow_up"), [this] { open_place(file_place_t::parent); }),
      home_(way("house"), [this] { open_place(file_place_t::home); }),
      refresh_(way("refresh"), [this] { open(written_path()); }),
      path_(
          {}, [this] { open(written_path()); }, choice_box_t::kind_t::editable),
      list_(columns(),
            {.text = {this, &file_panel_t::text},
             .picture =
                 [this](uint32_t row) {
                     return rows_[row].is_file() ? file_type_icon(rows_[row].info, row_icon)
                                                 : folder_icon(row_icon);
                 },
             .is_editable = [this](uint32_t row) { return rows_[row].key != folder_rows_t::parent_key; }}),
      menu_(menu_items()),
      dialogs_(std::make_unique<shortcut_area_t>(
          column({.spacing = 5}, row({}, back_, up_, home_, refresh_, gap({5, 0}), grow(path_)), grow(list_)),
          std::vector<shortcut_t>{{"BackSpace", [this] { open_place(file_place_t::parent); }},
                                  {"<Alt>Left", {this, &file_panel_t::go_back}},
                                  {"F5", [this] { open(written_path()); }}})) {
    add(grow(dialogs_));
    back_.set_enabled(false);
    path_.on_enter([this] { open(written_path()); });
    dialogs_.on_close([this] {
        if (is_asked_for())
            list_.grab_focus();
    });
    list_.show_order(0, false);
    list_.on_title({this, &file_panel_t::sort});
    list_.on_open({this, &file_panel_t::open_row});
    // Opening the menu counts as a choice, so that a late answer doesn't select another file while
    // the menu is open for this one.
    list_.on_menu([this] {
        note_choice();
        menu_.show_for(list_);
    });
    // The list also reports a selection that show_rows makes. That one isn't the user's and must
    // not count as his choice.
    list_.on_select([this] {
        if (!is_showing_)
            note_choice();
    });
    list_.on_edit({this, &file_panel_t::end_edit});
    // Takes away the row of a folder that was about to be named. When a file was being renamed
    // there is no such row, and nothing is lost.
    list_.on_edit_canceled([this] {
        refused_.clear();
        rows_.show_new({});
        show_rows();
    });
    if (style_.transfers != transfers_t::none) {
        const bool is_here = style_.transfers == transfers_t::upload;
        name_field(list_, tr(is_here ? "kl.file_manager.this_device" : "kl.file_manager.remote_device"));
        // The key does nothing when just the parent row is selected, as that is not a file.
        list_.on_delete([this] {
            if (delete_asked_ && !selected_files().empty())
                delete_asked_();
        });
    }
}

file_panel_t::~file_panel_t() = default;

// --- The way to a folder

void file_panel_t::show(const string_t& folder, const file_order_t& order) {
    // An error of the former place may still be waiting to be shown, or its dialog may be open.
    // Neither belongs to the folder that comes now.
    next_look_.stop();
    if (dialogs_.has_dialog())
        dialogs_.close_dialog();
    rows_.sort(order);
    // The columns of the list count from 0, those of the order from file_order_t::name, hence the
    // difference here and the sum in sort.
    list_.show_order(order.column - file_order_t::name, order.is_descending);
    if (folder.is_empty())
        open_place(file_place_t::home, way_t::home);
    else
        open(folder, way_t::again);
}

// With way_t::again, a folder that has gone is replaced by the nearest one above it: "/a/b" fails,
// then "/a", then "/", and at last home is tried. In the other ways a failure goes straight to
// on_opened and is shown.
void file_panel_t::open(const string_t& path, way_t way) {
    // Kept to see in on_opened whether the user has selected something since he asked for the
    // folder.
    opening_choice_ = choices_;
    opening_ = files_.open(path, [this, way, path](io_result_t result, const string_t& folder) {
        if (result == io_ok || way != way_t::again)
            return on_opened(way, result, folder);
        // The nearest one that is still there.
        const string_t above = folder_above(path);
        above.is_empty() ? open_place(file_place_t::home, way_t::home) : open(above, way_t::again);
    });
}

void file_panel_t::open_place(file_place_t place, way_t way) {
    opening_choice_ = choices_;
    opening_ = files_.open_place(
        place, [this, way](io_result_t result, const string_t& folder) { on_opened(way, result, folder); });
}

void file_panel_t::on_opened(way_t way, io_result_t result, const string_t& folder) {
    if (result != io_ok) {
        show_path();
        // After a failure, the folder named in the answer is the one that files_ has open. If it
        // isn't folder_, the rows on the screen belong to another folder than the one files_ would
        // work in, so both are brought together again before the error shows.
        const bool is_elsewhere = folder != folder_ && !folder_.is_empty();
        if (is_elsewhere && way == way_t::home) // neither opens: it would go on for ever
            clear_rows();
        else if (is_elsewhere) // one that was overtaken is open there now
            open(folder_, way_t::again);
        return show_error(result);
    }
    // A refresh comes back with the same folder. Then the history and the rows stay, and the
    // content is just listed anew.
    if (folder != folder_) {
        const string_t before = std::exchange(folder_, folder);
        // A way back isn't noted. Otherwise, going back from /b to /a would note /b, and the next
        // step back would lead to /b again, to and fro.
        if (!before.is_empty() && way != way_t::back)
            history_.push_back(before);
        // New folders go to the front; one that is known keeps its place, so no path is offered
        // twice.
        if (std::ranges::find(paths_, folder) == paths_.end())
            paths_.insert(paths_.begin(), folder);
        clear_rows();
        // After the way up from /a/b/c to /a, the row "b" is to be selected, so that he sees where
        // he came from. If he has chosen something since, that stays.
        wanted_ = opening_choice_ == choices_ ? name_on_the_way(folder, before) : string_t();
    }
    rows_.list_again();
    rows_.show_parent(shows_parent());
    show_rows();
    back_.set_enabled(!history_.empty());
    show_path();
    list();
    if (place_changed_)
        place_changed_();
}

void file_panel_t::go_back() {
    if (history_.empty())
        return;
    const string_t path = history_.back();
    // The entry is gone before the answer comes. If the folder can't be opened, the next step back
    // therefore tries the one before it and doesn't fail at the same place again.
    history_.pop_back();
    back_.set_enabled(!history_.empty());
    open(path, way_t::back);
}

// The field shows paths as shown_file_name writes them, which may differ from the real ones. A
// chosen entry is therefore looked up in paths_ by its number, and only what was typed is taken as
// it stands.
string_t file_panel_t::written_path() const {
    const std::optional<uint32_t> chosen = path_.chosen();
    return chosen ? paths_.at(*chosen) : path_.text();
}

void file_panel_t::show_path() {
    string_array_t shown;
    for (const string_t& path : paths_)
        shown.push(shown_file_name(path));
    // The texts must have the same order as paths_, because written_path uses the number of the
    // chosen text there.
    path_.set_texts(shown);
    const auto open = std::ranges::find(paths_, folder_);
    if (open != paths_.end())
        path_.choose(static_cast<uint32_t>(open - paths_.begin()));
}

// --- What is in it

bool file_panel_t::shows_parent() const {
    // The row is left out before a folder is open, and where the setting says so. Without the
    // setting it is shown.
    return !folder_.is_empty() && settings_.read_bool("kl.files.enable_parent_folder").value_or(true);
}

void file_panel_t::clear_rows() {
    rows_.clear(shows_parent());
    show_rows();
}

void file_panel_t::list() {
    listing_ = files_.list(style_.pattern, {this, &file_panel_t::on_news});
}

void file_panel_t::on_news(const folder_news_t& news) {
    rows_.take(news);
    show_rows();
    if (news.result == io_ok || news.result == io_async_operation) {
        // Only io_ok ends a failure. io_async_operation brings rows, too, but leaves the mark as
        // it was.
        has_failed_ = has_failed_ && news.result != io_ok;
        return;
    }
    // It has gone, or its computer has. Both may come back.
    if (news.result != io_access_denied && !std::exchange(has_failed_, true))
        return open(folder_, way_t::again);
    // A denied access comes here at once, other failures when they follow one another without an
    // io_ok in between. Without that limit, a folder that can be opened but not listed would be
    // opened again and again.
    clear_rows();
    show_error(news.result);
}

void file_panel_t::show_rows() {
    // While this is set, a selection reported by the list isn't taken for the user's. The old
    // value is put back at the end, so a call within a call doesn't clear it too early.
    const bool was_showing = std::exchange(is_showing_, true);
    list_.show(rows_.keys());
    // The name is kept until its row has come, as the content may arrive in parts. Once selected
    // it is forgotten, or later news would pull the selection back to it.
    const std::optional<uint32_t> wanted = wanted_.is_empty() ? std::nullopt : rows_.find(wanted_);
    if (wanted) {
        wanted_.clear();
        list_.select(*wanted);
    }
    is_showing_ = was_showing;
}

// The other computer may answer after that: what is selected for him then would be copied or deleted in place
// of what he means.
void file_panel_t::note_choice() {
    wanted_.clear();
    // Whoever asks for something keeps the number and compares it when the answer is there. Asked
    // at 4 and answered at 5 means that he has chosen in between, and the answer selects nothing.
    ++choices_;
}

// The choice is the value of choices_ when the change was asked for. The rows are shown in either
// case, since the caller may have changed them.
void file_panel_t::select_soon(const string_t& name, uint32_t choice) {
    if (choice == choices_)
        wanted_ = name;
    show_rows();
}

void file_panel_t::sort(uint32_t column) {
    const auto wanted = static_cast<file_order_t::column_t>(column + file_order_t::name);
    // A click on the title that already sorts upwards turns the order round; any other click sorts
    // upwards. From name ascending, the name's title gives descending, and the size's title gives
    // size ascending.
    rows_.sort({wanted, wanted == order().column && !order().is_descending});
    list_.show_order(column, order().is_descending);
    show_rows();
    if (place_changed_)
        place_changed_();
}

string_t file_panel_t::text(uint32_t row, uint32_t column) const {
    const row_t& shown = rows_[row];
    const peer::file_info_t& info = shown.info;
    if (column == 0)
        return shown.name;
    // A size or time that wasn't sent leaves the cell empty, where the bare number would look like
    // a real value.
    if (column == 1)
        return info.present & info.has_size ? size_text(info.size) : string_t();
    return info.present & info.has_mtime ? format_file_time(info.mtime) : string_t();
}

// --- What is done with it

std::vector<uint32_t> file_panel_t::selected_files() const {
    // The rows of the parent folder and of a folder not yet made can be selected in the list, but
    // nothing can be copied, deleted or renamed there, so they are dropped here for all callers.
    std::vector<uint32_t> rows = list_.selected();
    std::erase_if(rows, [this](uint32_t row) { return !rows_[row].is_file(); });
    return rows;
}

array_t<string_t> file_panel_t::selected() const {
    array_t<string_t> names;
    for (const uint32_t row : selected_files())
        names.push(rows_[row].info.path);
    return names;
}

// The order matters to those who use the keys, and the page's test counts on it: with one file
// selected, "Rename" comes first and the upload or download second. The conditions are functions,
// as they depend on what is selected at the time.
std::vector<menu_item_t> file_panel_t::menu_items() {
    const auto has_selected = [this] { return !selected_files().empty(); };
    // front needs a selected file; the item is there for exactly one, so there is one to take.
    std::vector<menu_item_t> items = {{.text = tr("kl.file_browser.menu.rename"),
                                       .drawing = {"rename"},
                                       .chosen = [this] { list_.edit(selected_files().front()); },
                                       .is_visible = [this] { return selected_files().size() == 1; }}};
    if (style_.transfers != transfers_t::none) {
        const bool is_upload = style_.transfers == transfers_t::upload;
        items.push_back(
            {.text = tr(is_upload ? "kl.file_browser.menu.upload" : "kl.file_browser.menu.download"),
             .drawing = {is_upload ? "upload" : "download"},
             .chosen =
                 [this] {
                     if (transfer_asked_)
                         transfer_asked_();
                 },
             .is_enabled = [this] { return may_transfer_; },
             .is_visible = has_selected});
        items.push_back({.text = tr("kl.file_browser.menu.delete"),
                         .drawing = {"cross", 16, alert_red},
                         .chosen =
                             [this] {
                                 if (delete_asked_)
                                     delete_asked_();
                             },
                         .is_visible = has_selected});
    }
    items.push_back({.text = tr("kl.file_browser.menu.properties"),
                     .drawing = {"wrench"},
                     .chosen = {this, &file_panel_t::show_properties},
                     .is_visible = has_selected});
    items.push_back({.text = tr("kl.file_browser.menu.new_folder"),
                     .drawing = {"file_plus"},
                     .chosen = {this, &file_panel_t::make_folder},
                     .is_visible = [this] { return selected_files().empty(); }});
    return items;
}

void file_panel_t::open_row(uint32_t row) {
    // With several rows selected it isn't clear which one is meant, so none is opened.
    if (list_.selected().size() > 1)
        return;
    const row_t& opened = rows_[row];
    if (opened.key == folder_rows_t::parent_key)
        open_place(file_place_t::parent);
    else if (opened.info.is_folder())
        open(path_append(folder_, opened.info.path));
    else if (opened.is_file() && file_opened_)
        file_opened_(string_t(opened.info.path));
}

void file_panel_t::make_folder() {
    write_folder({});
}

// The draft is a name that was refused and is offered again; without one, the edit begins with the
// default name. While a new folder is already being named, a second one isn't begun.
void file_panel_t::write_folder(const std::optional<string_t>& draft) {
    if (rows_.shows_new())
        return;
    if (dialogs_.has_dialog()) // it hides the list, and with it the name
        dialogs_.close_dialog();
    list_.grab_focus(); // what is being written elsewhere is kept
    rows_.show_new(tr("kl.file_browser.new_folder"));
    show_rows();
    const std::vector<row_key_t> keys = rows_.keys();
    // The sorting decides where the new row stands, so it is looked up by its key. The list must
    // have been shown before, or it wouldn't know the row.
    list_.edit(static_cast<uint32_t>(std::ranges::find(keys, folder_rows_t::new_key) - keys.begin()), draft);
}

void file_panel_t::end_edit(uint32_t row, const string_t& name) {
    // A copy, as the lines below change rows_, and the number may then mean another row.
    const row_t edited = rows_[row];
    const uint32_t choice = choices_;
    const string_t refused = std::exchange(refused_, {});
    // What isn't a file here is the row for a new folder. It goes before the answer comes; the
    // real folder gets a row of its own.
    if (!edited.is_file()) {
        rows_.show_new({});
        show_rows();
    }
    // After an error the refused name is written into the field again. Leaving it unchanged means
    // that he gives up; asking once more would bring the same error again.
    if (!refused.is_empty() && name == refused)
        return;
    if (!edited.is_file()) {
        change(
            name,
            [&](auto then) { return files_.make_folder(name, std::move(then)); },
            [this, name, choice] { select_soon(name, choice); },
            [this, name] { write_folder(name); });
    } else if (name != edited.name && !name.is_empty()) {
        // An empty or unchanged name means no renaming, and files_ isn't asked.
        change(
            name,
            [&](auto then) { return files_.rename(edited.info.path, name, std::move(then)); },
            [this, from = edited.info.path, name, choice] {
                // The row gets its new name before any news of the folder, so that select_soon can
                // find and select it at once.
                rows_.rename(from, name);
                select_soon(name, choice);
            },
            [this, from = edited.info.path, name] {
                // The rows may have moved while he read the error, so the file is looked up by its
                // old path. If it has gone, there is nothing to edit.
                if (const auto row_now = rows_.find(from))
                    list_.edit(*row_now, name);
            });
    }
}

void file_panel_t::change(const string_t& name,
                          const callable_t<file_call_t(file_system_t::on_result_t)>& begin,
                          const callable_t<void()>& done, const callable_t<void()>& write_again) {
    // Each change has its own number, so several can wait for their answers at once, and an answer
    // removes just its own entry.
    const uint32_t number = ++last_change_;
    changes_[number] = begin([this, number, name, done, write_again, folder = folder_](io_result_t result) {
        changes_.erase(number);
        // The error is shown wherever he is by now. Writing the name again, or selecting the
        // result, makes sense only in the folder where the change was begun, so that is compared
        // first.
        if (result != io_ok)
            show_error(result, [this, name, write_again, folder] {
                if (folder != folder_)
                    return;
                write_again();
                if (is_written_in()) // the file may have gone
                    refused_ = name;
            });
        else if (folder == folder_)
            done();
    });
}

void file_panel_t::show_properties() {
    std::vector<peer::file_info_t> infos;
    // The infos are copied, so rows that change while the panel is open don't change what it was
    // given.
    for (const uint32_t row : selected_files())
        infos.push_back(rows_[row].info);
    if (!infos.empty())
        dialogs_.show_dialog(std::make_unique<properties_panel_t>(files_, infos));
}

void file_panel_t::show_error(io_result_t result, const callable_t<void()>& read) {
    constexpr uint32_t pause_ms = 300;
    next_look_.stop();
    // The error and what follows it are kept for a later try while a name is being written, with
    // 300 ms until the next look. There is room for one: a newer error takes the place of one that
    // still waits.
    error_ = result;
    error_read_ = read;
    if (is_written_in()) // he would lose half a name
        return next_look_.start(pause_ms);
    dialogs_.show_dialog(message_dialog({.drawing = {"warning", 48, alert_red},
                                         .title = tr("kl.file_browser.error"),
                                         .width = 300,
                                         .has_backdrop = false},
                                        tr(io_result_key(result)),
                                        [this, read] {
                                            // The dialog goes first: read may open the field for a
                                            // name in the list, and the list is hidden while a
                                            // dialog is open.
                                            dialogs_.close_dialog();
                                            if (read)
                                                read();
                                        }));
}

} // namespace app
