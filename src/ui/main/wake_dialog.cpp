#include "ui/main/wake_dialog.h"

namespace app {

wake_dialog_t::wake_dialog_t(addresses_t& addresses, const string_t& address,
                             callable_t<void(result_t)> ended, callable_t<void()> canceled)
    : dialog_t({.drawing = {"monitor_waiting", 48, warning_amber}, .title = tr("kl.dlg.wake.title")}),
      waking_(addresses.wake(
          address, [ended = std::move(ended)](result_t result, const auto& /*who*/) { ended(result); })) {
    set_content(label(tr("kl.dlg.wake.msg"), wrapped));
    set_buttons(button(tr("kl.dlg.cancel"), canceled, dialog_button));
    on_escape(std::move(canceled));
}

} // namespace app
