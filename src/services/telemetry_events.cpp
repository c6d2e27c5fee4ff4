#include "services/telemetry_events.h"

#include "base/containers/string_lists.h"
#include "base/system/clocks.h"
#include "base/system/random.h"
#include "base/text/escape.h"
#include "base/text/format.h"

namespace ipc {

void telemetry_event_t::fields(record_io_t& io) {
    io.u64(time_us).u16(sequence).u32(origin).u16(sender_id, session_number).u8(category, subcategory);
    io.string(name, payload).u32(consent);
}

} // namespace ipc

namespace app {

void telemetry_payload_t::set(const string_t& key, const string_t& value) {
    const auto [known, is_new] = pairs_.try_emplace(key, value);
    if (!is_new)
        known->second += "," + value;
}

void telemetry_payload_t::add_pairs(char_view_t text) {
    string_array_t items;
    string_split(text, items, ';', false);
    for (const string_t& item : items) {
        const char_view_t pair = view_trim(item);
        const size_t end = pair.find('=');
        if (end != pair.npos)
            pairs_.try_emplace(view_trim(pair.substr(0, end)), view_trim(pair.substr(end + 1)));
        else if (!pair.empty())
            pairs_.try_emplace(pair, "ud");
    }
}

bool telemetry_payload_t::add_braced(char_view_t text) {
    string_t line;
    for (const char c : text) {
        if (c != '\n')
            line.append(c);
    }
    const size_t begin = line.view().find('{'), end = line.view().rfind('}');
    if (begin == char_view_t::npos || end == char_view_t::npos || end < begin)
        return false;
    string_array_t items;
    string_split(line.view().substr(begin + 1, end - begin - 1), items, ';', false);
    for (const string_t& item : items) {
        string_array_t parts;
        string_split(item, parts, ':', true);
        const char_view_t key = view_trim(parts.first());
        const char_view_t value = parts.count() > 1 ? view_trim(parts.at(1)) : char_view_t();
        if (key.size() < 2 || value.size() < 2)
            return false;
        const auto unquoted = [](char_view_t quoted) {
            return config_unescape(quoted.substr(1, quoted.size() - 2));
        };
        pairs_.insert_or_assign(unquoted(key), unquoted(value));
    }
    return true;
}

string_t telemetry_payload_t::get(const string_t& key) const {
    const auto found = pairs_.find(key);
    return found == pairs_.end() ? string_t() : found->second;
}

string_t telemetry_payload_t::to_text() const {
    if (pairs_.empty())
        return "{}";
    string_t lines;
    for (const auto& [key, value] : pairs_)
        lines.append_separated(string_format("\"%S\":\"%S\"", config_escape(key), config_escape(value)),
                               ",\n");
    return "{\n" + lines + "\n}";
}

ref_ptr<ipc::telemetry_event_t> make_telemetry_event(telemetry_event_kind_t kind, const string_t& name,
                                                     const telemetry_payload_t& payload) {
    const auto event = make_ref<ipc::telemetry_event_t>();
    event->time_us = wall_clock_us();
    event->category = kind.category;
    event->subcategory = kind.subcategory;
    event->name = name;
    event->payload = payload.to_text();
    return event;
}

telemetry_event_queue_t::telemetry_event_queue_t()
    : session_number_(static_cast<uint16_t>(random_between(1, UINT16_MAX))) {}

void telemetry_event_queue_t::post(telemetry_event_kind_t kind, const string_t& name,
                                   const telemetry_payload_t& payload) {
    const std::lock_guard guard(mutex_);
    send(kind, name, payload);
}

void telemetry_event_queue_t::post_once(telemetry_event_kind_t kind, const string_t& name,
                                        const telemetry_payload_t& payload) {
    const std::lock_guard guard(mutex_);
    if (is_enabled && posted_.insert(name + string_format("%u%u", kind.subcategory, kind.category)).second)
        send(kind, name, payload);
}

void telemetry_event_queue_t::send(telemetry_event_kind_t kind, const string_t& name,
                                   const telemetry_payload_t& payload) {
    if (!is_enabled)
        return;
    const ref_ptr<ipc::telemetry_event_t> event = make_telemetry_event(kind, name, payload);
    event->sequence = ++last_sequence_;
    event->session_number = session_number_;
    if (sender)
        sender->send(*event);
}

telemetry_event_queue_t& runner_telemetry_queue() {
    static telemetry_event_queue_t queue;
    return queue;
}

} // namespace app
