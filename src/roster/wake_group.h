#pragma once

#include "config/setting.h"
#include "ipc/service_port.h"
#include "roster/nearby_records.h"

namespace app {

constexpr uint32_t max_wake_group = 25; // what the relay network takes

// "123456789;#1F": false where a piece is no number, and the list stays as it was.
bool wake_group_parse(char_view_t text, array_t<uint32_t>& ids);
string_t wake_group_text(const array_t<uint32_t>& ids);

// The computers that may switch on this one, for a window of the settings, on its thread. The relay network
// keeps them: a change counts once that has agreed.
//
//   wake_group_t group(service, settings, ui, [this](result_t result) { show(group_.ids(), result); });
//   group.add(123456789);
class wake_group_t {
public:
    // The call comes when the list has changed, here or elsewhere, and with a failure when a change isn't
    // taken, or is lost with the service.
    wake_group_t(lasting_sender_t& service, config_store_t& settings, dispatcher_t& ui,
                 callable_t<void(result_t)> changed);

    array_t<uint32_t> ids() const; // as they are once the relay network has taken all changes
    void add(uint32_t id) { change(0, id); }
    void remove(uint32_t id) { change(id, 0); }
    void replace(uint32_t old_id, uint32_t new_id) { change(old_id, new_id); }

private:
    struct change_t {
        uint32_t removed, added;  // 0 is none
        bool is_answered = false; // well; it goes with the next news of the stored list
    };
    void change(uint32_t removed, uint32_t added);
    void on_answer(result_t result);

    const callable_t<void(result_t)> changed_;
    std::vector<change_t> changes_; // that the stored list may lack
    service_port_t service_;
    setting_t<string_t> stored_;
};

} // namespace app
