#include "channels/clipboard.h"
#include "channels/files/files.h"
#include "ui/files/file_parts.h"
#include "ui/files/transfer_list.h"
#include "ui/toolkit/label.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr uint32_t first_from_clipboard = 3'000'000'000; // the file manager's transfers count from 0

// What a caller copies and deletes here, and the files that he has copied on his screen.
class file_column_t final : public caller_panel_t {
public:
    file_column_t() : caller_panel_t(tr("kl.accept.context.file_transfer")) {
        add(from_clipboard_, grow(list_));
        from_clipboard_.set_visible(false);
    }

    void set_session(accept_session_t* session) override {
        session_ = session;
        listening_ = nullptr;
        accept_.set_enabled(false);
        if (!session) // what was done stays
            return;
        list_.begin();
        if (files_t* const files = session->find<files_t>())
            listening_ = files->transfers({this, &file_column_t::show_copy});
        refresh();
    }

    void refresh() override {
        if (!session_)
            return;
        const clipboard_t* const clipboard = session_->find<clipboard_t>();
        const bool has_clipboard = clipboard && peer::has_channel(session_->status().channel_mask,
                                                                  peer::session_channel_bit_t::clipboard);
        set_there(has_clipboard || session_->find<files_t>());
        from_clipboard_.set_visible(has_clipboard);
        if (!has_clipboard)
            return;
        accept_.set_enabled(clipboard->files().kind == offered_files_t::offered);
        for (peer::transfer_t transfer : clipboard->file_transfers()) {
            transfer.id += first_from_clipboard;
            list_.show(transfer);
        }
    }

private:
    // In the caller's words, as all of this window: what comes here, he uploads.
    void show_copy(const peer::transfer_t& transfer) {
        using kind_t = peer::transfer_t::kind_t;
        peer::transfer_t his = transfer;
        if (transfer.kind == kind_t::receive)
            his.kind = kind_t::send;
        else if (transfer.kind == kind_t::send)
            his.kind = kind_t::receive;
        list_.show(his);
    }

    accept_session_t* session_ = nullptr;
    button_t accept_{tr("kl.accept.file_transfer.btn"),
                     [this] { session_->find<clipboard_t>()->take_files(); }};
    column_t from_clipboard_{
        {.spacing = 5, .border = 5}, label(tr("kl.accept.file_transfer.text"), wrapped), accept_};
    transfer_list_t list_;
    file_call_t listening_;
};

} // namespace

std::unique_ptr<caller_panel_t> file_column(config_store_t& settings) {
    const bool has_files = settings.read_bool("kl.features.file_manager").value_or(true);
    return has_files ? std::make_unique<file_column_t>() : nullptr;
}

} // namespace app
