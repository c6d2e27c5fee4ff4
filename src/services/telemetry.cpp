#include "services/telemetry.h"

#include <algorithm>

#include "base/containers/string_lists.h"
#include "base/text/parse.h"

namespace app {

using vorlix::telemetry_order_t;

namespace {

constexpr char unacknowledged_key[] = "kl.telemetry.unacked_consents";
constexpr char active_key[] = "kl.telemetry.active_consents";
constexpr uint32_t max_reported = 100;

std::vector<telemetry_consent_t> read_consents(const config_store_t& settings, const char* key) {
    std::vector<telemetry_consent_t> consents;
    string_array_t texts;
    const auto stored = settings.read(key);
    string_split(stored ? stored->text : string_t(), texts, ';', false);
    for (const string_t& text : texts) {
        if (const auto consent = parse_consent(text))
            consents.push_back(*consent);
        else
            log_write_l5("telemetry", "a damaged consent is left out: \"%S\"", text);
    }
    return consents;
}

} // namespace

std::optional<telemetry_consent_t> parse_consent(char_view_t text) {
    string_array_t fields;
    string_split(text, fields, ',', false);
    telemetry_consent_t consent;
    const bool is_whole = fields.count() >= 4 && string_parse_uint32(fields.at(0), consent.client_id) &&
                          string_parse_uint16(fields.at(1), consent.sender_id) &&
                          string_parse_uint64(fields.at(2), consent.time_us) &&
                          string_parse_uint32(fields.at(3), consent.consent);
    return is_whole ? std::optional(consent) : std::nullopt;
}

string_t to_text(const telemetry_consent_t& consent) {
    return string_format(
        "%u,%u,%u,%u", consent.client_id, consent.sender_id, consent.time_us, consent.consent);
}

// --- Consents

telemetry_consent_store_t::telemetry_consent_store_t(config_store_t& settings)
    : settings_(settings), unacknowledged_(read_consents(settings, unacknowledged_key)) {
    for (const telemetry_consent_t& consent : read_consents(settings, active_key))
        active_[consent.sender_id] = consent;
}

void telemetry_consent_store_t::update(const telemetry_consent_t& consent) {
    unacknowledged_.push_back(consent);
    active_.erase(consent.sender_id);
    if (consent.consent != 0)
        active_[consent.sender_id] = consent;
    save();
}

bool telemetry_consent_store_t::acknowledge(const telemetry_consent_t& consent) {
    const auto found = std::ranges::find_if(unacknowledged_, [&](const telemetry_consent_t& known) {
        return known.client_id == consent.client_id && known.sender_id == consent.sender_id &&
               known.time_us == consent.time_us;
    });
    if (found == unacknowledged_.end())
        return false;
    unacknowledged_.erase(found);
    save();
    return true;
}

void telemetry_consent_store_t::reset() {
    unacknowledged_.clear();
    active_.clear();
    save();
}

uint32_t telemetry_consent_store_t::active(uint16_t sender) const {
    const auto found = active_.find(sender);
    return found == active_.end() ? 0 : found->second.consent;
}

void telemetry_consent_store_t::save() {
    string_t unacknowledged, active;
    for (const telemetry_consent_t& consent : unacknowledged_)
        unacknowledged += to_text(consent) + ";";
    for (const auto& [sender, consent] : active_)
        active += to_text(consent) + ";";
    const config_batch_t batch(settings_);
    settings_.write(layer_id_t::system, unacknowledged_key, unacknowledged);
    settings_.write(layer_id_t::system, active_key, active);
}

// --- Rules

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
    constexpr uint8_t no_level = 255;
    const auto category = categories_.find(kind.category);
    const auto subcategory = subcategories_.find({kind.category, kind.subcategory});
    const telemetry_rule_t none{.level = no_level};
    const telemetry_rule_t& wide = category == categories_.end() ? none : category->second;
    const telemetry_rule_t& narrow = subcategory == subcategories_.end() ? none : subcategory->second;
    const auto permits = [consents](const telemetry_rule_t& rule) {
        return rule.level != 0 && (rule.consents & ~consents) == 0;
    };
    return permits(wide) && permits(narrow) && (wide.level != no_level || narrow.level != no_level);
}

// --- The service's part

telemetry_controller_t::telemetry_controller_t(service_process_t& process, ipc_record_table_t& table)
    : relay_(process.node().client()), is_on_(process.settings(), layer_id_t::none, "kl.features.telemetry"),
      id_(process.settings(), layer_id_t::none, "kl.vorlix.id"),
      last_id_(process.settings(), layer_id_t::service, "kl.telemetry.last_cid"),
      consents_(process.settings()), fiber_(fiber::fiber_spawn([this] { run(); })) {
    if (last_id_.set_if_new(id_.get())) // they were given for another computer
        consents_.reset();
    table.serve<ipc::telemetry_event_t>(
        ipc_sender_t::anybody,
        [this](ipc_port_t& /*from*/, const ipc::telemetry_event_t& event) { on_event(event); });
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

void telemetry_controller_t::on_event(const ipc::telemetry_event_t& event) {
    if (!is_on_.get())
        return;
    if (event.category == telemetry_control && event.name == "consent_update") {
        telemetry_payload_t payload;
        const bool is_whole = payload.add_braced(event.payload);
        telemetry_consent_t consent =
            parse_consent(is_whole ? payload.get("consent") : string_t()).value_or(telemetry_consent_t{});
        consent.client_id = id_.get();
        consent.sender_id = event.sender_id;
        if (consent.time_us == 0)
            consent.time_us = event.time_us;
        if (consent.consent != consents_.active(event.sender_id)) {
            consents_.update(consent);
            report_consents();
        }
    } else if (rules_.allow({event.category, event.subcategory}, consents_.active(event.sender_id))) {
        if (events_.size() >= max_events)
            events_.pop_front();
        events_.push_back(event.name);
    }
}

void telemetry_controller_t::on_order(const telemetry_order_t& order) {
    log_write_l7(log_, "the relay sends %u", order.kind);
    if (order.kind == telemetry_order_t::rules_changed)
        rules_ = telemetry_rules_t(order.rules);
    if (order.kind == telemetry_order_t::rules_changed || order.kind == telemetry_order_t::discard)
        events_.clear();
    for (const telemetry_consent_t& consent : order.consents)
        consents_.acknowledge(consent);
}

void telemetry_controller_t::report_consents() {
    const auto report = make_ref<vorlix::telemetry_report_t>();
    for (const telemetry_consent_t& consent : consents_.unacknowledged()) {
        if (report->consents.count() < max_reported)
            report->consents.push(consent);
    }
    (void)relay_->queue_packet(report);
}

} // namespace app
