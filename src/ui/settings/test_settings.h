/*
 * Plays both the application and the main window for a real settings panel, so that a test can
 * click through pages and then look at the files behind them. The first show() builds the store,
 * the computers, the panel and its window, in that order; later calls turn the page. What a page
 * asks of the main window is mostly appended to one text, events, which tests can compare. close()
 * takes the window down but keeps the store, so that another show() opens the same settings again.
 */
#pragma once

#include "security/test_installation.h"
#include "session/viewer/viewer_features.h"
#include "ui/settings/panel.h"
#include "ui/test_spoken.h"
#include "ui/test_windows.h"

// For tests only.
namespace app {

// Somebody in front of the settings, with real files behind them. It is his own installation, unless the
// administrator has made it.
//
//   TEST_F(settings, are_stored_at_once) {
//       show(settings_number::capture);
//       use_windows([&](test_desktop_t& desktop) {
//           desktop.click("Use XDamage");
//           EXPECT_TRUE(becomes("user.conf", "kl.image.use_xdamage=false"));
//       });
//   }
class settings_test_t : public testing::Test, private application_t, private page_frame_t {
protected:
    settings_test_t() { pool_.start(); }
    // The window is built around the panel, so it has to go before the panel does.
    ~settings_test_t() override {
        window_.reset();
        panel_.reset();
    }

    enum class installation_t { own, of_computer };
    // The installation counts at the first call alone: the store outlives close(), and a later
    // call with another installation finds it already there.
    void show(uint32_t page, installation_t installation = installation_t::own) {
        if (!store) {
            store.emplace();
            installation == installation_t::own ? files.start_administrator(*store)
                                                : files.start_frontend(*store);
        }
        if (!panel_) {
            // The computers come before the panel, because computers() dereferences the optional
            // and the panel may ask for them as soon as it exists.
            computers_.emplace(service_, *store, translations(), test_windows().thread);
            panel_.emplace(static_cast<application_t&>(*this), static_cast<page_frame_t*>(this));
            window_.emplace(window_style_t{.title = "settings",
                                           .size = {test_screen.width - 20, test_screen.height - 40}},
                            *panel_);
            window_->show();
        }
        panel_->show(page);
    }
    void close() {
        window_.reset();
        panel_.reset();
        computers_.reset();
    }
    bool may_close(const callable_t<void()>& then) { return panel_->may_close(then); }
    GtkWidget* window_widget() const { return window_->gtk(); }
    settings_place_t place(dialog_host_t& dialogs) { // for controls without a page
        return {.application = *this,
                .settings = *store,
                .dialogs = dialogs,
                .main_window = this,
                .layer = layer_id_t::user,
                .unlock = {},
                .is_locked = false};
    }
    // Waits until the file has the line, or has it no more. Newlines around both texts tie the
    // match to whole lines: "a=1" is sought as "\na=1\n" and isn't found in "a=10". A line ending
    // in "=" gets no closing newline, so "!a=" waits until no line begins with "a=".
    bool becomes(const char* file, const char* line) const { // which may begin with "!": it isn't there
        const bool is_wanted = *line != '!';
        // Adding the negated flag to the pointer skips the "!" where there is one.
        std::string text = "\n" + std::string(line + !is_wanted);
        if (!text.ends_with('=')) // any value
            text += "\n";
        return eventually(
            [&] { return (("\n" + files.read(file)).find(text) != std::string::npos) == is_wanted; });
    }

    const test_installation_t files;
    std::optional<config_store_t> store;
    std::string events; // what the pages want of the main window
    lasting_sender_t service_;

private:
    session_t::surroundings_t surroundings() override {
        return {.pool = pool_,
                .ui = test_windows().thread,
                .x11 = x11_,
                .settings = *store,
                .features = features_,
                .open_link = [](const auto&) {},
                .owner = [] { return local::person_t(); }};
    }
    lasting_sender_t& service() override { return service_; }
    // Each event ends with a space, so that several in a row stay apart, as in "new settings/3 end
    // ".
    void open_window(const string_t& /*address*/, uint32_t /*channels*/) override { events += "new window "; }
    void open_settings(uint32_t page) override { events += "new settings/" + std::to_string(page) + " "; }
    ref_ptr<ipc::network_state_t> network() const override { return nullptr; }
    void end() override { events += "end "; }

    application_t& application() override { return *this; }
    window_t& window() override { return *window_; }
    computers_t& computers() override { return *computers_; }
    void show_page(main_page_kind_t kind, uint32_t section) override {
        events += "page " + std::to_string(static_cast<uint32_t>(kind)) + "/" + std::to_string(section) + " ";
    }
    void close_page(main_page_kind_t /*kind*/) override {}
    // Leaves the same mark as end(), so events doesn't tell the two apart.
    void close_window() override { events += "end "; }
    void call(const string_t& /*address*/, uint32_t /*channels*/) override {}
    void play(const string_t& /*recording*/) override {}
    // Nothing keeps this window busy: the call runs at once, before when_free() returns.
    void when_free(callable_t<void()> call) override { call(); }

    const feature_list_t features_ = basic_viewer_features();
    x_dispatcher_t x11_{test_windows().desktop.display().c_str()};
    worker_pool_t pool_{1};
    std::optional<computers_t> computers_;
    std::optional<settings_panel_t> panel_;
    std::optional<window_t> window_;
};

} // namespace app
