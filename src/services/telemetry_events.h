#pragma once

#include <map>
#include <mutex>
#include <set>

#include "ipc/packet_sender.h"

namespace app {

using namespace base;

struct telemetry_event_kind_t {
    uint8_t category;
    uint8_t subcategory;
};
constexpr uint8_t telemetry_control = 255; // the category of what concerns telemetry itself
constexpr telemetry_event_kind_t telemetry_feature{3, 1}, telemetry_module{3, 2}, telemetry_id_reset{4, 4};

// The details of an event: texts under keys.
class telemetry_payload_t {
public:
    telemetry_payload_t() = default;
    explicit telemetry_payload_t(char_view_t pairs) { add_pairs(pairs); }

    void set(const string_t& key, const string_t& value); // a second value is added behind a comma
    void add_pairs(char_view_t text);        // "state=start; a=b"; of two values the first one counts
    bool add_braced(char_view_t text);       // {"state":"start";"a":"b"}; false where it is damaged
    string_t get(const string_t& key) const; // "" without one
    string_t to_text() const;                // one pair a line, in braces

private:
    std::map<string_t, string_t> pairs_;
};

} // namespace app

namespace ipc {

using namespace base;

// What has happened in a window.
struct telemetry_event_t : packet_class_t<telemetry_event_t, 93, 0> {
    uint64_t time_us = 0; // since 1970
    uint16_t sequence = 0;
    uint32_t origin = 0;
    uint16_t sender_id = 0;
    uint16_t session_number = 0;
    uint8_t category = 0, subcategory = 0;
    string_t name;
    string_t payload;
    uint32_t consent = 0;

    void fields(record_io_t& io) override;
};

} // namespace ipc

namespace app {

ref_ptr<ipc::telemetry_event_t>
make_telemetry_event(telemetry_event_kind_t kind, const string_t& name,
                     const telemetry_payload_t& payload = {}); // of this moment

// Takes the events of one process. Nobody switches it on, and it has nobody to send them to. It is there for
// networks that ask their own users about it: whoever switches it on needs their consent first.
class telemetry_event_queue_t {
public:
    telemetry_event_queue_t();

    packet_sender_t* sender = nullptr;
    bool is_enabled = false;

    void post(telemetry_event_kind_t kind, const string_t& name, const telemetry_payload_t& payload = {});
    void post_once(telemetry_event_kind_t kind, const string_t& name,
                   const telemetry_payload_t& payload = {});

private:
    const uint16_t session_number_;
    std::mutex mutex_; // guards what follows, and that each leaves once
    uint16_t last_sequence_ = 0;
    std::set<string_t> posted_;

    void send(telemetry_event_kind_t kind, const string_t& name, const telemetry_payload_t& payload);
};
telemetry_event_queue_t& runner_telemetry_queue(); // of this process

} // namespace app
