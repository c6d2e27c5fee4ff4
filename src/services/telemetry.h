#pragma once

#include <deque>
#include <map>
#include <vector>

#include "actor/fiber.h"
#include "config/setting.h"
#include "feature/service_subject.h"
#include "relay/packets/telemetry.h"
#include "services/telemetry_events.h"

namespace app {

using vorlix::telemetry_consent_t;
using vorlix::telemetry_rule_t;

// "7,2,99,1"; nothing for a text that is damaged, or too short.
std::optional<telemetry_consent_t> parse_consent(char_view_t text);
string_t to_text(const telemetry_consent_t& consent);

// To what users have agreed: what holds for each process, and what the relay hasn't noted yet. Both survive
// restarts.
class telemetry_consent_store_t {
public:
    explicit telemetry_consent_store_t(config_store_t& settings);

    void update(const telemetry_consent_t& consent); // a new one; 0 takes it back
    bool acknowledge(const telemetry_consent_t& consent);
    void reset();

    uint32_t active(uint16_t sender) const; // the consent of that process, 0 for none
    const std::vector<telemetry_consent_t>& unacknowledged() const { return unacknowledged_; }

private:
    void save();

    config_store_t& settings_;
    std::vector<telemetry_consent_t> unacknowledged_;
    std::map<uint16_t, telemetry_consent_t> active_;
};

// Which events the relay wants. Of two rules for the same, the first counts.
class telemetry_rules_t {
public:
    explicit telemetry_rules_t(const array_t<telemetry_rule_t>& rules = {});
    bool allow(telemetry_event_kind_t kind, uint32_t consents) const;

private:
    std::map<uint8_t, telemetry_rule_t> categories_;
    std::map<std::pair<uint8_t, uint8_t>, telemetry_rule_t> subcategories_;
};

// The service's part: it keeps consents, and events for which there is one. No event ever leaves the
// computer.
class telemetry_controller_t final : public service_subject_t {
public:
    telemetry_controller_t(service_process_t& process, ipc_record_table_t& table);
    ~telemetry_controller_t() override { fiber_->quit(); }

    static constexpr size_t max_events = 250;

private:
    void run();
    void on_event(const ipc::telemetry_event_t& event);
    void on_order(const vorlix::telemetry_order_t& order);
    void report_consents();

    const log_source_t log_{"telemetry"};
    const ref_ptr<vorlix::vorlix_client> relay_;
    setting_t<bool> is_on_;
    setting_t<uint32_t> id_;
    setting_t<uint32_t> last_id_;
    telemetry_consent_store_t consents_;
    telemetry_rules_t rules_;
    std::deque<string_t> events_; // their names
    const ref_ptr<fiber::fiber_t> fiber_;
};

} // namespace app
