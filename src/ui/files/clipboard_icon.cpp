#include "base/system/clocks.h"
#include "channels/clipboard.h"
#include "ui/files/file_parts.h"
#include "ui/toolkit/icon_button.h"
#include "ui/toolkit/progress.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr uint64_t double_click_ms = 400;

constexpr icon_button_style_t icon_style(bool has_files) {
    constexpr color_t faint = {64, 64, 64, 80}; // as drawings of what is switched off
    return {.drawing = {"file_down", 16, has_files ? strong_blue : faint}, .border = 0};
}

// Files that were copied on the other screen: two clicks fetch them, and later open their folder again.
class clipboard_icon_t final : public session_piece_t {
public:
    explicit clipboard_icon_t(session_t& session) : session_(session) { add(icon_, progress_); }

    void refresh() override {
        const clipboard_t* const clipboard = session_.find<clipboard_t>();
        set_visible(clipboard && session_.is_live() &&
                    session_.is_for(peer::session_channel_bit_t::clipboard));
        const offered_files_t files = clipboard ? clipboard->files() : offered_files_t();
        const bool is_coming = files.kind == offered_files_t::coming;
        progress_.set_visible(is_coming);
        progress_.set_value(files.percent);
        icon_.set_visible(!is_coming);
        if (std::exchange(shown_, files.kind) == files.kind)
            return;
        const bool has_files = files.kind != offered_files_t::none;
        icon_.set_style(icon_style(has_files));
        icon_.set_tooltip(
            tr(has_files ? "kl.status.tooltip.clipboard_files" : "kl.accept.file_transfer.text"));
    }

private:
    void on_click() {
        const uint64_t now = monotonic_ms();
        if (now - std::exchange(clicked_ms_, now) > double_click_ms)
            return;
        clicked_ms_ = 0;
        if (clipboard_t* const clipboard = session_.find<clipboard_t>())
            clipboard->take_files();
    }

    session_t& session_;
    uint64_t clicked_ms_ = 0;
    std::optional<offered_files_t::kind_t> shown_;
    icon_button_t icon_{icon_style(false), {this, &clipboard_icon_t::on_click}};
    progress_bar_t progress_;
};

} // namespace

std::unique_ptr<session_piece_t> clipboard_icon(session_view_t& view) {
    return std::make_unique<clipboard_icon_t>(view.session());
}

} // namespace app
