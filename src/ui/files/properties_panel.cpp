#include "ui/files/properties_panel.h"

#include <algorithm>

#include "ui/files/sizes.h"
#include "ui/toolkit/type_icons.h"

namespace app {

namespace {

constexpr extent_t icon_room = {32, 32};

} // namespace

properties_panel_t::properties_panel_t(file_system_t& files, const std::vector<peer::file_info_t>& selection)
    : dialog_t({.width = 300, .has_backdrop = false}) {
    const peer::file_info_t& first = selection.front();
    const bool is_single = selection.size() == 1;
    const string_t more = is_single ? "" : ", ...";
    const string_t name = short_file_name(first.path);
    const bool has_folder = std::ranges::any_of(selection, [](const auto& info) { return info.is_folder(); });
    auto facts = grid({.column_spacing = 10, .row_spacing = 10},
                      label(tr("kl.dlg.file.property.size"), wrapped),
                      grow(size_));
    const auto add_time = [&](const char* caption, uint64_t us) {
        facts->add(label(tr(caption), wrapped), label(format_file_time(us)));
    };
    if (is_single && !has_folder) {
        add_time("kl.dlg.file.property.ctime", first.ctime);
        add_time("kl.dlg.file.property.wtime", first.mtime);
        add_time("kl.dlg.file.property.ltime", first.atime);
    }

    set_title(string_format(runtime_format(tr("kl.dlg.file.property.long_title")),
                            short_file_name(first.path, 40)) +
              more);
    set_content(row({.spacing = 10},
                    image(file_type_icon(first, icon_room.width).fitted(icon_room)),
                    grow(status_),
                    spinner_),
                std::move(facts));
    set_buttons(button(tr("kl.dlg.ok"), {this, &dialog_t::close}, dialog_button));
    on_escape({this, &dialog_t::close});

    spinner_.set_visible(has_folder);
    if (!has_folder) {
        uint64_t bytes = 0;
        for (const peer::file_info_t& info : selection)
            bytes += info.size;
        status_.set_text(name + more);
        size_.set_text(size_text(bytes));
        return;
    }
    status_.set_text(tr("kl.dlg.file.property.please_wait"));
    array_t<string_t> names;
    for (const peer::file_info_t& info : selection)
        names.push(info.path);
    measuring_ = files.measure(names, {this, &properties_panel_t::on_sum});
}

void properties_panel_t::on_sum(const files_sum_t& sum) {
    if (sum.result == io_async_operation)
        return;
    spinner_.set_visible(false);
    if (sum.result != io_ok)
        return status_.set_text(tr(io_result_key(sum.result)));
    status_.set_text(
        string_format(runtime_format(tr("kl.dlg.file.property.num_files_folders")), sum.files, sum.folders));
    size_.set_text(size_text(sum.bytes));
}

} // namespace app
