#pragma once

#include <memory>
#include <vector>

#include "base/system/user.h"
#include "base/threads/msg_port.h"
#include "session/host/accept_window.h"
#include "ui/accept/caller_page.h"
#include "ui/toolkit/dialog.h"
#include "ui/toolkit/tabs.h"
#include "ui/toolkit/timer.h"
#include "ui/toolkit/title_strip.h"
#include "ui/toolkit/window_protection.h"

namespace app {

// The window in which the local user meets all who see his computer: a page for each.
//
//   backend_runner_t runner(...);
//   callers_window_t window({.settings = runner.settings(),
//                            .ui = ui,
//                            .injector = runner.desktop().injector,
//                            .end_sessions = {&runner, &backend_runner_t::end_sessions},
//                            .end_if_unused = {&runner, &backend_runner_t::end_if_unused}});
//   runner.start(&window);
//
// It comes to the front by itself, but never takes the keyboard: who writes elsewhere goes on writing.
class callers_window_t final : public accept_window_t {
public:
    struct backend_t {
        config_store_t& settings;
        dispatcher_t& ui; // the thread of the windows
        input_injector_t& injector;
        callable_t<void()> end_sessions;
        callable_t<void()> end_if_unused;
        bool has_own_title = is_system_user(); // where no window manager runs
    };
    explicit callers_window_t(backend_t backend);
    ~callers_window_t() override;

    void add_session(accept_session_t& session) override;
    void update_session(accept_session_t& session) override;
    void remove_session(accept_session_t& session, result_t reason) override;
    bool has_pages() const override { return !pages_.empty(); }

private:
    caller_page_t* find(const accept_session_t& session) const;
    void turn_to_next();
    void close_page(const caller_page_t& page); // and ends its session
    void ask_close_page(const caller_page_t& page);
    bool has_news() const;
    void ask_close();
    void end_all();
    void minimize();
    void on_accepted();
    void show_titles();
    void keep_in_front();
    void call_user(bool comes_to_top);
    void show_seen();

    const backend_t backend_;
    const window_protection_t protection_;
    bool is_seen_ = false; // else it is an icon
    bool is_kept_in_front_ = false;
    tab_view_t tabs_;
    dialog_area_t content_{tabs_};
    title_strip_t title_;
    column_t all_;
    window_t window_;
    std::vector<std::unique_ptr<caller_page_t>> pages_;
    caller_page_t* next_ = nullptr; // has just come, and isn't in front yet
    ui_timer_t turn_{{this, &callers_window_t::turn_to_next}};
    msg_port_t port_;
};

} // namespace app
