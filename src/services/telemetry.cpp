#include "services/telemetry.h"

#include "base/containers/string_lists.h"
#include "config/setting.h"

namespace app {

using vorlix::telemetry_consent_t;
using vorlix::telemetry_order_t;
using vorlix::telemetry_rule_t;

namespace {

constexpr char unacknowledged_key[] = "kl.telemetry.unacked_consents";
constexpr char active_key[] = "kl.telemetry.active_consents";

} // namespace

string_t telemetry_consents_without(const telemetry_consent_t& noted, const string_t& stored) {
    const string_t begin = string_format("%u,%u,%u,", noted.client_id, noted.sender_id, noted.time_us);
    string_array_t consents;
    string_split(stored, consents, ';', false);
    string_t left;
    for (const string_t& consent : consents) {
        if (!consent.starts_with(begin))
            left += consent + ";";
    }
    return left;
}

telemetry_rules_t::telemetry_rules_t(const array_t<telemetry_rule_t>& rules) {
    categories_[telemetry_control].level = 1;
    for (const telemetry_rule_t& rule : rules) {
        if (rule.kind == telemetry_rule_t::for_category)
            categories_.try_emplace(rule.category, rule);
        else if (rule.kind == telemetry_rule_t::for_subcategory)
            subcategories_.try_emplace({rule.category, rule.subcategory}, rule);
    }
}

// Some rule has to allow it, and none may forbid it.
bool telemetry_rules_t::allow(telemetry_event_kind_t kind, uint32_t consents) const {
    constexpr telemetry_rule_t none{.level = 255};
    const auto category = categories_.find(kind.category);
    const auto subcategory = subcategories_.find({kind.category, kind.subcategory});
    const telemetry_rule_t& wide = category == categories_.end() ? none : category->second;
    const telemetry_rule_t& narrow = subcategory == subcategories_.end() ? none : subcategory->second;
    const auto permits = [consents](const telemetry_rule_t& rule) {
        return rule.level != 0 && (rule.consents & ~consents) == 0;
    };
    return permits(wide) && permits(narrow) && (wide.level != none.level || narrow.level != none.level);
}

void pending_events_t::add(ref_ptr<ipc::telemetry_event_t> event) {
    if (events_.size() >= max_events)
        events_.pop_front();
    events_.push_back(std::move(event));
}

telemetry_controller_t::telemetry_controller_t(service_process_t& process, ipc_record_table_t& /*table*/)
    : settings_(process.settings()), relay_(process.node().client()),
      fiber_(fiber::fiber_spawn(fiber::lasting([this] { run(); }))) {
    const setting_t<uint32_t> id(settings_, layer_id_t::none, "kl.vorlix.id");
    setting_t<uint32_t> last_id(settings_, layer_id_t::service, "kl.telemetry.last_cid");
    const uint32_t before = last_id.get();
    if (last_id.set_if_new(id.get())) {
        if (before != 0)
            pending_.add(make_telemetry_event(telemetry_id_reset, "CID reset"));
        const config_batch_t batch(settings_);
        settings_.write(layer_id_t::system, unacknowledged_key, "");
        settings_.write(layer_id_t::system, active_key, "");
    }
}

void telemetry_controller_t::run() {
    relay_->subscribe<telemetry_order_t>(ref_ptr<fiber::fiber_t>(&fiber::calling_fiber()));
    while (const auto message = fiber::fiber_receive()) {
        const auto* const notice = msg_cast<vorlix::vorlix_client::notice_msg_t>(*message, *relay_);
        const auto order = notice ? packet_cast<telemetry_order_t>(notice->packet) : nullptr;
        if (order)
            on_order(*order);
    }
    relay_->unsubscribe(fiber::calling_fiber());
}

void telemetry_controller_t::on_order(const telemetry_order_t& order) {
    if (order.kind == telemetry_order_t::rules_changed)
        rules_ = telemetry_rules_t(order.rules);
    if (order.kind == telemetry_order_t::rules_changed || order.kind == telemetry_order_t::discard)
        pending_.discard();
    for (const telemetry_consent_t& noted : order.consents)
        settings_.change(layer_id_t::system, unacknowledged_key, [noted](const auto& stored) {
            return stored ? std::optional(telemetry_consents_without(noted, *stored)) : std::nullopt;
        });
}

} // namespace app
