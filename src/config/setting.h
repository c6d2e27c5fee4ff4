#pragma once

#include <atomic>
#include <concepts>
#include <limits>
#include <utility>

#include "base/bytes/blob.h"
#include "base/containers/ref_ptr.h"
#include "base/system/color.h"
#include "base/text/format.h"
#include "base/text/parse.h"
#include "config/store.h"

namespace base {

// How each type of setting is written and read, and what errors call it.
template <class T>
struct setting_type_t;

template <>
struct setting_type_t<bool> {
    static constexpr const char* name = "bool";
    static constexpr auto parse = string_parse_bool;
    static string_t to_text(bool value) { return value ? "true" : "false"; }
};
template <std::unsigned_integral T>
struct setting_type_t<T> {
    static constexpr const char* name = sizeof(T) == 2   ? "uint16_t"
                                        : sizeof(T) == 4 ? "uint32_t"
                                                         : "uint64_t";
    static bool parse(char_view_t text, T& out) {
        uint64_t value = 0;
        if (!string_parse_uint64(text, value) || value > std::numeric_limits<T>::max())
            return false;
        out = static_cast<T>(value);
        return true;
    }
    static string_t to_text(T value) { return string_format("%u", value); }
};
template <>
struct setting_type_t<color_t> {
    static constexpr const char* name = "color_t";
    static constexpr auto parse = string_parse_color;
    static string_t to_text(color_t value) { return value.to_string(); }
};
template <>
struct setting_type_t<string_t> {
    static constexpr const char* name = "string_t";
    static bool parse(char_view_t text, string_t& out) { return out = text, true; }
    static const string_t& to_text(const string_t& value) { return value; }
};

// What a setting holds, for readers on any thread: a reader gets one whole value and waits for nobody.
template <class T>
class setting_cache_t {
public:
    bool load(T& out) const { // false where there is no value
        if (!is_set_.load(std::memory_order_acquire))
            return false;
        out = value_.load(std::memory_order_relaxed);
        return true;
    }
    void store(const T& value) {
        value_.store(value, std::memory_order_relaxed);
        is_set_.store(true, std::memory_order_release);
    }
    void clear() { is_set_.store(false, std::memory_order_relaxed); }

private:
    std::atomic<T> value_;
    std::atomic<bool> is_set_ = false;
};

template <>
class setting_cache_t<string_t> {
public:
    bool load(string_t& out) const {
        const ref_ptr<text_t> current = text_;
        if (current)
            out = current->text;
        return static_cast<bool>(current);
    }
    void store(const string_t& value) { text_ = make_ref<text_t>(value); }
    void clear() { text_ = nullptr; }

private:
    struct text_t : ref_object_t {
        explicit text_t(string_t value) : text(std::move(value)) {}
        const string_t text;
    };
    ref_ptr<text_t> text_;
};

// One setting, as a member of whoever needs it:
//
//   setting_t<bool> show_tile_{store, layer_id_t::user, "kl.discovery.show_tile",
//                              callable_t<void()>(this, &page_t::refresh)};
//   if (show_tile_.get()) ...
//
// Reading costs no look-up and never waits: the store hands over each new value before it calls any observer.
// Any thread may read.
//
// The observer hears of this key and of those that begin with it. config_observer_t tells when it may run:
// members that it needs stand in front of the setting.
template <class T>
class setting_t {
public:
    // Writes go to that layer; with none, nothing is ever written.
    setting_t(config_store_t& store, layer_id_t layer, string_t key, callable_t<void()> observer = nullptr)
        : store_(store), layer_(layer), key_(key),
          observer_(
              store, std::move(key), [this](const auto& found) { take(found); }, std::move(observer)) {}

    // The value that counts, of whichever layer. Where a text isn't of this type, which is logged, the
    // built-in default stands in for it.
    T get() const;
    bool is_fixed() const { return is_fixed_layer(source()); } // no user can change it
    layer_id_t source() const { return source_.load(std::memory_order_relaxed); }

    bool set(const T& value) { return store_.write(layer_, key_, setting_type_t<T>::to_text(value)); }
    // Leaves the layer alone where the value that counts is this one already, and then returns false.
    bool set_if_new(const T& value) { return get() != value && (set(value), true); }

    const string_t& key() const { return key_; }

private:
    void take(const std::optional<config_value_t>& found);

    config_store_t& store_;
    const layer_id_t layer_;
    const string_t key_;
    setting_cache_t<T> cache_;
    std::atomic<layer_id_t> source_ = layer_id_t::none;
    bool is_malformed_ = false;  // only for take(), which runs under the store's lock
    config_observer_t observer_; // the last member: its calls use the others
};

void log_missing_setting(const string_t& key); // a mistake of the program: the process ends
void log_malformed_setting(const string_t& key, const string_t& text, const char* type);

template <class T>
T setting_t<T>::get() const {
    T value{};
    if (!cache_.load(value))
        log_missing_setting(key_);
    return value;
}

template <class T>
void setting_t<T>::take(const std::optional<config_value_t>& found) {
    source_.store(found ? found->layer : layer_id_t::none, std::memory_order_relaxed);
    if (!found)
        return cache_.clear();
    T value{};
    const bool was_malformed = std::exchange(is_malformed_, !setting_type_t<T>::parse(found->text, value));
    if (is_malformed_) {
        if (!was_malformed) // this runs often
            log_malformed_setting(key_, found->text, setting_type_t<T>::name);
        const auto standard = store_.read(key_, layer_id_t::defaults);
        if (!standard || !setting_type_t<T>::parse(standard->text, value))
            value = T{};
    }
    cache_.store(value);
}

// Byte blocks are stored as hexadecimal text.
blob_t config_read_blob(const config_store_t& store, char_view_t key); // no block where the key is absent
bool config_write_blob(config_store_t& store, layer_id_t layer, char_view_t key, const blob_t& blob);

} // namespace base
