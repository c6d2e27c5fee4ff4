#pragma once

#include <deque>
#include <map>

#include "actor/fiber.h"
#include "feature/service_subject.h"
#include "relay/packets/telemetry.h"
#include "services/telemetry_events.h"

namespace app {

// What is left of the stored consents, "7,2,99,1;7,3,98,2;", once the relay has noted that one.
string_t telemetry_consents_without(const vorlix::telemetry_consent_t& noted, const string_t& stored);

// Which events the relay would like to have. Of two rules for the same, the first counts.
class telemetry_rules_t {
public:
    explicit telemetry_rules_t(const array_t<vorlix::telemetry_rule_t>& rules = {});
    bool allow(telemetry_event_kind_t kind, uint32_t consents) const;

private:
    std::map<uint8_t, vorlix::telemetry_rule_t> categories_;
    std::map<std::pair<uint8_t, uint8_t>, vorlix::telemetry_rule_t> subcategories_;
};

// Events that wait. Those that are too many push out the oldest.
class pending_events_t {
public:
    static constexpr size_t max_events = 250;

    void add(ref_ptr<ipc::telemetry_event_t> event);
    void discard() { events_.clear(); }
    const std::deque<ref_ptr<ipc::telemetry_event_t>>& events() const { return events_; }

private:
    std::deque<ref_ptr<ipc::telemetry_event_t>> events_;
};

// What users do is neither noted nor sent. The service only keeps the consents in the settings up to date:
// the relay tells which it has noted, and with another ID of this computer all of them end. That is the one
// event here. It waits for the relay's rules, which discard it.
class telemetry_controller_t final : public service_subject_t {
public:
    telemetry_controller_t(service_process_t& process, ipc_record_table_t& table);
    ~telemetry_controller_t() override { fiber_->quit(); }

private:
    void run();
    void on_order(const vorlix::telemetry_order_t& order);

    config_store_t& settings_;
    telemetry_rules_t rules_;
    pending_events_t pending_;
    const ref_ptr<vorlix::vorlix_client> relay_;
    const ref_ptr<fiber::fiber_t> fiber_;
};

} // namespace app
