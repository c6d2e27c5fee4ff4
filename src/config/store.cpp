#include "config/store.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <initializer_list>
#include <map>
#include <mutex>
#include <utility>

#include "base/errors/call_logged.h"
#include "base/errors/exception.h"
#include "base/text/parse.h"

namespace base {

struct config_layer_t {
    explicit config_layer_t(layer_id_t layer) : id(layer) {}

    const layer_id_t id;
    config_table_t values;
    std::map<uint16_t, config_table_t, std::greater<>> overrides; // by group
    std::optional<config_file_t> file;

    // Not in the file yet; the values have them.
    std::vector<config_change_t> changes;
    std::vector<config_change_t> saving; // those with which the disk's thread is busy
    bool is_busy = false;
    bool is_stale = false; // others may have changed the file

    bool is_writable() const { return file && !file->is_read_only(); }
};

namespace {

// "yes" would take one away from the user, and leave its right to others. Not so for those that decide who
// gets in: there a word that nobody understands is no permission.
bool is_plain_feature(char_view_t key) {
    return key.starts_with("kl.features.") && key != "kl.features.accept" && key != "kl.features.unattended";
}

// What begins so is not for a managing party to decide: whether anything comes from afar at all, who may
// bring programs, who gets in without a password, and what runs here.
constexpr char_view_t never_overridden[] = {"kl.features.vorlix_config_layer",
                                            "kl.vorlix.update_key",
                                            "kl.vorlix.invitations",
                                            "kl.session.tcp_tunneling.script."};

bool can_be_overridden(const string_t& key) {
    return std::ranges::none_of(never_overridden,
                                [&](char_view_t prefix) { return key.starts_with(prefix); });
}

layer_id_t layer_from_index(uint16_t index) {
    constexpr std::array<uint32_t, 10> ids = {1, 2, 3, 5, 6, 7, 8, 9, 11, 12};
    if (index == UINT16_MAX)
        return layer_id_t::any; // above all others
    return index < ids.size() ? layer_id_t{ids[index]} : layer_id_t::none;
}

const string_t* find(const config_table_t& table, char_view_t key) {
    const auto found = table.find(key);
    return found == table.end() ? nullptr : &found->second;
}

const string_t* find_override(const config_layer_t& layer, char_view_t key) {
    for (const auto& [group, table] : layer.overrides) {
        if (const string_t* value = find(table, key))
            return value;
    }
    return nullptr;
}

// The first of the keys counts before the others within the overrides, and then within the layer's own
// values.
const string_t* find(const config_layer_t& layer, std::initializer_list<char_view_t> keys) {
    for (const char_view_t key : keys) {
        if (const string_t* value = find_override(layer, key))
            return value;
    }
    for (const char_view_t key : keys) {
        if (const string_t* value = find(layer.values, key))
            return value;
    }
    return nullptr;
}

bool are_values_equal(char_view_t a, char_view_t b) {
    const auto plain = [](char_view_t text) { return text == "true" ? "1" : text == "false" ? "0" : text; };
    return plain(a) == plain(b);
}

} // namespace

config_store_t::config_store_t() = default;

config_store_t::~config_store_t() {
    if (!disk_)
        return;
    disk_->close();
    for (const config_layer_t* layer : file_layers()) {
        if (!layer->changes.empty())
            layer->file->save(layer->changes);
    }
}

void config_store_t::save_on(dispatcher_t& disk) {
    const std::lock_guard guard(mutex_);
    disk_ = std::make_unique<msg_port_t>(disk);
    disk_->open();
}

void config_store_t::add_text_layer(layer_id_t id, char_view_t text) {
    const std::lock_guard guard(mutex_);
    if (config_layer_t* layer = add_layer(id))
        tell(take_values(*layer, config_parse_text(text, log_)));
}

void config_store_t::add_file_layer(layer_id_t id, string_t path, uint32_t mode, bool is_read_only) {
    const std::lock_guard guard(mutex_);
    if (config_layer_t* layer = add_layer(id)) {
        layer->file.emplace(std::move(path), mode, is_read_only);
        tell(take_values(*layer, layer->file->load()));
    }
}

void config_store_t::set_layer_changed(callable_t<void(layer_id_t)> call) {
    const std::lock_guard guard(mutex_);
    layer_changed_ = std::move(call);
}

std::optional<config_value_t> config_store_t::read(char_view_t key, layer_id_t id) const {
    const std::lock_guard guard(mutex_);
    for (const auto& layer : layers_) {
        const string_t* value = id == layer_id_t::any || id == layer->id ? find(*layer, {key}) : nullptr;
        if (value)
            return config_value_t{*value, layer->id};
    }
    return {};
}

string_t config_store_t::read_text(char_view_t key, layer_id_t id) const {
    auto found = read(key, id);
    return found ? std::move(found->text) : string_t();
}

std::optional<bool> config_store_t::read_bool(char_view_t key) const {
    const auto found = read(key);
    bool value = false;
    if (!found || string_parse_bool(found->text, value))
        return found ? std::optional(value) : std::nullopt;
    const bool stays =
        is_plain_feature(key) && string_parse_bool(read_text(key, layer_id_t::defaults), value);
    return stays ? std::optional(value) : std::nullopt;
}

std::optional<uint32_t> config_store_t::read_uint32(char_view_t key) const {
    const auto found = read(key);
    uint32_t value = 0;
    return found && string_parse_uint32(found->text, value) ? std::optional(value) : std::nullopt;
}

std::optional<config_value_t> config_store_t::read_scoped(char_view_t prefix, char_view_t scope,
                                                          char_view_t name) const {
    const string_t scoped = string_format("%S.%S.%S", prefix, scope, name);
    const string_t general = string_format("%S.%S", prefix, name);
    const std::lock_guard guard(mutex_);
    for (const auto& layer : layers_) {
        if (const string_t* value = find(*layer, {scoped, general}))
            return config_value_t{*value, layer->id};
    }
    return {};
}

array_t<config_entry_t> config_store_t::list_keys(char_view_t prefix) const {
    array_t<config_entry_t> entries;
    string_hash_set_t known;
    const auto list = [&](const config_table_t& table) {
        std::map<char_view_t, char_view_t> sorted;
        for (const auto& [key, value] : table) {
            if (key.starts_with(prefix) && known.insert(key).second)
                sorted.emplace(key.view().substr(prefix.size()), value);
        }
        for (const auto& [name, value] : sorted)
            entries.push({name, value});
    };
    const std::lock_guard guard(mutex_);
    for (const auto& layer : layers_) {
        for (const auto& [group, table] : layer->overrides)
            list(table);
        list(layer->values);
    }
    return entries;
}

bool config_store_t::has_writable_value(char_view_t key) const {
    const std::lock_guard guard(mutex_);
    return std::any_of(layers_.begin(), layers_.end(), [&](const auto& layer) {
        return layer->file && layer->values.contains(key);
    });
}

bool config_store_t::can_write(layer_id_t id) const {
    const std::lock_guard guard(mutex_);
    const config_layer_t* const layer = find_layer(id);
    return layer && layer->is_writable();
}

bool config_store_t::write(layer_id_t id, char_view_t key, char_view_t value) {
    if (!config_key_is_valid(key))
        throw invalid_argument_exception_t("key");
    const std::lock_guard guard(mutex_);
    config_layer_t* layer = find_layer(id);
    if (!layer || !layer->is_writable())
        return false;
    // Also where this process knows the value already: the file may hold another one by now.
    const auto give = [text = string_t(value)](const auto&) { return std::optional(text); };
    finish_change({layer}, change_layer(*layer, {key, give}, true));
    return true;
}

bool config_store_t::change(layer_id_t id, char_view_t key, const edit_t& edit) {
    if (!config_key_is_valid(key))
        throw invalid_argument_exception_t("key");
    const std::lock_guard guard(mutex_);
    config_layer_t* layer = find_layer(id);
    if (!layer || !layer->is_writable())
        return false;
    const auto is_changed = std::make_shared<std::atomic<bool>>();
    const auto edit_or_keep = [edit, is_changed](const std::optional<string_t>& old) {
        const std::optional<string_t> value = edit(old);
        *is_changed = value.has_value();
        return value ? value : old;
    };
    string_array_t keys = disk_ || batch_depth_ > 0 ? string_array_t() : load(*layer);
    keys.append_all(change_layer(*layer, {key, edit_or_keep}, false));
    const bool is_changed_here = *is_changed;
    finish_change({layer}, keys);
    return disk_ || batch_depth_ > 0 ? is_changed_here : is_changed->load();
}

bool config_store_t::erase(char_view_t key) {
    const std::lock_guard guard(mutex_);
    std::vector<config_layer_t*> layers = file_layers();
    std::erase_if(layers, [](const config_layer_t* layer) { return !layer->is_writable(); });
    string_array_t others;
    bool is_there = false;
    for (config_layer_t* layer : layers) {
        if (!disk_ && batch_depth_ == 0)
            others.append_all(load(*layer));
        is_there = layer->values.contains(key) || is_there;
        change_layer(*layer, {key, [](const auto&) { return std::optional<string_t>(); }}, true);
    }
    string_array_t keys = is_there ? string_array_t{key} : string_array_t();
    keys.append_all(others);
    finish_change(layers, keys);
    return is_there;
}

bool config_store_t::put(layer_id_t id, char_view_t key, char_view_t value) {
    const std::lock_guard guard(mutex_);
    config_layer_t* layer = find_layer(id);
    if (!layer || layer->file)
        return write(id, key, value);
    layer->values.insert_or_assign(key, value);
    refresh_settings(key);
    return true;
}

bool config_store_t::reload(layer_id_t id) {
    const std::lock_guard guard(mutex_);
    std::vector<config_layer_t*> layers = file_layers();
    if (id != layer_id_t::any)
        std::erase_if(layers, [&](const config_layer_t* layer) { return layer->id != id; });
    if (disk_) {
        exchange_later(layers);
    } else {
        string_array_t keys;
        for (config_layer_t* layer : layers)
            keys.append_all(load(*layer));
        tell(keys);
    }
    return id == layer_id_t::any ? !layers_.empty() : find_layer(id) != nullptr;
}

void config_store_t::apply_overrides(std::span<const config_override_t> set,
                                     std::span<const config_override_t> removed) {
    const std::lock_guard guard(mutex_);
    string_array_t keys;
    string_hash_set_t noted;
    const auto note = [&](const string_t& key) {
        if (noted.insert(key).second)
            keys.push(key);
    };
    for (const config_override_t& entry : set) {
        const layer_id_t id = layer_from_index(entry.layer_index);
        if (id == layer_id_t::none || !can_be_overridden(entry.key))
            continue;
        config_table_t& group = make_layer(id).overrides[entry.group];
        const string_t* old = find(group, entry.key);
        if (!old || *old != entry.value) {
            group.insert_or_assign(entry.key, entry.value);
            note(entry.key);
        }
    }
    for (const config_override_t& entry : removed) {
        config_layer_t* layer = find_layer(layer_from_index(entry.layer_index));
        if (layer && layer->overrides[entry.group].erase(entry.key))
            note(entry.key);
    }
    refresh_settings();
    tell(keys);
}

void config_store_t::replace_overrides(std::span<const config_override_t> set) {
    const std::lock_guard guard(mutex_);
    for (const auto& layer : layers_)
        layer->overrides.clear();
    apply_overrides(set, {});
}

bool config_store_t::save(layer_id_t id) {
    std::unique_lock lock(mutex_);
    config_layer_t* layer = find_layer(id);
    if (!layer || !layer->is_writable())
        return false;
    is_idle_.wait(lock, [&] { return !layer->is_busy; });
    if (layer->changes.empty())
        return true;
    string_array_t keys;
    const exchange_t result = exchange_with_file(*layer, lock, keys);
    tell(keys);
    if (result == exchange_t::saved)
        tell_processes(id);
    return result != exchange_t::failed;
}

// Saves what has changed, or else only reads, and adds to the keys what others have changed. The lock is let
// go meanwhile where another thread than the writers' does it.
config_store_t::exchange_t config_store_t::exchange_with_file(config_layer_t& layer,
                                                              std::unique_lock<mutex_t>& lock,
                                                              string_array_t& keys) {
    layer.saving.swap(layer.changes);
    layer.is_stale = false;
    layer.is_busy = true;
    if (disk_)
        lock.unlock();
    const bool saves = !layer.saving.empty();
    std::optional<config_file_t::saved_t> saved;
    std::optional<config_table_t> table;
    call_logged(log_, [&] {
        if (saves)
            saved = layer.file->save(layer.saving);
        table = saved ? std::move(saved->table) : layer.file->load();
    });
    if (disk_)
        lock.lock();
    layer.is_busy = false;
    is_idle_.notify_all();

    if (saves && !saved) { // with the next change, in their old order
        layer.saving.insert(layer.saving.end(), layer.changes.begin(), layer.changes.end());
        layer.changes.swap(layer.saving);
    }
    layer.saving.clear();
    if (table) {
        config_apply(*table, layer.changes);
        keys.append_all(take_values(layer, std::move(table)));
    }
    if (saves && !saved)
        return exchange_t::failed;
    return saved && saved->is_new ? exchange_t::saved : exchange_t::unchanged;
}

string_array_t config_store_t::load(config_layer_t& layer) {
    auto table = layer.file->load();
    if (table)
        config_apply(*table, layer.changes);
    return take_values(layer, std::move(table));
}

void config_store_t::exchange_later(const std::vector<config_layer_t*>& layers) {
    for (config_layer_t* layer : layers)
        layer->is_stale = true;
    if (!std::exchange(is_exchange_posted_, true))
        disk_->post([this] { exchange_waiting(); });
}

void config_store_t::exchange_waiting() {
    std::unique_lock lock(mutex_);
    is_exchange_posted_ = false;
    if (batch_depth_ > 0) // its end posts again
        return;
    string_array_t keys;
    std::vector<layer_id_t> saved;
    for (config_layer_t* layer : file_layers()) {
        is_idle_.wait(lock, [&] { return !layer->is_busy; });
        const bool may_save = batch_depth_ == 0; // another thread may have begun one meanwhile
        if (may_save && layer->is_stale && exchange_with_file(*layer, lock, keys) == exchange_t::saved)
            saved.push_back(layer->id);
    }
    tell(keys);
    if (!saved.empty())
        tell_processes(saved.size() == 1 ? saved.front() : layer_id_t::any);
}

std::vector<config_layer_t*> config_store_t::file_layers() const {
    std::vector<config_layer_t*> found;
    for (const auto& layer : layers_) {
        if (layer->file)
            found.push_back(layer.get());
    }
    return found;
}

config_layer_t* config_store_t::find_layer(layer_id_t id) const {
    const auto found =
        std::find_if(layers_.begin(), layers_.end(), [&](const auto& layer) { return layer->id == id; });
    return found == layers_.end() ? nullptr : found->get();
}

config_layer_t& config_store_t::make_layer(layer_id_t id) {
    if (config_layer_t* layer = find_layer(id))
        return *layer;
    const auto lower =
        std::find_if(layers_.begin(), layers_.end(), [&](const auto& layer) { return layer->id < id; });
    return **layers_.insert(lower, std::make_unique<config_layer_t>(id));
}

config_layer_t* config_store_t::add_layer(layer_id_t id) {
    config_layer_t& layer = make_layer(id);
    if (!layer.file && layer.values.empty())
        return &layer;
    log_write_l7(log_, "layer %u is there already", id);
    return nullptr;
}

// Returns the keys whose change is worth telling: a value that came or went isn't where a lower layer holds
// the same one.
string_array_t config_store_t::take_values(config_layer_t& layer, std::optional<config_table_t> values) {
    if (!values || *values == layer.values)
        return {};
    layer.values.swap(*values);
    const config_table_t& old_values = *values;
    refresh_settings();

    const auto is_same_below = [&](const string_t& key, const string_t& value) {
        for (const auto& lower : layers_) {
            const string_t* hidden = lower->id < layer.id ? find(*lower, {key}) : nullptr;
            if (hidden)
                return are_values_equal(*hidden, value);
        }
        return false;
    };
    string_array_t keys;
    for (const auto& [key, value] : layer.values) {
        const string_t* old = find(old_values, key);
        bool is_on = false;
        if (is_plain_feature(key) && (!old || *old != value) && !string_parse_bool(value, is_on))
            log_write_l4("settings", "%S is neither true nor false, and stays as it is built in", key);
        if (old ? *old != value : !is_same_below(key, value))
            keys.push(key);
    }
    for (const auto& [key, value] : old_values) {
        if (!layer.values.contains(key) && !is_same_below(key, value))
            keys.push(key);
    }
    return keys;
}

// Returns the key where this process sees a new value.
string_array_t config_store_t::change_layer(config_layer_t& layer, config_change_t change, bool replaces) {
    const string_t* value = find(layer.values, change.key);
    const std::optional<string_t> old = value ? std::optional(*value) : std::nullopt;
    config_apply(layer.values, {&change, 1});
    value = find(layer.values, change.key);
    const bool is_new = value ? old != *value : old.has_value();
    const string_t key = change.key;
    if (replaces)
        std::erase_if(layer.changes, [&](const config_change_t& earlier) { return earlier.key == key; });
    layer.changes.push_back(std::move(change));
    if (!is_new)
        return {};
    refresh_settings(key);
    return {key};
}

void config_store_t::finish_change(const std::vector<config_layer_t*>& layers, string_array_t keys) {
    if (batch_depth_ > 0)
        return tell(keys);
    if (disk_) {
        exchange_later(layers);
        return tell(keys);
    }
    std::unique_lock lock(mutex_);
    std::vector<layer_id_t> saved;
    for (config_layer_t* layer : layers) {
        if (exchange_with_file(*layer, lock, keys) == exchange_t::saved)
            saved.push_back(layer->id);
    }
    tell(keys);
    for (const layer_id_t id : saved)
        tell_processes(id);
}

void config_store_t::refresh_settings(char_view_t prefix) {
    for (const config_observer_t* observer : observers_) {
        if (observer->refresh_ && observer->prefixes_.first().starts_with(prefix))
            observer->refresh_(read(observer->prefixes_.first()));
    }
}

void config_store_t::tell(const string_array_t& keys) {
    if (batch_depth_ > 0)
        return pending_.append_all(keys);
    for (const string_t& key : keys) {
        std::vector<config_observer_t*> listeners;
        std::copy_if(observers_.begin(), observers_.end(), std::back_inserter(listeners), [&](const auto* o) {
            return o->hears(key);
        });
        for (config_observer_t* listener : listeners) {
            // One that ran before may have ended it, and it may end itself while its call runs.
            if (std::find(observers_.begin(), observers_.end(), listener) == observers_.end())
                continue;
            const callable_t<void()> call = listener->call_;
            try {
                call();
            } catch (const std::exception& error) {
                log_write_l4(log_, "an observer of %S failed: %s", key, error.what());
            }
        }
    }
}

void config_store_t::tell_processes(layer_id_t changed) {
    try {
        if (layer_changed_)
            layer_changed_(changed);
    } catch (const std::exception& error) {
        log_write_l4(log_, "layer %u changed, which can't be told: %s", changed, error.what());
    }
}

config_batch_t::config_batch_t(config_store_t& store) : store_(store) {
    const std::lock_guard guard(store_.mutex_);
    ++store_.batch_depth_;
}

config_batch_t::~config_batch_t() {
    std::unique_lock lock(store_.mutex_);
    if (--store_.batch_depth_ > 0)
        return;
    string_array_t keys = std::exchange(store_.pending_, {});
    if (store_.disk_) {
        store_.exchange_later(store_.file_layers());
        store_.tell(keys);
        return;
    }
    for (config_layer_t* layer : store_.file_layers())
        store_.exchange_with_file(*layer, lock, keys);
    store_.tell(keys);
    store_.tell_processes(layer_id_t::any);
}

config_observer_t::config_observer_t(config_store_t& store, string_array_t prefixes, callable_t<void()> call)
    : store_(store), prefixes_(std::move(prefixes)), call_(std::move(call)) {
    const std::lock_guard guard(store_.mutex_);
    store_.observers_.push_back(this);
}

config_observer_t::config_observer_t(config_store_t& store, string_t key, refresh_t refresh,
                                     callable_t<void()> call)
    : store_(store), prefixes_({std::move(key)}), refresh_(std::move(refresh)), call_(std::move(call)) {
    const std::lock_guard guard(store_.mutex_);
    store_.observers_.push_back(this);
    refresh_(store_.read(prefixes_.first()));
}

config_observer_t::~config_observer_t() {
    const std::lock_guard guard(store_.mutex_);
    std::erase(store_.observers_, this);
}

bool config_observer_t::hears(char_view_t key) const {
    return call_ && !key.empty() && std::any_of(prefixes_.begin(), prefixes_.end(), [&](const auto& prefix) {
               return key.starts_with(prefix);
           });
}

} // namespace base
