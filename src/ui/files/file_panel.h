#pragma once

#include <map>

#include "config/store.h"
#include "ui/files/folder_rows.h"
#include "ui/toolkit/choice_box.h"
#include "ui/toolkit/dialog.h"
#include "ui/toolkit/icon_button.h"
#include "ui/toolkit/long_list.h"
#include "ui/toolkit/menu.h"
#include "ui/toolkit/timer.h"

namespace app {

struct file_panel_style_t {
    string_t pattern = {}; // for names of files: "*.txt;*.log"
    enum class transfers_t : uint8_t { none, upload, download } transfers = transfers_t::none;
};

// One computer's files, one folder at a time: the way there, a list, and what is done with its rows. It
// renames, makes folders and tells properties itself. Its owner copies, deletes and opens files.
//
//   local_files_t files_{ui};
//   file_panel_t recordings_{settings, files_, {.pattern = "*.kelvane"}};
//
//   recordings_.on_open([this](const string_t& name) { play(path_append(recordings_.folder(), name)); });
//   recordings_.show(folder);
class file_panel_t final : public column_t {
public:
    // The settings and the files outlive it, and nobody else opens folders of these files.
    file_panel_t(const config_store_t& settings, file_system_t& files, const file_panel_style_t& style = {});
    ~file_panel_t() override;

    void show(const string_t& folder,
              const file_order_t& order = {});         // home where it is "" or can't be opened
    const string_t& folder() const { return folder_; } // "" until one is open
    const folder_rows_t& rows() const { return rows_; }
    const file_order_t& order() const { return rows_.order(); }
    void sort(uint32_t column);         // by a click on its title, and by another the other way round
    array_t<string_t> selected() const; // names in that folder
    void make_folder();                 // which the user names
    bool is_written_in() const { return list_.is_edited(); } // a name, which counts when the focus goes
    void allow_transfers(bool on) { may_transfer_ = on; }
    void grab_focus() override { dialogs_.has_dialog() ? dialogs_.grab_focus() : list_.grab_focus(); }

    // What is selected.
    void on_transfer(callable_t<void()> asked) { transfer_asked_ = std::move(asked); }
    void on_delete(callable_t<void()> asked) { delete_asked_ = std::move(asked); }
    void on_open(callable_t<void(const string_t& name)> opened) { file_opened_ = std::move(opened); }
    void on_place(callable_t<void()> changed) { place_changed_ = std::move(changed); } // folder or order

private:
    using row_t = folder_rows_t::row_t;
    enum class way_t : uint8_t { there, back, again, home }; // on which a folder is opened

    void open(const string_t& path, way_t way = way_t::there);
    void open_place(file_place_t place, way_t way = way_t::there);
    void on_opened(way_t way, io_result_t result, const string_t& folder);
    void go_back();
    string_t written_path() const;
    void show_path();
    bool shows_parent() const;
    void clear_rows();

    void list();
    void on_news(const folder_news_t& news);
    void show_rows();
    void note_choice();
    void select_soon(const string_t& name, uint32_t choice); // unless there was another one since
    string_t text(uint32_t row, uint32_t column) const;

    std::vector<uint32_t> selected_files() const; // their rows
    std::vector<menu_item_t> menu_items();
    void open_row(uint32_t row);
    void end_edit(uint32_t row, const string_t& name);
    void write_folder(const std::optional<string_t>& draft);
    // Where it fails, and the user has read why, he goes on with the name.
    void change(const string_t& name, const callable_t<file_call_t(file_system_t::on_result_t)>& begin,
                const callable_t<void()>& done, const callable_t<void()>& write_again);
    void show_properties();
    void show_error(io_result_t result, const callable_t<void()>& read = {});

    const config_store_t& settings_;
    file_system_t& files_;
    const file_panel_style_t style_;
    bool may_transfer_ = true;
    callable_t<void()> transfer_asked_, delete_asked_, place_changed_;
    callable_t<void(const string_t&)> file_opened_;

    string_t folder_;
    std::vector<string_t> history_; // to go back
    std::vector<string_t> paths_;   // all that were open, the newest first
    folder_rows_t rows_;
    string_t wanted_;         // a name that is selected as soon as it comes
    bool is_showing_ = false; // rows: by that, the selection can change
    bool has_failed_ = false; // since the folder was last read as a whole
    file_call_t opening_, listing_;
    std::map<uint32_t, file_call_t> changes_;
    uint32_t last_change_ = 0;
    uint32_t choices_ = 0;        // of rows, by the user
    uint32_t opening_choice_ = 0; // the last one before a folder was asked for

    icon_button_t back_, up_, home_, refresh_;
    choice_box_t path_;
    long_list_t list_;
    menu_t menu_;
    dialog_area_t dialogs_;
    io_result_t error_ = io_ok; // the last one, which waits for the end of a name
    callable_t<void()> error_read_;
    string_t refused_; // stands there once more: who leaves it so gives it up
    ui_timer_t next_look_{[this] { show_error(error_, error_read_); }};
};

} // namespace app
