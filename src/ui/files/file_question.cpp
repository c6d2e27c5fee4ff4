#include "ui/files/file_question.h"

#include "ui/files/sizes.h"
#include "ui/toolkit/tile.h"

namespace app {

namespace {

using peer::file_info_t;

constexpr color_t question_amber = rgb(252, 194, 54);

class question_dialog_t : public dialog_t {
public:
    question_dialog_t(const dialog_style_t& style, const char* for_all, file_question_t question)
        : dialog_t(style), for_all_(tr(for_all)), question_(std::move(question)),
          cancel_(tr("kl.dlg.cancel"), question_.cancel, dialog_button) {
        on_escape(question_.cancel);
    }
    void grab_focus() override { cancel_.grab_focus(); }

protected:
    callable_t<void()> answer(file_choice_t choice) {
        return [this, choice] { question_.answer(choice, for_all_.is_on()); };
    }

    check_box_t for_all_;
    const file_question_t question_;
    button_t cancel_;
};

class delete_confirm_dialog_t final : public question_dialog_t {
public:
    delete_confirm_dialog_t(const peer::transfer_t& transfer, file_question_t question)
        : question_dialog_t({.drawing = {"warning", 48, alert_red},
                             .title = tr("kl.dlg.file.delete_confirm.title"),
                             .accent = question_amber,
                             .has_backdrop = false},
                            "kl.dlg.file.delete_confirm.repeat", std::move(question)) {
        set_content(label(string_format(runtime_format(tr("kl.dlg.file.delete_confirm.preamble")),
                                        transfer.files,
                                        transfer.folders),
                          wrapped),
                    label(tr("kl.dlg.file.delete_confirm.msg"), wrapped),
                    label(shown_file_name(transfer.question->path), {.is_bold = true, .wraps = true}),
                    for_all_);
        set_buttons(button(tr("kl.dlg.file.delete_confirm.delete"),
                           answer(file_choice_t::go_on),
                           filled(alert_red, dialog_button.size)),
                    button(tr("kl.dlg.file.delete_confirm.keep"),
                           answer(file_choice_t::skip),
                           filled(accept_green, dialog_button.size)),
                    cancel_);
    }
};

constexpr size_t longest_folder = 250; // a user has to see where he is, also deep below

// What tells one from the other.
string_t details(const file_info_t& info, const file_info_t& other, const string_t& top_folder) {
    const auto mark = [](bool is_set, const char* text) {
        return is_set ? string_format(" (%s)", tr(text)) : string_t();
    };
    const char_view_t path = info.path;
    const size_t slash = path.rfind('/');
    return string_format(runtime_format(tr("kl.dlg.file.conflict.format")),
                         short_file_name(info.name()),
                         slash == path.npos ? top_folder
                                            : short_file_name(path.substr(0, slash), longest_folder),
                         format_file_time(info.mtime),
                         mark(info.mtime > other.mtime, "kl.dlg.file.conflict.newer"),
                         format_file_size(info.size),
                         mark(info.size > other.size, "kl.dlg.file.conflict.larger"));
}

class file_conflict_dialog_t final : public question_dialog_t {
public:
    file_conflict_dialog_t(const peer::transfer_t& transfer, file_question_t question)
        : question_dialog_t({.drawing = {"file", 32, disabled_grey},
                             .title = tr("kl.dlg.file.conflict.title"),
                             .accent = question_amber,
                             .width = 650,
                             .has_backdrop = false},
                            "kl.dlg.file.conflict.repeat", std::move(question)) {
        const file_info_t& source = *transfer.question;
        const file_info_t& target = *transfer.target;
        const bool is_upload = transfer.kind == peer::transfer_t::kind_t::send;
        const auto tile = [](const drawing_t& drawing,
                             const char* title,
                             const char* text,
                             const string_t& about,
                             callable_t<void()>
                                 chosen) {
            return std::make_unique<choice_tile_t>(
                drawing, tr(title), tr(text) + "\n\n" + about, std::move(chosen));
        };
        const string_t& from =
            tr(is_upload ? "kl.file_manager.this_device" : "kl.file_manager.remote_device");
        auto replace = tile({"replace", 24},
                            "kl.dlg.file.conflict.file.copy_replace.title",
                            "kl.dlg.file.conflict.file.copy_replace.msg",
                            details(source, target, from),
                            answer(file_choice_t::go_on));
        replace->set_visible(!source.is_folder() && !target.is_folder()); // a folder never goes for a file
        set_content(label(tr("kl.dlg.file.conflict.file.title"), wrapped),
                    label(tr("kl.dlg.file.conflict.file.msg"), wrapped),
                    std::move(replace),
                    tile({"cross", 24, alert_red},
                         "kl.dlg.file.conflict.file.copy_cancel.title",
                         "kl.dlg.file.conflict.file.copy_cancel.msg",
                         details(target, source, "."),
                         answer(file_choice_t::skip)),
                    for_all_);
        set_buttons(cancel_);
    }
};

class folder_conflict_dialog_t final : public question_dialog_t {
public:
    folder_conflict_dialog_t(const peer::transfer_t& transfer, file_question_t question)
        : question_dialog_t({.drawing = {"folder", 32, disabled_grey},
                             .title = tr("kl.dlg.file.conflict.title"),
                             .accent = question_amber,
                             .width = 650,
                             .has_backdrop = false},
                            "kl.dlg.file.conflict.repeat", std::move(question)) {
        const string_t source = shown_file_name(transfer.question->path);
        set_content(label(string_format(runtime_format(tr("kl.dlg.file.conflict.dir.msg")),
                                        source,
                                        source,
                                        format_file_time(transfer.question->mtime),
                                        shown_file_name(transfer.target->path),
                                        format_file_time(transfer.target->mtime)),
                          wrapped),
                    for_all_);
        set_buttons(button(tr("kl.dlg.yes"), answer(file_choice_t::go_on), dialog_button),
                    button(tr("kl.dlg.no"), answer(file_choice_t::skip), dialog_button),
                    cancel_);
    }
};

} // namespace

std::unique_ptr<dialog_t> file_question_dialog(const peer::transfer_t& transfer, file_question_t question) {
    if (transfer.kind == peer::transfer_t::kind_t::remove || !transfer.target)
        return std::make_unique<delete_confirm_dialog_t>(transfer, std::move(question));
    if (transfer.question->is_folder() && transfer.target->is_folder())
        return std::make_unique<folder_conflict_dialog_t>(transfer, std::move(question));
    return std::make_unique<file_conflict_dialog_t>(transfer, std::move(question));
}

} // namespace app
