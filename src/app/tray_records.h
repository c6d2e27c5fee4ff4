#pragma once

#include "ipc/records.h"

namespace ipc {

// A tray's last word where its user has chosen "Quit".
struct tray_quit_t : packet_class_t<tray_quit_t, 8, 0> {
    void fields(record_io_t& /*io*/) override {}
};

} // namespace ipc
