#include "app/relay_settings.h"

#include <algorithm>

#include "base/crypto/base64.h"
#include "base/errors/call_logged.h"

namespace app {

using vorlix::vorlix_client;

namespace {

constexpr char_view_t copy_key = "kl.vxcl.cached_config";

// The relay's number has the layer in its upper half and the group in the lower one.
config_override_t place(uint32_t id, const string_t& key, const string_t& value = {}) {
    return {static_cast<uint16_t>(id >> 16), static_cast<uint16_t>(id), key, value};
}

auto same_place(const config_override_t& wanted) {
    return [&wanted](const config_override_t& entry) {
        return entry.layer_index == wanted.layer_index && entry.group == wanted.group &&
               entry.key == wanted.key;
    };
}

ipc::managed_values_t settings_of(const vorlix::notification_query_response_t& answer) {
    ipc::managed_values_t settings;
    settings.is_change = answer.flags & vorlix::notification_query_response_t::has_texts;
    for (const auto& entry : answer.notifications)
        settings.set.push(place(entry.id, entry.first, entry.second));
    for (const auto& entry : answer.texts)
        settings.removed.push(place(entry.id, entry.text));
    return settings;
}

} // namespace

relay_settings_t::relay_settings_t(config_store_t& store, ref_ptr<vorlix_client> client,
                                   callable_t<void(const ipc::managed_values_t&)> publish)
    : store_(store), client_(std::move(client)), publish_(std::move(publish)) {
    if (is_on())
        call_logged(log_, [this] { load_copy(); });
}

void relay_settings_t::run() {
    const ref_ptr<fiber::fiber_t> self(&fiber::calling_fiber());
    client_->add_observer(self);
    client_->subscribe<answer_t>(self);
    while (const auto message = fiber::fiber_receive()) {
        const auto* const notice = msg_cast<vorlix_client::notice_msg_t>(*message, *client_);
        const auto part = notice ? packet_cast<answer_t>(notice->packet) : nullptr;
        if (!is_on())
            continue;
        if (msg_cast<vorlix_client::connect_msg_t>(*message, *client_) ||
            (part && part->flags & answer_t::has_texts && !change(*part)))
            fetch();
    }
    client_->unsubscribe(*self);
    client_->remove_observer(*self);
}

void relay_settings_t::fetch() {
    ref_ptr<answer_t> answer;
    const result_t result = client_->request_wait(make_ref<vorlix::notification_query_request_t>(), answer);
    if (!result.is_success() || !answer)
        return log_write_l4(log_, "they don't come: %S", result.to_string());
    current_ = settings_of(*answer);
    current_.is_change = false;
    save_copy(*answer);
    current_.apply(store_);
    publish_(current_);
}

bool relay_settings_t::change(const answer_t& part) {
    const ipc::managed_values_t changes = settings_of(part);
    ipc::managed_values_t changed = current_;
    for (const config_override_t& entry : changes.removed) {
        const auto found = std::ranges::find_if(changed.set, same_place(entry));
        if (found == changed.set.end())
            return false;
        changed.set.erase(static_cast<uint32_t>(found - changed.set.begin()));
    }
    for (const config_override_t& entry : changes.set) {
        const auto found = std::ranges::find_if(changed.set, same_place(entry));
        if (found == changed.set.end())
            changed.set.push(entry);
        else
            found->value = entry.value;
    }
    current_ = std::move(changed);
    changes.apply(store_);
    publish_(changes);
    return true;
}

void relay_settings_t::load_copy() {
    const string_t copy = store_.read_text(copy_key);
    if (copy.is_empty())
        return;
    const blob_t bytes = base64_decode(copy);
    byte_reader_le_t reader(bytes.bytes());
    const auto answer = make_ref<answer_t>();
    answer->read_body(reader);
    if (reader.failed())
        return log_write_l4(log_, "their copy is damaged");
    current_ = settings_of(*answer);
    current_.is_change = false;
    current_.apply(store_);
}

void relay_settings_t::save_copy(const answer_t& all) {
    byte_fifo_t bytes;
    byte_writer_le_t writer(bytes);
    all.write_body(writer);
    store_.write(layer_id_t::system, copy_key, base64_encode(bytes.unread()));
}

} // namespace app
