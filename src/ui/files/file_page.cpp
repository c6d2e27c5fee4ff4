#include <algorithm>
#include <array>
#include <vector>

#include "channels/files/files.h"
#include "ui/files/file_panel.h"
#include "ui/files/file_parts.h"
#include "ui/files/file_question.h"
#include "ui/files/transfer_list.h"
#include "ui/toolkit/panned_area.h"
#include "ui/toolkit/timer.h"

namespace app {

namespace {

using peer::transfer_t;

constexpr int32_t picture_size = 64;
constexpr int32_t list_width = 280;
constexpr color_t name_green = rgb(0x22, 0xAA, 0x22);

// One of the two computers: who that is, what can be done there, and its files.
class file_side_t final : public column_t {
public:
    struct call_t {
        callable_t<void()> transfer, remove; // what is selected
    };
    file_side_t(const config_store_t& settings, files_t& files, bool is_here, const call_t& call)
        : column_t({.spacing = 5}),
          files_(is_here ? static_cast<file_system_t&>(files.here()) : files.there()),
          memory_(files.memory(files_)), panel_(settings, files_, panel_style(is_here)),
          name_("", {.color = name_green, .is_bold = true, .is_cut = true, .align = is_here ? 0.0F : 1.0F}),
          transfer_(tr(is_here ? "kl.file_manager.upload" : "kl.file_manager.download"), call.transfer,
                    transfer_style(is_here)) {
        auto device = label(tr(is_here ? "kl.file_manager.this_device" : "kl.file_manager.remote_device"),
                            {.wraps = true, .align = is_here ? 0.0F : 1.0F});
        device->set_size({60, -1}); // at least
        const auto small_button =
            [](const icon_button_style_t& style, const char* name, callable_t<void()> clicked) {
                auto button = std::make_unique<icon_button_t>(style, std::move(clicked));
                button->set_tooltip(tr(name));
                return centered(std::move(button));
            };
        child_t parts[] = {
            centered(picture_),
            grow(column({.spacing = 5}, filler(), name_, std::move(device), filler())),
            small_button({.drawing = {"cross", 24, alert_red}, .hovered = alert_red},
                         "kl.file_browser.menu.delete",
                         call.remove),
            small_button({.drawing = {"file_plus", 24, color_t::grey(128, 255)}, .hovered = dark_grey},
                         "kl.file_browser.menu.new_folder",
                         {&panel_, &file_panel_t::make_folder}),
            centered(transfer_)};
        if (!is_here)
            std::ranges::reverse(parts);
        name_.set_size({60, -1}); // at least
        for (child_t& part : parts)
            header_.add(std::move(part));
        add(header_, grow(panel_));
        panel_.on_transfer(call.transfer);
        panel_.on_delete(call.remove);
        panel_.on_place([this] { memory_.set(panel_.folder(), panel_.order().to_number()); });
    }

    file_system_t& files() { return files_; }
    const widget_t& header() const { return header_; }
    array_t<string_t> selected() const { return panel_.selected(); }
    bool is_written_in() const { return panel_.is_written_in(); }
    void grab_focus() override { panel_.grab_focus(); }

    // Where it was, in this session or the last one.
    void begin() {
        if (panel_.folder().is_empty())
            panel_.show(memory_.folder(), file_order_t::from_number(memory_.order()));
        else
            panel_.show(panel_.folder(), panel_.order());
    }
    void show_person(const local::person_t& person) {
        const string_t address = person.address.is_empty() ? string_t("-") : person.address;
        name_.set_text(string_format("%s (%s)", person.name, address));
        if (shown_ && *shown_ == person.picture)
            return;
        shown_ = person.picture;
        picture_.set(decode_picture({person.picture.data(), person.picture.size()}),
                     {"person", picture_size, strong_blue});
    }
    void allow_transfers(bool on) {
        panel_.allow_transfers(on);
        transfer_.set_enabled(on);
    }

private:
    static file_panel_style_t panel_style(bool is_here) {
        using enum file_panel_style_t::transfers_t;
        return {.transfers = is_here ? upload : download};
    }
    static button_style_t transfer_style(bool is_here) {
        button_style_t style = {.size = {120, 30}};
        (is_here ? style.end_drawing : style.drawing) = {is_here ? "upload" : "download"};
        return style;
    }

