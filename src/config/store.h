#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "base/containers/array.h"
#include "base/containers/callable.h"
#include "base/containers/string_lists.h"
#include "base/threads/locks.h"
#include "base/threads/msg_port.h"
#include "config/config_file.h"

namespace base {

struct config_layer_t;
class config_observer_t;

// The layers of the configuration, by rank: a value in a higher one hides those below it. The numbers travel
// between the processes of an installation.
enum class layer_id_t : uint32_t {
    none = 0,
    defaults = 1,           // every key has a value here
    interactive_access = 2, // what a system-wide installation changes in them
    custom_defaults = 5,    // of a customised build
    system = 6,             // system.conf, the administrator's
    user = 7,               // user.conf
    service = 8,            // service.conf, the secrets of this computer
    managed = 9,            // these three are fixed: no user can change what they hold
    custom_overrides = 11,
    fixed = 12,
    any = 13, // to read or reload them all
};

constexpr bool is_fixed_layer(layer_id_t id) {
    return id == layer_id_t::managed || id == layer_id_t::custom_overrides || id == layer_id_t::fixed;
}

struct config_value_t {
    string_t text;
    layer_id_t layer;

    bool is_fixed() const { return is_fixed_layer(layer); }
};

struct config_entry_t {
    string_t name; // what follows the prefix that was asked for
    string_t value;

    friend bool operator==(const config_entry_t&, const config_entry_t&) = default;
};

// A value that a managing party fixes from afar. Within its layer it hides the layer's own value, and the
// higher group hides the lower one.
struct config_override_t {
    uint16_t layer_index; // as policy messages count the layers
    uint16_t group;
    string_t key;
    string_t value; // means nothing where an override is removed
};

// The settings of a process: texts under dotted keys ("kl.trace.level"), in layers.
//
//   if (const auto level = store.read("kl.trace.level")) use(level->text);
//   store.write(layer_id_t::user, "kl.ui.lang", "de");
//
// Code that needs one key again and again holds a setting_t, whose reads cost no look-up.
//
// Any thread may use the store. Whoever changes a value calls the observers, on the changing thread and with
// the store locked: they may read and write settings, and else only post. They never wait for another thread.
//
// Saving takes tens of milliseconds. A thread that can't spare them gives the store another one to save on:
//
//   store.save_on(disk);
//   store.write(layer_id_t::service, "kl.vorlix.pkey", key);                        // returns at once
//   fiber_run_on(disk, [&] { is_safe = store.save(layer_id_t::service); });         // only this fiber waits
class config_store_t {
public:
    config_store_t();
    ~config_store_t(); // after all of its settings and observers
    config_store_t(const config_store_t&) = delete;
    config_store_t& operator=(const config_store_t&) = delete;

    // A layer stays for the life of the store. A second one with the same id is refused.
    void add_text_layer(layer_id_t id, char_view_t text);
    // The file may be missing or unreadable: then the layer is empty. Whatever is saved gives it this mode.
    void add_file_layer(layer_id_t id, string_t path, uint32_t mode, bool is_read_only = false);

    // Once, at start-up: from now on, files are read and written on this thread alone, without the store's
    // lock, and the observers are told there of what others have changed. It outlives the store, which saves
    // in its destructor what is left. Until then the changing thread saves before it returns.
    void save_on(dispatcher_t& disk);

    // Called as observers are, after a save, with the id of the layer that this process has changed (any, for
    // several): it tells the other processes, which then reload().
    void set_layer_changed(callable_t<void(layer_id_t)> call);

    std::optional<config_value_t> read(char_view_t key, layer_id_t layer = layer_id_t::any) const;
    string_t read_text(char_view_t key, layer_id_t layer = layer_id_t::any) const; // "" without one
    // Both give nothing, too, for a text that is none.
    std::optional<bool> read_bool(char_view_t key) const;
    std::optional<uint32_t> read_uint32(char_view_t key) const;
    bool is_on(char_view_t key) const { return read_bool(key).value_or(false); }
    // "prefix.scope.name", or else "prefix.name". The layers' rank comes first: the general key of a higher
    // layer hides the scoped one of a lower layer.
    std::optional<config_value_t> read_scoped(char_view_t prefix, char_view_t scope, char_view_t name) const;
    // Everything under the prefix, each name once with its highest value: layer by layer, and sorted in each.
    array_t<config_entry_t> list_keys(char_view_t prefix) const;
    bool has_writable_value(char_view_t key) const; // a file holds it: somebody has set it
    bool can_write(layer_id_t layer) const;         // this process may change that layer's file

