#include "ui/main/wake_dialog.h"

#include "base/system/clocks.h"
#include "base/text/display_text.h"

namespace app {

wake_dialog_t::wake_dialog_t(addresses_t& addresses, const string_t& address,
                             callable_t<void(result_t)> ended, callable_t<void()> canceled)
    : dialog_t({.drawing = {"monitor_waiting", 48, warning_amber}, .title = tr("kl.dlg.wake.title")}),
      begin_ms_(monotonic_ms()),
      waking_(addresses.wake(
          address, [ended = std::move(ended)](result_t result, const auto& /*who*/) { ended(result); })) {
    set_content(column({.spacing = 10}, label(tr("kl.dlg.wake.msg"), wrapped), time_));
    show_time();
    set_buttons(button(tr("kl.dlg.cancel"), canceled, dialog_button));
    on_escape(std::move(canceled));
}

void wake_dialog_t::show_time() {
    time_.set_text(format_duration(monotonic_ms() - begin_ms_));
}

} // namespace app
