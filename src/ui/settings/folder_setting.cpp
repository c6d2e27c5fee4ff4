#include "ui/settings/folder_setting.h"

#include "base/files/file_system.h"
#include "desktop/open.h"
#include "ui/toolkit/texts.h"

namespace app {

folder_setting_t::folder_setting_t(const settings_place_t& place, const style_t& style)
    : column_t({.spacing = 10}), place_(place), usual_folder_(style.usual_folder),
      choice_(place, style.choice_key, {this, &folder_setting_t::show}),
      folder_(place, style.folder_key, {this, &folder_setting_t::show}),
      nowhere_(style.nowhere, group_, [this] { choice_.set(nowhere); }),
      usual_(style.usual, group_, [this] { choice_.set(usual); }),
      custom_(style.custom, group_, {this, &folder_setting_t::ask}),
      choose_(tr(style.choose), {this, &folder_setting_t::ask}, quiet({200, 30})),
      path_("",
            [this] {
                if (choice_.get() != custom)
                    (void)make_dir(usual_folder_); // nothing has been stored there yet
                open_path(folder());
            }),
      dialog_({.kind = file_dialog_kind_t::open_folder,
               .title = tr("kl.cfg.folder"),
               .confirm = tr("kl.cfg.open"),
               .cancel = tr("kl.dlg.cancel")},
              {this, &folder_setting_t::take}) {
    nowhere_.set_visible(!style.nowhere.is_empty());
    add(nowhere_, usual_, custom_, indented(aligned(0, 0, choose_)), aligned(0, 0, path_));
    show();
}

string_t folder_setting_t::folder() const {
    return choice_.get() == custom                             ? folder_.get()
           : choice_.get() == nowhere && nowhere_.is_visible() ? string_t()
                                                               : usual_folder_;
}

void folder_setting_t::show() {
    const uint32_t choice = choice_.get();
    const bool is_nowhere = choice == nowhere && nowhere_.is_visible();
    nowhere_.set_on(is_nowhere);
    custom_.set_on(choice == custom);
    usual_.set_on(!is_nowhere && choice != custom);
    choose_.set_enabled(choice == custom && folder_.why_locked().is_empty());
    choose_.set_tooltip(folder_.why_locked());
    path_.set_text(folder());
    path_.set_visible(!folder().is_empty());
    const string_t why = choice_.why_locked();
    set_enabled(why.is_empty());
    set_tooltip(why);
}

// Nothing is stored until there is a folder: the option goes back to where it was.
void folder_setting_t::ask() {
    show();
    if (!folder_.why_locked().is_empty()) // there is only one
        return choice_.set(custom);
    dialog_.show(*this, path_exists(folder()) ? folder() : string_t());
}

void folder_setting_t::take(const string_t& folder) {
    const config_batch_t batch(place_.settings);
    folder_.set(folder);
    choice_.set(custom);
}

} // namespace app
