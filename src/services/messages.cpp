#include "services/messages.h"

#include <algorithm>
#include <cstdio>
#include <set>

#include "base/bytes/encodings.h"
#include "base/files/directories.h"
#include "base/files/file.h"
#include "base/files/file_system.h"
#include "base/system/clocks.h"

namespace app {

namespace {

constexpr char pictures[] = "msg_thumbnails";
constexpr uint32_t version = 4; // of the stored text: "version=4;de;MESSAGE;MESSAGE"

bool is_of(char_view_t entry, uint32_t channel) { // "10,..."
    return entry.starts_with(string_format("%u,", channel).view());
}

// The messages, each in its text form; none where another version has written them, or in another language.
string_array_t entries_of(char_view_t text, const string_t& language) {
    constexpr char_view_t key = "version=";
    string_array_t entries;
    string_split(text, entries, ';', true);
    uint32_t found = 0;
    if (entries.count() < 2 || !entries.first().starts_with(key) ||
        !string_parse_uint32(view_from(entries.first().view(), key.size()), found) || found != version ||
        entries.at(1) != language)
        return {};
    entries.erase(0);
    entries.erase(0);
    return entries;
}

string_array_t without(const string_array_t& entries, uint32_t channel) {
    string_array_t others;
    for (const string_t& entry : entries) {
        if (!is_of(entry, channel))
            others.push(entry);
    }
    return others;
}

string_t join(const string_array_t& entries, const string_t& language) {
    return entries.is_empty()
               ? string_t()
               : string_format("version=%u;%S;", version, language) + string_join(entries, ";");
}

string_t picture_folder(uint32_t channel) {
    return user_config_path(pictures, string_format("%u", channel));
}
string_t picture_path(const msg_channel_t& message) {
    return picture_folder(message.channel) + "/" + blob_to_hex(blob_t(bytes_of(message.id))) + ".png";
}

// No larger than any place where it shows.
picture_t read_picture(const string_t& path) {
    constexpr int32_t longest_side = 2400;
    constexpr extent_t largest = {1000, 600};
    file_t file(path, file_access_t::read);
    blob_t bytes = blob_alloc(static_cast<uint32_t>(std::min<uint64_t>(file.size(), UINT32_MAX)));
    if (!file.is_open() || file.read_exact({bytes.writable(), bytes.size()}) != bytes.size())
        return {};
    const picture_t picture = decode_picture(bytes, longest_side);
    const extent_t size = picture.size();
    return size.width > largest.width || size.height > largest.height ? picture.fitted(largest) : picture;
}

// One is enough for a channel.
bool write_picture(const msg_channel_t& message, const blob_t& picture) {
    const string_t path = picture_path(message), fresh = path + ".new";
    path_remove_tree(picture_folder(message.channel));
    make_dirs_recursive(picture_folder(message.channel));
    file_t file(fresh, file_access_t::read_write, file_creation_t::truncate, 0644);
    const bool is_whole = file.is_open() && file.write(picture) == picture.size();
    file.close();
    return is_whole && std::rename(fresh.c_str(), path.c_str()) == 0;
}

} // namespace

msg_channel_store::msg_channel_store(lasting_sender_t& service, config_store_t& settings, dispatcher_t& ui,
                                     dispatcher_t& workers)
    : settings_(settings), service_(service, ui),
      clock_([this] { service_.post([this] { load(); }); }), // what is too old goes
      are_wanted_(settings, layer_id_t::none, "kl.features.motd",
                  [this] { service_.post([this] { load(); }); }),
      language_(settings, layer_id_t::none, "kl.ui.lang", [this] { service_.post([this] { load(); }); }),
      data_(settings, layer_id_t::user, "kl.msg.data", [this] { service_.post([this] { load(); }); }),
      states_(settings, layer_id_t::user, "kl.msg.channels_states",
              [this] { service_.post([this] { load(); }); }),
      workers_(service, workers) {
    workers_.hear<ipc::message_answer_t>([this](const auto& answer) { keep(*answer, language_.get()); });
    service_.hear<ipc::message_news_t>([this](const auto& news) { ask(news->channel); });
    service_.on_service([this] { // it doesn't know what the one before was asked
        next_questions_.clear();
        look_after();
    });
    load();
}

void msg_channel_store::subscribe(uint32_t channel, const void* owner, callable_t<void()> changed) {
    subscribers_.push_back({owner, channel, std::move(changed)});
    look_after();
}

void msg_channel_store::unsubscribe(const void* owner) {
    std::erase_if(subscribers_, [owner](const subscriber_t& each) { return each.owner == owner; });
}

const msg_channel_t* msg_channel_store::get(uint32_t channel) const {
    const auto found = messages_.find(channel);
    const bool is_there =
        found != messages_.end() && found->second.is_complete() && !found->second.is_expired(wall_clock_us());
    return is_there && are_wanted_.get() && state(channel) == open ? &found->second : nullptr;
}

void msg_channel_store::close(uint32_t channel) {
    set_state(channel, closed);
}

void msg_channel_store::report(msg_channel_t::event_t event, const msg_channel_t& message) {
    const uint64_t now = monotonic_ms();
    if (event == msg_channel_t::event_t::shown)
        shown_[message.channel] = now;
    if (!message.is_reported(event))
        return;
    const auto shown = shown_.find(message.channel);
    if (shown == shown_.end())
        log_write_l5(log_, "channel %u was never shown", message.channel);
    ipc::client_event_t record;
    record.event = static_cast<uint8_t>(event);
    record.channel = message.channel;
    record.language = language_.get();
    record.tracking_id = message.id;
    record.ms_since_shown = shown == shown_.end() ? 0 : now - shown->second;
    service_.send(record);
}

// --- What is there

void msg_channel_store::load() {
    if (const string_t language = language_.get(); language != std::exchange(asked_in_, language))
        next_questions_.clear();
    workers_.post(
        [this, number = ++loads_, text = data_.get(), language = language_.get(), known = messages_] {
            service_.post([this, number, messages = read(text, language, known)] {
                if (number != loads_) // there is something newer
                    return;
                messages_ = messages;
                is_loaded_ = true;
                look_after();
                for (const subscriber_t& each : std::vector(subscribers_)) {
                    if (std::ranges::find(subscribers_, each.owner, &subscriber_t::owner) !=
                        subscribers_.end())
                        each.changed();
                }
            });
        });
}

msg_channel_store::messages_t msg_channel_store::read(const string_t& text, const string_t& language,
                                                      const messages_t& known) const {
    const string_array_t entries = entries_of(text, language);
    if (entries.is_empty() && !text.is_empty()) {
        log_write_l6(log_, "those that are kept are of another version or language");
        path_remove_dir_tree(user_config_path(pictures));
    }
    messages_t messages;
    for (const string_t& entry : entries) {
        try {
            msg_channel_t message = msg_channel_t::from_text(entry);
            if (message.kind != msg_channel_t::kind_t::text) {
                const string_t path = picture_path(message);
                const auto before = known.find(message.channel);
                message.picture_time = file_mtime_us(path);
                const bool is_same = before != known.end() && before->second.id == message.id &&
                                     before->second.picture_time == message.picture_time;
                message.picture = is_same ? before->second.picture : read_picture(path);
            }
            messages.try_emplace(message.channel, std::move(message));
        } catch (const exception_t& error) {
            log_write_l5(log_, "a damaged one is left out: %S", error.message());
        }
    }
    return messages;
}

uint32_t msg_channel_store::state(uint32_t channel) const { // "10,2;101,2"
    string_array_t entries;
    string_split(states_.get(), entries, ';', false);
    uint32_t state = open;
    for (const string_t& entry : entries) {
        if (is_of(entry, channel))
            (void)string_parse_uint32(entry.view().substr(entry.view().find(',') + 1), state);
    }
    return state;
}

void msg_channel_store::set_state(uint32_t channel, uint32_t state) {
    settings_.change(layer_id_t::user, states_.key(), [=](const std::optional<string_t>& before) {
        string_array_t entries;
        string_split(before.value_or(string_t()), entries, ';', false);
        entries = without(entries, channel);
        entries.push(string_format("%u,%u", channel, state));
        return std::optional(string_join(entries, ";"));
    });
}

// --- What is missing

void msg_channel_store::look_after() {
    if (!is_loaded_ || !are_wanted_.get())
        return clock_.stop();
    const uint64_t now = wall_clock_us();
    uint64_t next = UINT64_MAX;
    std::set<uint32_t> channels;
    for (const subscriber_t& each : subscribers_)
        channels.insert(each.channel);
    for (const uint32_t channel : channels) {
        const auto known = messages_.find(channel);
        if (known != messages_.end() && known->second.is_complete() && !known->second.is_expired(now)) {
            next = std::min(next, known->second.expiry);
            continue;
        }
        if (now >= next_questions_[channel])
            ask(channel);
        next = std::min(next, next_questions_[channel]);
    }
    constexpr uint64_t least_us = 1'000'000;
    if (next == UINT64_MAX)
        clock_.stop();
    else
        clock_.start_once(std::max(next, now + least_us) - now);
}

void msg_channel_store::ask(uint32_t channel) {
    next_questions_[channel] = wall_clock_us() + msg_lifetime_us(0);
    if (!are_wanted_.get() || state(channel) == off)
        return;
    ipc::message_request_t question;
    question.request->language = language_.get();
    question.request->channel = channel;
    const auto known = messages_.find(channel);
    if (known != messages_.end() && known->second.is_complete()) { // it may stay
        question.request->message_id = known->second.id;
        question.request->number = known->second.revision;
    }
    service_.send(question);
}

// All of the user's processes then find it in his settings.
void msg_channel_store::keep(const ipc::message_answer_t& answer, const string_t& language) {
    const uint32_t channel = answer.channel;
    const uint64_t now = wall_clock_us(), end = now + msg_lifetime_us(answer.response->lifetime);
    service_.post([this, channel, end] { next_questions_[channel] = end; });
    string_t kept;
    try {
        if (answer.result.is_success()) {
            kept = keep_new(msg_channel_t::from_answer(channel, *answer.response, now),
                            answer.picture.is_empty() ? answer.response->picture : answer.picture);
        } else if (answer.result == vorlix_not_modified) {
            kept = prolonged(channel, language, end);
        } else if (answer.result != vorlix_not_found) {
            return log_write_l7(log_, "none for channel %u: %S", channel, answer.result.to_string());
        }
    } catch (const exception_t& error) {
        return log_write_l5(log_, "the relay sends what can't be kept: %S", error.message());
    }
    settings_.change(layer_id_t::user, data_.key(), [=](const std::optional<string_t>& before) {
        string_array_t entries = without(entries_of(before.value_or(string_t()), language), channel);
        if (!kept.is_empty())
            entries.push(kept);
        return std::optional(join(entries, language));
    });
}

string_t msg_channel_store::keep_new(const msg_channel_t& message, const blob_t& picture) {
    if (!picture.is_empty() && !write_picture(message, picture))
        log_write_l4(log_, "the picture for channel %u can't be kept", message.channel);
    service_.post([this, channel = message.channel, id = message.id] { // what he has closed was another one
        const auto known = messages_.find(channel);
        if (state(channel) == closed && (known == messages_.end() || known->second.id != id))
            set_state(channel, open);
    });
    return message.to_text();
}

string_t msg_channel_store::prolonged(uint32_t channel, const string_t& language, uint64_t end) const {
    for (const string_t& entry : entries_of(data_.get(), language)) {
        if (!is_of(entry, channel))
            continue;
        msg_channel_t message = msg_channel_t::from_text(entry);
        message.expiry = end;
        return message.to_text();
    }
    return {};
}

} // namespace app