    // Both are saved at the end of a batch, or else at once. What can't be saved holds for the life of the
    // process, and is tried again with the next change.
    bool write(layer_id_t layer, char_view_t key, char_view_t value); // false where this process can't write
    bool erase(char_view_t key); // from all files; false where none has it

    // Changes a value by what it is, as when something is added to a list: of two processes that do so at
    // once, none undoes what the other did. The call gets what the layer holds, nothing where it hasn't the
    // key, and returns the new value, or nothing to leave it. It runs at once, and again inside the file's
    // lock, perhaps later and on another thread: it keeps copies of what it uses. False where it left the
    // value, or where this process can't write.
    using edit_t = callable_t<std::optional<string_t>(const std::optional<string_t>&)>;
    bool change(layer_id_t layer, char_view_t key, const edit_t& edit);

    // Returns when the layer's file holds all that was written before, or false when that can't be. It waits
    // for the disk, so no observer calls it. A batch's changes go with it.
    bool save(layer_id_t layer);

    // Writes into a layer made from text, too, which only start-up may do.
    bool put(layer_id_t layer, char_view_t key, char_view_t value);

    // Takes in what other processes and the user have changed in the files: at once, or soon on the thread
    // that save_on() named.
    bool reload(layer_id_t layer = layer_id_t::any); // false where there is no such layer

    void apply_overrides(std::span<const config_override_t> set, std::span<const config_override_t> removed);
    void replace_overrides(std::span<const config_override_t> set);

private:
    friend class config_batch_t;
    friend class config_observer_t;

    config_layer_t* find_layer(layer_id_t id) const;
    config_layer_t& make_layer(layer_id_t id);
    config_layer_t* add_layer(layer_id_t id);
    string_array_t take_values(config_layer_t& layer, std::optional<config_table_t> values);
    string_array_t change_layer(config_layer_t& layer, config_change_t change, bool replaces);
    void finish_change(const std::vector<config_layer_t*>& layers, string_array_t keys);
    enum class exchange_t { failed, unchanged, saved };
    exchange_t exchange_with_file(config_layer_t& layer, std::unique_lock<mutex_t>& lock,
                                  string_array_t& keys);
    string_array_t load(config_layer_t& layer);
    void exchange_later(const std::vector<config_layer_t*>& layers);
    void exchange_waiting();
    std::vector<config_layer_t*> file_layers() const;
    void refresh_settings(char_view_t prefix = {});
    void tell(const string_array_t& keys);
    void tell_processes(layer_id_t changed);

    log_source_t log_{"config"};
    mutable mutex_t mutex_; // guards all of this, and is held while observers run
    std::vector<std::unique_ptr<config_layer_t>> layers_; // the highest first
    std::vector<config_observer_t*> observers_;           // in the order of their subscription
    callable_t<void(layer_id_t)> layer_changed_;
    uint32_t batch_depth_ = 0;
    string_array_t pending_; // keys changed during a batch

    std::unique_ptr<msg_port_t> disk_;    // to the thread that save_on() named
    bool is_exchange_posted_ = false;     // one call is on its way there
    std::condition_variable_any is_idle_; // the thread has finished with a layer's file
};

// Holds observers and files back until the outermost one ends, so that both see only the finished result.
// Readers see each change at once.
//
//   const config_batch_t batch(store);
class config_batch_t {
public:
    explicit config_batch_t(config_store_t& store);
    ~config_batch_t();
    config_batch_t(const config_batch_t&) = delete;
    config_batch_t& operator=(const config_batch_t&) = delete;

private:
    config_store_t& store_;
};

// Calls back after each change of a key that begins with one of the texts ("kl.security."); "" hears of every
// key. The call may come before the constructor has returned. Once the destructor has, none runs on another
// thread, and none will.
class config_observer_t {
public:
    // Hands over what a key holds, nothing where no layer has it.
    using refresh_t = callable_t<void(const std::optional<config_value_t>&)>;

    config_observer_t(config_store_t& store, string_array_t prefixes, callable_t<void()> call);
    // For setting_t: refresh runs at once, and after each change before any observer does, batch or not.
    config_observer_t(config_store_t& store, string_t key, refresh_t refresh, callable_t<void()> call);
    ~config_observer_t();
    config_observer_t(const config_observer_t&) = delete;
    config_observer_t& operator=(const config_observer_t&) = delete;

private:
    friend class config_store_t;

    bool hears(char_view_t key) const;

    config_store_t& store_;
    string_array_t prefixes_;
    refresh_t refresh_;
    callable_t<void()> call_;
};

} // namespace base
