#include "app/machine_description.h"

#include <X11/Xlib.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <iterator>
#include <string>

#include "base/net/host.h"
#include "base/processes/command.h"
#include "base/system/platform.h"
#include "base/system/user.h"
#include "base/text/views.h"
#include "display/screen_layout.h"

namespace app {

namespace {

constexpr uint32_t patience_ms = 10000;

char_view_t find_line(char_view_t text, char_view_t mark) { // the first one that holds the mark
    const size_t place = text.find(mark);
    if (place == text.npos)
        return {};
    const size_t before = text.substr(0, place).rfind('\n');
    const char_view_t line = text.substr(before == text.npos ? 0 : before + 1);
    return line.substr(0, line.find('\n'));
}

string_t behind(char_view_t line, size_t colon) {
    return colon == line.npos ? string_t("Unknown") : string_t(view_trim(line.substr(colon + 1)));
}

} // namespace

vorlix::machine_info_t describe_machine(x_dispatcher_t& x11) {
    std::ifstream file("/proc/cpuinfo");
    const std::string processors{std::istreambuf_iterator<char>(file), {}};

    vorlix::machine_info_t machine;
    machine.host_name = host_name_short();
    machine.user_name = user_name_lookup();
    machine.operating_system = distribution_description();
    machine.address_width = is_64bit_machine() ? 64 : 32;
    const char_view_t model = find_line(processors, "model name");
    machine.cpu_model = behind(model, model.find(':'));
    machine.processors = static_cast<uint8_t>(std::clamp(sysconf(_SC_NPROCESSORS_ONLN), 0l, 255l));
    machine.memory = static_cast<uint32_t>(system_total_ram() >> 20);
    const string_t devices = run_command({"lspci"}, patience_ms).output;
    const char_view_t adapter = find_line(devices, "VGA");
    machine.graphics_adapter = behind(adapter, adapter.rfind(':'));

    const screen_layout_t layout = screen_t(x11).layout();
    for (const monitor_t& monitor : layout.monitors()) {
        const auto side = [](int length) { return static_cast<uint16_t>(std::clamp(length, 0, 0xffff)); };
        machine.monitors.push({monitor.is_primary, side(monitor.rect.width()), side(monitor.rect.height())});
    }
    x11.send([&] {
        machine.display_depth =
            static_cast<uint8_t>(DefaultDepth(x11.display(), DefaultScreen(x11.display())));
    });
    return machine;
}

} // namespace app