    file_system_t& files_;
    folder_memory_t& memory_;
    file_panel_t panel_;
    row_t header_{{.spacing = 5}};
    image_t picture_;
    std::optional<blob_t> shown_; // there
    label_t name_;
    button_t transfer_;
};

// Both computers side by side, with all that is copied and deleted; or a question about that in their place.
//
//   |  this device       Upload  |  Download      remote device  |  transfers
//   |  files                     |  files                        |
class file_manager_t final : public column_t {
public:
    file_manager_t(session_view_t& view, files_t& files, callable_t<void()> asked)
        : view_(view), files_(files), asked_(std::move(asked)), port_(view.application().surroundings().ui) {
        add(grow(dialogs_));
        // The files begin at one height, also where a name wraps at one side.
        share_height(std::array{&here_.header(), &there_.header()});
        here_.show_person(view.application().surroundings().owner());
        here_.begin();
        listening_ = files.transfers({this, &file_manager_t::on_transfer});
        port_.open();
        refresh();
    }
    ~file_manager_t() override { port_.close(); }

    void refresh() {
        const session_t& session = view_.session();
        const peer::feature_state_t right = session.permission_state(permission_id_t::file_manager);
        const bool is_possible = right.is_allowed() && right.is_supported();
        there_.show_person(session.peer_identity());
        there_.set_visible(is_possible);
        here_.allow_transfers(is_possible);
        if (!is_possible)
            show_reason(!right.is_allowed());
        reason_.set_visible(!is_possible);
        if (std::exchange(is_there_, is_possible && session.is_live()) != is_there_ && is_there_)
            there_.begin();
    }
    void grab_focus() override { dialogs_.has_dialog() ? dialogs_.grab_focus() : here_.grab_focus(); }

private:
    file_side_t::call_t calls(file_side_t& side) {
        const auto with_selected = [this, &side](auto call) {
            return [this, &side, call] {
                used_ = &side;
                if (const array_t<string_t> names = side.selected(); !names.is_empty())
                    call(side.files(), names);
            };
        };
        return {.transfer =
                    with_selected([this](const auto& from, const auto& names) { files_.copy(from, names); }),
                .remove =
                    with_selected([this](const auto& in, const auto& names) { files_.remove(in, names); })};
    }

    void show_reason(bool is_forbidden) {
        const string_t why =
            is_forbidden ? string_format(" (%s)", tr("kl.dlg.availability.disallowed_remotely")) : string_t();
        auto message = std::make_unique<dialog_t>(
            dialog_style_t{.drawing = {is_forbidden ? "prohibited" : "file", 48, disabled_grey},
                           .title = tr("kl.dlg.availability.title"),
                           .width = 300,
                           .has_backdrop = false});
        message->set_content(label(string_format(runtime_format(tr("kl.dlg.availability.message")),
                                                 tr("kl.common.file_transfer"),
                                                 why),
                                   wrapped));
        message->show_buttons(false);
        reason_.clear();
        reason_.add(grow(std::move(message)));
    }

    // --- Questions: one at a time, in the order in which they come

    void on_transfer(const transfer_t& transfer) {
        list_.show(transfer);
        const auto is_it = [&](const transfer_t& other) { return other.id == transfer.id; };
        const bool was_shown = !questions_.empty() && is_it(questions_.front()) && dialogs_.has_dialog();
        std::erase_if(questions_, is_it);
        if (was_shown) // that is answered, or no longer asked
            dialogs_.close_dialog();
        if (transfer.state == transfer_t::state_t::asking && transfer.question)
            questions_.push_back(transfer);
        ask();
    }

