#include "app/machine_description.h"

#include <X11/Xlib.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <memory>
#include <string>

#include "base/system/platform.h"
#include "base/system/user.h"
#include "base/text/views.h"
#include "display/screen_layout.h"

namespace app {

namespace {

char_view_t find_line(char_view_t text, char_view_t mark) {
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

std::string output_of(const char* command) {
    constexpr size_t most = 1u << 20;
    std::string output;
    const std::unique_ptr<FILE, int (*)(FILE*)> pipe(popen(command, "re"), pclose);
    char part[4096];
    for (size_t size = 0;
         pipe && output.size() < most && (size = std::fread(part, 1, sizeof part, pipe.get()));)
        output.append(part, size);
    return output;
}

string_t short_host_name() {
    char name[256] = {};
    gethostname(name, sizeof name - 1);
    const char_view_t whole = name;
    return whole.substr(0, whole.find('.'));
}

} // namespace

string_t find_after_first_colon(char_view_t text, char_view_t mark) {
    const char_view_t line = find_line(text, mark);
    return behind(line, line.find(':'));
}

string_t find_after_last_colon(char_view_t text, char_view_t mark) {
    const char_view_t line = find_line(text, mark);
    return behind(line, line.rfind(':'));
}

vorlix::machine_info_t describe_machine(x_dispatcher_t& x11) {
    std::ifstream file("/proc/cpuinfo");
    const std::string processors{std::istreambuf_iterator<char>(file), {}};

    vorlix::machine_info_t machine;
    machine.host_name = short_host_name();
    machine.user_name = user_name_lookup();
    machine.operating_system = distribution_description();
    machine.address_width = is_64bit_machine() ? 64 : 32;
    machine.cpu_model = find_after_first_colon(processors, "model name");
    machine.processors = static_cast<uint8_t>(std::clamp(sysconf(_SC_NPROCESSORS_ONLN), 0l, 255l));
    machine.memory = static_cast<uint32_t>(
        static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(sysconf(_SC_PAGESIZE)) >> 20);
    machine.graphics_adapter = find_after_last_colon(output_of("lspci 2>/dev/null"), "VGA");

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
