#pragma once

#include "ui/main/own_address_group.h"
#include "ui/main/page.h"
#include "ui/toolkit/tile_box.h"

namespace app {

// What is new in this version, and what to do first. It comes once for each version.
class welcome_page_t final : public page_t {
public:
    explicit welcome_page_t(page_frame_t& frame);
    ~welcome_page_t() override { port_.close(); }
    void on_shown() override {} // who has begun to type an address goes on
    void refresh() override { own_address_.refresh(); }

private:
    void show_offers();

    application_t& application_;
    own_address_group_t own_address_;
    std::unique_ptr<widget_t> alias_;
    msg_port_t port_;
    config_observer_t observer_; // the last member: its calls use the others
};

} // namespace app
