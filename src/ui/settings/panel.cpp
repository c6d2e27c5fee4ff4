#include "ui/settings/panel.h"

#include <algorithm>
#include <array>
#include <filesystem>

#include "base/files/directories.h"
#include "base/processes/process.h"
#include "base/text/format.h"
#include "config/setup.h"
#include "desktop/gksu.h"
#include "ui/toolkit/button.h"
#include "ui/toolkit/text_area.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr color_t unlock_red = rgb(236, 28, 36);

// A user's own installation has no administrator: this process writes the secrets, too.
bool open_files(config_store_t& settings) {
    if (!settings.can_write(layer_id_t::system))
        return false;
    if (!settings.can_write(layer_id_t::service))
        config_add_file_layer(settings, layer_id_t::service, false);
    return true;
}

// Its folder may have spaces in its name, and whatever else a shell reads in its own way.
string_t quoted_for_shell(string_t path) {
    if (path.view().find_first_of(" \t\"'\\$`&;|<>()*?[]#~!{}") == std::string_view::npos)
        return path;
    path.replace_char_with_text('\'', "'\\''");
    return "'" + path + "'";
}

// As somebody types it: by its name, where that leads here.
string_t own_command() {
    const string_t own = exe_location().path;
    const auto leads_here = [&own](const char* path) {
        std::error_code error;
        return std::filesystem::equivalent(path, own.c_str(), error) && !error;
    };
    return std::ranges::any_of(std::array{"/usr/bin/kelvane", "/usr/local/bin/kelvane"}, leads_here)
               ? string_t("kelvane")
               : quoted_for_shell(own);
}

} // namespace

settings_panel_t::settings_panel_t(application_t& application, page_frame_t* main_window)
    : application_(application), main_window_(main_window),
      is_locked_(!open_files(application.surroundings().settings)),
      sections_(tr(main_window ? "kl.cfg.title" : "kl.cfg.glob_title")), area_(sections_),
      service_(application.service(), application.surroundings().ui),
      workers_(application.surroundings().pool.workers()),
      changes_(application.surroundings().settings, {""}, [this, &ui = application.surroundings().ui] {
          if (ui.is_current() && !std::exchange(is_unsaved_, true)) // on other threads, it comes from a file
              service_.post({this, &settings_panel_t::save});
      }) {
    const config_store_t& settings = application.surroundings().settings;
    for (const settings_row_t& row : settings_rows()) {
        if (!offers_settings(settings, row.number) ||
            (!main_window && row.windows == settings_row_t::windows_t::user))
            continue;
        if (row.is_apart)
            sections_.add_gap();
        sections_.add(tr(row.title), {row.drawing, 20}, [this, &row] { return make(row); });
        rows_.push_back(&row);
    }
    add(grow(area_));
    workers_.open();
    if (main_window) {
        service_.hear<ipc::settings_page_t>([this](const auto& refused) {
            if (refused->page != 0) // as that of the greeting
                unlock_by_hand(refused->page);
        });
    }
    if (!rows_.empty())
        sections_.select(0);
}

settings_place_t settings_panel_t::place_for(const settings_row_t& row) {
    const bool is_computers = row.windows == settings_row_t::windows_t::both || !main_window_;
    return {.application = application_,
            .settings = application_.surroundings().settings,
            .dialogs = area_,
            .main_window = main_window_,
            .layer = is_computers ? layer_id_t::system : layer_id_t::user,
            .unlock = {this, &settings_panel_t::unlock},
            .is_locked = is_computers && is_locked_};
}

std::unique_ptr<widget_t> settings_panel_t::make(const settings_row_t& wanted) {
    const settings_place_t place = place_for(wanted);
    std::unique_ptr<settings_page_t> page = wanted.make(place);
    pages_[wanted.number] = page.get();
    auto whole = column({});
    if (is_locked_ && wanted.unlock) {
        button_style_t style = filled(unlock_red);
        style.drawing = {"elevation", 20, white};
        style.is_bold = true;
        style.size = {550, 50};
        whole->add(row({.border = 15},
                       button(
                           tr(wanted.unlock), [this, number = wanted.number] { unlock(number); }, style),
                       filler()));
    }
    whole->add(std::move(page));
    return whole;
}

void settings_panel_t::show(uint32_t number) {
    const uint32_t of_page = number == settings_number::set_password ? settings_number::security : number;
    const auto found = std::ranges::find(rows_, of_page, &settings_row_t::number);
    if (found == rows_.end())
        return;
    if (area_.has_form()) // he finishes that first
        return area_.grab_focus();
    area_.close_dialog();
    sections_.select(static_cast<uint32_t>(found - rows_.begin()));
    pages_.at(of_page)->show_part(number);
}

string_t settings_panel_t::shown_title() const {
    const auto shown = sections_.selected();
    return shown ? tr(rows_.at(*shown)->title) : string_t();
}

// Of the pages that have been shown, one with something that still has to be applied; else there is none.
std::optional<uint32_t> settings_panel_t::find_changed() const {
    for (uint32_t row = 0; row < rows_.size(); ++row) {
        const auto page = pages_.find(rows_[row]->number);
        if (page != pages_.end() && page->second->is_changed())
            return row;
    }
    return {};
}

bool settings_panel_t::may_close(const callable_t<void()>& then) {
    const std::optional<uint32_t> changed = find_changed();
    if (!changed)
        return area_.may_close(then);
    sections_.select(*changed);
    area_.show_dialog(unsaved_dialog(then));
    return false;
}

void settings_panel_t::unlock(uint32_t number) {
    if (application_.is_service_missing()) // which would open them
        return unlock_by_hand(number);
    ipc::settings_page_t wanted;
    wanted.page = static_cast<uint8_t>(number);
    service_.send(wanted);
}

void settings_panel_t::unlock_by_hand(uint32_t number) {
    const string_t command = string_format("%S --admin-settings:%S", own_command(), settings_name_of(number));
    if (!find_gksu().is_empty() && run_with_gksu(command))
        return;
    auto typed = std::make_unique<text_area_t>(
        text_area_style_t{.size = {-1, 50}, .is_read_only = true, .font = "Monospace 10"});
    typed->set_text("sudo " + command);
    auto dialog = std::make_unique<dialog_t>(
        dialog_style_t{.drawing = {"elevation", 48}, .title = tr("kl.cfg.glob_title")});
    dialog->set_content(label(tr("kl.cfg.unlock.by_hand"), wrapped), std::move(typed));
    dialog->set_buttons(button(tr("kl.dlg.ok"), {dialog.get(), &dialog_t::close}, dialog_button));
    dialog->on_escape({dialog.get(), &dialog_t::close});
    area_.show_dialog(std::move(dialog));
}

// The service goes by the files. So until the disk has taken a change, whoever was let in before still is.
void settings_panel_t::save() {
    is_unsaved_ = false;
    workers_.post([this, &settings = application_.surroundings().settings] {
        for (const layer_id_t layer : {layer_id_t::user, layer_id_t::system, layer_id_t::service}) {
            if (settings.can_write(layer) && !settings.save(layer))
                return service_.post([this, layer] { tell_not_saved(layer); });
        }
    });
}

void settings_panel_t::tell_not_saved(layer_id_t layer) {
    const string_t folder = layer == layer_id_t::user ? user_config_path({}) : system_config_path({});
    area_.show_dialog(message_dialog({.drawing = {"warning", 48, alert_red}, .title = tr("kl.global.error")},
                                     string_format(runtime_format(tr("kl.linux.no_settings")), folder)));
}

} // namespace app
