#include "config/store.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <map>
#include <mutex>
#include <utility>

#include "base/errors/exception.h"
#include "base/text/parse.h"
#include "config/config_file.h"

namespace base {

struct config_layer_t {
    explicit config_layer_t(layer_id_t layer) : id(layer) {}

    const layer_id_t id;
    config_table_t values;
    std::map<uint16_t, config_table_t, std::greater<>> overrides; // by group
    std::optional<config_file_t> file;

    bool is_writable() const { return file && !file->is_read_only(); }
};

namespace {

// Whether a managing party may fix settings is not for it to decide.
constexpr char_view_t never_overridden = "kl.features.vorlix_config_layer";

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
config_store_t::~config_store_t() = default;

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

std::optional<bool> config_store_t::read_bool(char_view_t key) const {
    const auto found = read(key);
    bool value = false;
    return found && string_parse_bool(found->text, value) ? std::optional(value) : std::nullopt;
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

bool config_store_t::write(layer_id_t id, char_view_t key, char_view_t value) {
    if (!config_key_is_valid(key))
        throw invalid_argument_exception_t("key");
    const std::lock_guard guard(mutex_);
    config_layer_t* layer = find_layer(id);
    if (!layer || !layer->is_writable())
        return false;
    const string_t* old = find(layer->values, key);
    if (!old || *old != value) {
        layer->values.insert_or_assign(key, value);
        layer->file->change(key, value);
        finish_change({layer}, key);
    }
    return true;
}

bool config_store_t::erase(char_view_t key) {
    const std::lock_guard guard(mutex_);
    std::vector<config_layer_t*> changed;
    for (const auto& layer : layers_) {
        if (layer->is_writable() && layer->values.erase(key)) {
            layer->file->change(key, {});
            changed.push_back(layer.get());
        }
    }
    if (!changed.empty())
        finish_change(changed, key);
    return !changed.empty();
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
    string_array_t keys;
    bool is_there = false;
    for (const auto& layer : layers_) {
        if (id != layer_id_t::any && id != layer->id)
            continue;
        is_there = true;
        if (layer->file)
            keys.append_all(take_values(*layer, layer->file->load()));
    }
    tell(keys);
    return is_there;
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
        if (id == layer_id_t::none || entry.key == never_overridden)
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

bool config_store_t::is_saved(layer_id_t id) const {
    const std::lock_guard guard(mutex_);
    const config_layer_t* layer = find_layer(id);
    return layer && layer->is_writable() && (batch_depth_ > 0 || !layer->file->has_unsaved_changes());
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
        if (old ? *old != value : !is_same_below(key, value))
            keys.push(key);
    }
    for (const auto& [key, value] : old_values) {
        if (!layer.values.contains(key) && !is_same_below(key, value))
            keys.push(key);
    }
    return keys;
}

void config_store_t::finish_change(const std::vector<config_layer_t*>& layers, const string_t& key) {
    refresh_settings(key);
    string_array_t keys = {key};
    if (batch_depth_ > 0)
        return tell(keys);
    for (config_layer_t* layer : layers)
        keys.append_all(take_values(*layer, layer->file->save()));
    tell(keys);
    for (const config_layer_t* layer : layers)
        tell_processes(layer->id);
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
            } catch (const exception_t& error) {
                log_write_l4(log_, "an observer of %S failed: %S", key, error.message());
            }
        }
    }
}

void config_store_t::tell_processes(layer_id_t changed) {
    try {
        if (layer_changed_)
            layer_changed_(changed);
    } catch (const exception_t& error) {
        log_write_l4(log_, "layer %u changed, which can't be told: %S", changed, error.message());
    }
}

config_batch_t::config_batch_t(config_store_t& store) : store_(store) {
    const std::lock_guard guard(store_.mutex_);
    ++store_.batch_depth_;
}

config_batch_t::~config_batch_t() {
    const std::lock_guard guard(store_.mutex_);
    if (--store_.batch_depth_ > 0)
        return;
    string_array_t keys = std::exchange(store_.pending_, {});
    for (const auto& layer : store_.layers_) {
        if (layer->file)
            keys.append_all(store_.take_values(
                *layer, layer->file->has_unsaved_changes() ? layer->file->save() : layer->file->load()));
    }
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
