#include "session/host/host_features.h"

#include <memory>
#include <mutex>

#include "desktop/login_manager.h"
#include "feature/shared_desktop.h"

namespace app {

namespace {

class block_input_t final : public session_feature_t {
public:
    explicit block_input_t(input_blocker_t& blocker)
        : session_feature_t({permission_id_t::block_input}), blocker_(blocker) {}
    void set_active(bool on) override { on ? blocker_.block() : blocker_.release(); }

private:
    input_blocker_t& blocker_;
};

// The viewer works here unseen: the monitors are dark, and nobody else touches the keyboard.
class privacy_t final : public session_feature_t {
public:
    explicit privacy_t(feature_session_t& session)
        : session_feature_t({permission_id_t::privacy_feature}), session_(session) {}

    void set_active(bool on) override {
        shared_desktop_t& desktop = *session_.process().desktop;
        if (!on) {
            if (std::exchange(has_begun_, false)) {
                desktop.dark_screen.end(this);
                desktop.blocker.release();
            }
            return;
        }
        const auto fail = [&session = session_] { session.fail(permission_id_t::privacy_feature); };
        has_begun_ = desktop.dark_screen.begin(this, fail);
        if (has_begun_)
            desktop.blocker.block();
        else
            fail();
    }

private:
    feature_session_t& session_;
    bool has_begun_ = false;
};

// Nobody finds the desktop open when the last viewer has gone, if one of them wanted that.
class lock_t final : public session_feature_t {
public:
    struct viewers_t { // of this desktop: who has only its files, or a VPN, doesn't see it
        std::mutex mutex;
        uint32_t count = 0;
        bool wants_lock = false; // one who has gone
    };
    lock_t(feature_session_t& session, std::shared_ptr<viewers_t> viewers)
        : session_feature_t({permission_id_t::lock_desk}), session_(session), viewers_(std::move(viewers)) {}

    void set_active(bool on) override { is_wanted_ = on; }
    void on_stage(stage_t stage, result_t reason) override {
        const bool is_viewer = session_.is_for(peer::session_channel_bit_t::tramix);
        if (stage == stage_t::running && is_viewer && !std::exchange(is_counted_, true)) {
            const std::lock_guard guard(viewers_->mutex);
            ++viewers_->count;
        } else if (stage == stage_t::ended && std::exchange(is_counted_, false) && leaves(reason)) {
            session_.process().desktop->lock();
        }
    }

private:
    bool leaves(result_t reason) { // true: a locked screen
        const std::lock_guard guard(viewers_->mutex);
        --viewers_->count;
        viewers_->wants_lock |= is_wanted_;
        // The user goes on working at this screen, or it isn't his any more.
        if (reason == tramix_switched_sides || reason == tramix_console_disconnected)
            viewers_->wants_lock = false;
        return viewers_->count == 0 && std::exchange(viewers_->wants_lock, false);
    }

    feature_session_t& session_;
    const std::shared_ptr<viewers_t> viewers_;
    bool is_counted_ = false;
    bool is_wanted_ = false;
};

} // namespace

feature_list_t basic_host_features() {
    using made_t = std::unique_ptr<session_feature_t>;
    return {
        [](feature_session_t& session) -> made_t {
            input_blocker_t& blocker = session.process().desktop->blocker;
            return blocker.available() ? std::make_unique<block_input_t>(blocker) : nullptr;
        },
        [](feature_session_t& session) -> made_t {
            const bool can = session.process().desktop->dark_screen.available();
            return can ? std::make_unique<privacy_t>(session) : nullptr;
        },
        [viewers = std::make_shared<lock_t::viewers_t>()](feature_session_t& session) -> made_t {
            return has_login_manager() ? std::make_unique<lock_t>(session, viewers) : nullptr;
        },
    };
}

} // namespace app
