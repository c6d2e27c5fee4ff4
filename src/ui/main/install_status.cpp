#include "ui/main/install_status.h"

#include "base/system/version.h"
#include "desktop/open.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr text_style_t small = {.font = "DejaVu Sans Light 10", .wraps = true};

} // namespace

install_status_t::install_status_t(config_store_t& settings, const layout_t& layout)
    : column_t(layout), newest_(settings, layer_id_t::none, "kl.vorlix.cur_version"),
      is_newest_(tr("kl.connect.install.is_up_to_date"), small),
      newer_(
          "", [] { open_link(translations().translate_key_hashed("kl.connect.install.href")); },
          [] {
              text_style_t style = small;
              style.color = strong_blue;
              return style;
          }()) {
    add(label(tr("kl.connect.install.status.v5.title"), {.font = "DejaVu Sans Bold 12", .wraps = true}),
        is_newest_,
        newer_);
    refresh();
}

void install_status_t::refresh() {
    const version_t newest = version_t::from_packed(newest_.get());
    const bool is_old = std::is_lt(program_version() <=> newest);
    newer_.set_text(string_format(runtime_format(tr("kl.connect.install.is_outdated")), newest.to_string()));
    newer_.set_visible(is_old);
    is_newest_.set_visible(!is_old);
    set_visible(newest.is_set());
}

} // namespace app
