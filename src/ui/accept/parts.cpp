#include "ui/accept/parts.h"

namespace app {

// None yet.
const caller_parts_t caller_parts = {.panels = {}};

caller_panels_t::caller_panels_t(config_store_t& settings) {
    add(strip_);
    for (const caller_parts_t::panel_t part : caller_parts.panels) {
        auto made = part(settings);
        if (!made)
            continue;
        buttons_.push_back(
            std::make_unique<button_t>(made->title, [this, index = panels_.size()] { select(index); }));
        strip_.add(grow(*buttons_.back()));
        add(grow(*made));
        panels_.push_back(std::move(made));
    }
    set_visible(!panels_.empty());
    strip_.set_visible(panels_.size() > 1);
    if (!panels_.empty())
        select(0);
}

void caller_panels_t::set_session(accept_session_t* session) {
    for (const auto& panel : panels_)
        panel->set_session(session);
}

void caller_panels_t::refresh() {
    for (const auto& panel : panels_)
        panel->refresh();
}

void caller_panels_t::select(size_t index) {
    for (size_t other = 0; other < panels_.size(); ++other)
        panels_[other]->set_visible(other == index);
}

} // namespace app
