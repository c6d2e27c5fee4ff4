#include "session/service/service_records.h"

namespace ipc {

void managed_values_t::fields(record_io_t& io) {
    const auto place = [&io](config_override_t& entry) {
        io.u16(entry.layer_index, entry.group).string(entry.key);
    };
    io.boolean(is_change);
    io.list(set, [&](config_override_t& entry) {
        place(entry);
        io.string(entry.value);
    });
    io.list(removed, place);
}

void managed_values_t::apply(config_store_t& store) const {
    if (is_change)
        store.apply_overrides(set, removed);
    else
        store.replace_overrides(set);
}

void blocked_devices_t::fields(record_io_t& io) {
    io.list(devices).boolean(is_dark);
}

} // namespace ipc
