#include "channels/files/files.h"
#include "ui/files/file_parts.h"
#include "ui/files/transfer_list.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

// What a caller copies and deletes here.
class file_column_t final : public caller_panel_t {
public:
    file_column_t() : caller_panel_t(tr("kl.accept.context.file_transfer")) { add(grow(list_)); }

    void set_session(accept_session_t* session) override {
        listening_ = nullptr;
        if (!session) // what was done stays
            return;
        files_t* const files = session->find<files_t>();
        set_there(files != nullptr);
        list_.begin();
        if (files)
            listening_ = files->transfers({&list_, &transfer_list_t::show});
    }

private:
    transfer_list_t list_;
    file_call_t listening_;
};

} // namespace

std::unique_ptr<caller_panel_t> file_column(config_store_t& settings) {
    const bool has_files = settings.read_bool("kl.features.file_manager").value_or(true);
    return has_files ? std::make_unique<file_column_t>() : nullptr;
}

} // namespace app
