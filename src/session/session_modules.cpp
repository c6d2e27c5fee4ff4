#include "session/session_modules.h"

#include "desktop/login_manager.h"
#include "desktop/screen_lock.h"

namespace app {

namespace {

using module_ptr_t = std::shared_ptr<session_module_t>;

class input_module_t final : public session_module_t {
public:
    explicit input_module_t(shared_screen_t& screen) : screen_(screen) {}
    void set_active(bool on) override { screen_.allow_input(on); }

private:
    shared_screen_t& screen_;
};

// Shuts the local user out.
class block_input_module_t final : public session_module_t {
public:
    explicit block_input_module_t(input_blocker_t& blocker) : blocker_(blocker) {}
    void set_active(bool on) override { on ? blocker_.block() : blocker_.release(); }

private:
    input_blocker_t& blocker_;
};

// The viewer works here unseen: the monitors are dark, and nobody else touches the keyboard.
class privacy_module_t final : public session_module_t {
public:
    explicit privacy_module_t(const module_surroundings_t& surroundings) : surroundings_(surroundings) {}

    void set_active(bool on) override {
        shared_desktop_t& desktop = surroundings_.desktop;
        if (!on) {
            if (std::exchange(has_begun_, false)) {
                desktop.dark_screen.end(this);
                desktop.blocker.release();
            }
            return;
        }
        const auto fail = [fail = surroundings_.fail] { fail(permission_id_t::privacy_feature); };
        has_begun_ = desktop.dark_screen.begin(this, fail);
        if (has_begun_)
            desktop.blocker.block();
        else
            fail();
    }

private:
    const module_surroundings_t surroundings_;
    bool has_begun_ = false;
};

// Nobody finds the desktop open when the viewer has gone.
class lock_module_t final : public session_module_t {
public:
    explicit lock_module_t(bus_thread_t& bus) : bus_(bus) {}

    void on_session_end(result_t reason) override {
        // The user goes on working at this screen, or it isn't his any more.
        if (reason != tramix_switched_sides && reason != tramix_console_disconnected)
            lock_screen(bus_, [](bool) {});
    }

private:
    bus_thread_t& bus_;
};

struct row_t {
    permission_id_t permission;
    peer::capability_flags_t capabilities;
    module_ptr_t (*make)(const module_surroundings_t& surroundings);
};

using enum peer::capability_t;

template <class... T>
constexpr peer::capability_flags_t flags(T... capabilities) {
    return peer::capability_flags_t::of(capabilities...);
}

const row_t rows[] = {
    {permission_id_t::input,
     {},
     [](const auto& given) -> module_ptr_t { return std::make_shared<input_module_t>(given.screen); }},
    {permission_id_t::block_input,
     flags(block_input),
     [](const auto& given) -> module_ptr_t {
         if (!given.desktop.blocker.available())
             return nullptr;
         return std::make_shared<block_input_module_t>(given.desktop.blocker);
     }},
    {permission_id_t::lock_desk,
     {},
     [](const auto& given) -> module_ptr_t {
         if (!has_login_manager())
             return nullptr;
         return std::make_shared<lock_module_t>(given.desktop.bus);
     }},
    {permission_id_t::privacy_feature,
     flags(privacy_feature),
     [](const auto& given) -> module_ptr_t {
         if (!given.desktop.dark_screen.available())
             return nullptr;
         return std::make_shared<privacy_module_t>(given);
     }},
    {permission_id_t::restart,
     flags(remote_restart, force_remote_restart),
     [](const auto& /*given*/) -> module_ptr_t { // the service does it
         return has_login_manager() ? std::make_shared<session_module_t>() : nullptr;
     }},
};

// Of the features that have no row yet.
constexpr auto without_module = flags(sound_src, clip_paste_files, clip_src_files, sysinfo,
                                      filetransfer_server, whiteboard, tcp_tunnel, vpn);

} // namespace

session_modules_t make_session_modules(const module_surroundings_t& surroundings) {
    session_modules_t modules;
    for (const row_t& row : rows)
        modules[row.permission] = row.make(surroundings);
    return modules;
}

peer::capability_flags_t missing_capabilities(const session_modules_t& modules) {
    peer::capability_flags_t missing = without_module;
    for (const row_t& row : rows) {
        if (!modules[row.permission])
            missing = peer::capability_flags_t(missing.word() | row.capabilities.word());
    }
    return missing;
}

} // namespace app
