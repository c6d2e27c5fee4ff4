#pragma once

#include <mutex>
#include <optional>
#include <vector>

#include "base/names.h"
#include "config/settings_map.h"

namespace app {

// What a viewer has chosen for one computer. Any thread may use it, and its settings.
class peer_choices_t {
public:
    // `on_change` comes after each change, on any thread, with the store locked: it posts.
    peer_choices_t(config_store_t& store, callable_t<void()> on_change);

    // By local::storage_name(). What was stored of him goes, where choices aren't remembered.
    void set_peer(string_t name);

private:
    template <class T>
    friend class peer_setting_t;

    config_store_t& store_;
    const callable_t<void()> on_change_;
    mutable std::mutex mutex_; // guards the next two, and what settings hold for this session only
    string_t peer_;
    std::vector<const char*> keys_; // of all that he can choose
    setting_t<bool> is_remembered_;
};

// A choice for one computer. Where there is none, that for all computers counts, and so it does where a
// customised build has fixed it.
//
// It begins as the last session has left it. Where two windows show the same computer, each has its own then,
// and keeps it where the user wants no choices remembered from now on.
template <class T>
class peer_setting_t {
public:
    // Without a common key, it is off for all others.
    peer_setting_t(peer_choices_t& choices, const char* own_key, const char* common_key = nullptr)
        : choices_(choices), own_key_(own_key),
          own_(choices.store_, layer_id_t::user, own_key, choices.on_change_) {
        {
            const std::lock_guard guard(choices.mutex_);
            choices.keys_.push_back(own_key);
        }
        if (common_key) {
            common_.emplace(choices.store_, layer_id_t::user, common_key, choices.on_change_);
            last_common_ = common_->get();
        }
    }

    T get() const {
        {
            const std::lock_guard guard(choices_.mutex_);
            if (chosen_)
                return *chosen_;
            if (kept_for_ != choices_.peer_)
                read_kept();
            if (kept_ && !is_fixed())
                return *kept_;
        }
        return common_ ? common_->get() : T{};
    }

    // Where choices aren't remembered, it holds for this session.
    void set(T value) {
        string_t peer;
        {
            const std::lock_guard guard(choices_.mutex_);
            peer = choices_.peer_;
            const bool is_stored = choices_.is_remembered_.get() && !peer.is_empty() && !is_fixed();
            chosen_ = is_stored || is_fixed() ? std::nullopt : std::optional(value);
            if (is_stored) {
                kept_for_ = peer;
                kept_ = value;
            } else {
                peer = {};
            }
        }
        if (!peer.is_empty())
            own_.set(peer, setting_type_t<T>::to_text(value));
        choices_.on_change_(); // the store tells nothing where another window has chosen the same before
    }
    bool is_fixed() const { return common_ && common_->is_fixed(); }
    // Where it is fixed, too, while something else holds for now.
    bool can_choose() const { return !is_fixed() || get() != common_->get(); }
    void set_for_now(T value) { // until the next choice, which may be remembered
        const std::lock_guard guard(choices_.mutex_);
        chosen_ = value;
    }
    void end_for_now() { // what was chosen before counts again
        const std::lock_guard guard(choices_.mutex_);
        chosen_.reset();
    }
    // Who has just chosen something for all computers wants it for this one, too, whatever he chose before.
    void follow_common() {
        const T common = common_->get();
        {
            const std::lock_guard guard(choices_.mutex_);
            if (std::exchange(last_common_, common) == common)
                return;
        }
        set(common);
    }

private:
    void read_kept() const { // with the lock
        kept_for_ = choices_.peer_;
        kept_.reset();
        const auto text = choices_.is_remembered_.get() ? own_.get(kept_for_) : std::nullopt;
        T value{};
        if (text && setting_type_t<T>::parse(*text, value))
            kept_ = value;
        else if (text)
            log_malformed_setting(own_key_, *text, setting_type_t<T>::name);
    }

    peer_choices_t& choices_;
    const char* const own_key_;
    settings_map_t own_;
    std::optional<setting_t<T>> common_;
    T last_common_{};
    std::optional<T> chosen_;
    mutable string_t kept_for_;     // this computer
    mutable std::optional<T> kept_; // as its settings had it, or have it since this session's choice
};

} // namespace app
