#include "recordings/recording_control.h"
#include "ui/recordings/recording_parts.h"
#include "ui/toolkit/icon_button.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

class recording_button_t final : public session_piece_t {
public:
    explicit recording_button_t(recording_control_t& recording) : recording_(recording) { add(button_); }

    void refresh() override {
        using state_t = local::recording_state_t;
        const auto state = recording_.state();
        drawing_t drawing = {state == state_t::on ? "stop" : "record", 20};
        if (state != state_t::off)
            drawing.color = state == state_t::on ? alert_red : warning_amber;
        button_.set_style({.drawing = drawing});
        button_.set_tooltip(tr(state == state_t::on       ? "kl.main_bar.stop_recording"
                               : state == state_t::failed ? "kl.main_bar.recording_failed"
                                                          : "kl.main_bar.start_recording"));
        set_visible(recording_.can());
    }

private:
    recording_control_t& recording_;
    icon_button_t button_{{},
                          [this] { recording_.set_on(recording_.state() != local::recording_state_t::on); }};
};

} // namespace

std::unique_ptr<session_piece_t> recording_button(session_view_t& view) {
    recording_control_t* const recording = view.session().find<recording_control_t>();
    return recording ? std::make_unique<recording_button_t>(*recording) : nullptr;
}

} // namespace app