    void ask() {
        constexpr uint32_t pause_ms = 300;
        next_look_.stop();
        if (dialogs_.has_dialog() || questions_.empty())
            return;
        if (here_.is_written_in() || there_.is_written_in()) // he would lose half a name
            return next_look_.start(pause_ms);
        const uint32_t id = questions_.front().id;
        const uint32_t item = questions_.front().question->id;
        const auto end = [this] {
            questions_.erase(questions_.begin());
            // Not at once: the second click of two would answer what nobody has read.
            port_.post({this, &file_manager_t::ask});
            file_side_t& used = *used_;
            dialogs_.close_dialog(); // and with it this call
            used.grab_focus();       // who answers by keys goes on by them
        };
        dialogs_.show_dialog(
            file_question_dialog(questions_.front(),
                                 {.answer =
                                      [this, id, item, end](file_choice_t choice, bool for_all) {
                                          files_.answer(id, item, choice, for_all);
                                          end();
                                      },
                                  .cancel =
                                      [this, id, end] {
                                          files_.cancel(id);
                                          end();
                                      }}));
        asked_();
    }

    session_view_t& view_;
    files_t& files_;
    const callable_t<void()> asked_;
    bool is_there_ = false; // the other computer, and its files can be used
    std::vector<transfer_t> questions_;
    ui_timer_t next_look_{{this, &file_manager_t::ask}};

    file_side_t here_{view_.application().surroundings().settings, files_, true, calls(here_)};
    file_side_t there_{view_.application().surroundings().settings, files_, false, calls(there_)};
    file_side_t* used_ = &here_; // last
    column_t reason_;            // in its place: why they can't
    transfer_list_t list_{{&files_, &files_t::cancel}};
    row_t sides_{
        {.spacing = 5, .same_sizes = true}, grow(here_), grow(column({}, grow(there_), grow(reason_)))};
    column_t transfers_{{.border = 5, .size = {list_width, -1}, .panel = {.background = white}}, grow(list_)};
    dialog_area_t dialogs_{std::make_unique<panned_area_t>(row({.spacing = 5}, grow(sides_), transfers_))};
    file_call_t listening_;
    msg_port_t port_;
};

class file_page_t final : public session_panel_t {
public:
    file_page_t(session_view_t& view, files_t& files)
        : session_panel_t({"folder"}, {.border = 5, .panel = {.background = page_grey}},
                          tr("kl.abook.item.menu.file_manager")),
          view_(view), files_(files) {}

    // A session for files has no other use for its page.
    void refresh() override {
        const session_t& session = view_.session();
        if (session.is_live() && !session.is_for(peer::session_channel_bit_t::tramix) &&
            !std::exchange(has_been_shown_, true))
            view_.select_panel(*this);
        if (manager_)
            manager_->refresh();
    }
    const char* unfinished() const override {
        return files_.is_copying() ? "kl.dlg.still_copying.%s" : nullptr;
    }
    // Most sessions never come here, and read no folder.
    void on_shown() override {
        if (!manager_) {
            manager_ = std::make_unique<file_manager_t>(view_, files_, [this] { view_.call_user(*this); });
            add(grow(*manager_));
        }
    }
    void grab_focus() override { manager_->grab_focus(); }

private:
    session_view_t& view_;
    files_t& files_;
    bool has_been_shown_ = false;
    std::unique_ptr<file_manager_t> manager_;
};

} // namespace

std::unique_ptr<session_panel_t> file_page(session_view_t& view) {
    files_t* const files = view.session().find<files_t>();
    const config_store_t& settings = view.application().surroundings().settings;
    const bool is_for_files = view.session().is_for(peer::session_channel_bit_t::filebrowser) ||
                              view.session().is_for(peer::session_channel_bit_t::tramix);
    if (!files || !is_for_files || !settings.read_bool("kl.features.file_manager").value_or(true))
        return nullptr;
    return std::make_unique<file_page_t>(view, *files);
}

} // namespace app
