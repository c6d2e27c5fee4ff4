#include "base/text/display_text.h"
#include "ui/recordings/recording_parts.h"
#include "ui/toolkit/field_name.h"
#include "ui/toolkit/icon_button.h"
#include "ui/toolkit/image.h"
#include "ui/toolkit/texts.h"
#include "ui/toolkit/time_line.h"
#include "ui/toolkit/timer.h"

namespace app {

namespace {

constexpr uint32_t refresh_ms = 100;

constexpr icon_button_style_t control(const char* drawing, bool stays_on = false) {
    return {.drawing = {drawing, 16}, .pressed_background = color_t::grey(200, 255), .stays_on = stays_on};
}

class player_controls_t final : public session_piece_t {
public:
    explicit player_controls_t(recording_player_t& player) : player_(player) {
        name_field(line_, tr("kl.status.sess.remote.time"));
        restart_.set_tooltip(tr("kl.playback_panel.restart"));
        pause_.set_tooltip(tr("kl.playback_panel.pause"));
        constexpr struct {
            int factor;
            const char *drawing, *tooltip;
        } speeds[] = {{1, "play", "kl.playback_panel.normal"},
                      {2, "play_double", "kl.playback_panel.double"},
                      {3, "play_triple", "kl.playback_panel.triple"}};
        for (const auto& speed : speeds) {
            speed_buttons_.push_back(std::make_unique<icon_button_t>(
                control(speed.drawing, true), group_, [this, factor = speed.factor] {
                    player_.set_speed(factor);
                }));
            speed_buttons_.back()->set_tooltip(tr(speed.tooltip));
            speeds_.add(*speed_buttons_.back());
        }
        add(grow(column({.spacing = 5, .border = 5},
                        line_,
                        row({.spacing = 5}, restart_, pause_, speeds_, gap({20, 0}), centered(time_)))));
    }

private:
    void show() {
        const recording_player_t::status_t now = player_.status();
        const auto part = [&](uint64_t ms) {
            return now.length_ms ? static_cast<double>(ms) / static_cast<double>(now.length_ms) : 0;
        };
        line_.set(part(now.position_ms), part(now.aim_ms.value_or(0)));
        pause_.set_on(now.is_paused);
        time_.set_text(format_duration(now.position_ms) + " / " + format_duration(now.length_ms));
    }

    void seek(double place) {
        const uint64_t length_ms = player_.status().length_ms;
        const auto to_ms = static_cast<uint64_t>(place * static_cast<double>(length_ms));
        player_.seek(to_ms);
        name_field(line_, format_duration(to_ms) + " / " + format_duration(length_ms)); // which is read out
        show();
    }

    recording_player_t& player_;
    time_line_t line_{{this, &player_controls_t::seek}};
    icon_button_t restart_{control("rewind"), [this] {
                               player_.restart();
                               show();
                           }};
    icon_button_t pause_{control("pause", true), [this] { player_.set_paused(pause_.is_on()); }};
    radio_group_t group_;
    std::vector<std::unique_ptr<icon_button_t>> speed_buttons_;
    row_t speeds_{{.spacing = 5}};
    label_t time_{"00:00:00 / 00:00:00"};
    ui_timer_t clock_{refresh_ms, {this, &player_controls_t::show}};
};

} // namespace

std::unique_ptr<session_piece_t> player_icon(session_view_t& /*view*/) {
    return std::make_unique<session_piece_t>(layout_t{},
                                             std::make_unique<image_t>(drawing_t{"monitor_play"}));
}

std::unique_ptr<session_piece_t> player_controls(session_view_t& view) {
    recording_player_t* const player = view.session().player();
    return player ? std::make_unique<player_controls_t>(*player) : nullptr;
}

} // namespace app
