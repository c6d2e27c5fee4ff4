#include "ui/session/session_menus.h"
#include "ui/toolkit/color_grid.h"

namespace app {

namespace {

constexpr uint32_t diagnostic_level = 6; // of the log

// Shows for each tile of the picture how the last frame has brought it: see fragment_map_t.
class fragment_monitor_t {
public:
    explicit fragment_monitor_t(viewed_screen_t& screen) : screen_(screen) {
        window_.on_close([this] {
            screen_.on_fragments(nullptr);
            window_.hide();
        });
    }
    ~fragment_monitor_t() { screen_.on_fragments(nullptr); }
    void show() {
        window_.show();
        screen_.on_fragments([this](const fragment_map_t& map) {
            constexpr color_t colors[] = {
                rgb(25, 230, 0), rgb(127, 0, 255), rgb(255, 255, 0), rgb(255, 25, 0), black};
            std::vector<color_t> cells;
            for (const fragment_map_t::cell_t cell : map.cells)
                cells.push_back(colors[cell]);
            grid_.set(map.columns, std::move(cells));
        });
    }

private:
    viewed_screen_t& screen_;
    color_grid_t grid_;
    window_t window_{{.title = "Fragment monitor", .size = {500, 500}}, grid_};
};

} // namespace

std::vector<menu_item_t> fragment_item(session_view_t& view) {
    const config_store_t& settings = view.application().surroundings().settings;
    const callable_t<bool()> is_wanted = [&settings] {
        return settings.read_uint32("kl.trace.level").value_or(0) >= diagnostic_level;
    };
    const auto monitor = std::make_shared<std::unique_ptr<fragment_monitor_t>>();
    return {{.is_visible = is_wanted},
            {.text = "Fragment monitor",
             .drawing = {"tiles"},
             .chosen =
                 [&view, monitor] {
                     if (!*monitor)
                         *monitor = std::make_unique<fragment_monitor_t>(view.session().screen());
                     (*monitor)->show();
                 },
             .is_visible = is_wanted}};
}

} // namespace app
