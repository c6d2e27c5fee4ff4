#include "session/viewer/host_load.h"

#include "protocol/peer/records.h"

namespace app {

std::vector<record_handler_t> host_load_t::peer_handlers() {
    return {record_handler<peer::option_t>([this](const auto& told) {
        constexpr uint8_t network = 0, disk = 1;
        if (told->option == network)
            set(is_network_busy_, told->is_on);
        else if (told->option == disk)
            set(is_disk_busy_, told->is_on);
    })};
}

void host_load_t::set_active(bool on) {
    if (on)
        return;
    set(is_network_busy_, false);
    set(is_disk_busy_, false);
}

void host_load_t::set(std::atomic<bool>& which, bool on) {
    if (which.exchange(on) != on)
        session_.update_windows();
}

} // namespace app
