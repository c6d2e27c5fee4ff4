#include "services/telemetry.h"

#include "base/containers/string_lists.h"
#include "config/setting.h"

namespace app {

using vorlix::telemetry_consent_t;
using vorlix::telemetry_order_t;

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

telemetry_controller_t::telemetry_controller_t(service_process_t& process, ipc_record_table_t& /*table*/)
    : settings_(process.settings()), relay_(process.node().client()),
      fiber_(fiber::fiber_spawn(fiber::lasting([this] { run(); }))) {
    const setting_t<uint32_t> id(settings_, layer_id_t::none, "kl.vorlix.id");
    setting_t<uint32_t> last_id(settings_, layer_id_t::service, "kl.telemetry.last_cid");
    if (last_id.set_if_new(id.get())) {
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
        if (!order)
            continue;
        for (const telemetry_consent_t& noted : order->consents)
            settings_.change(layer_id_t::system, unacknowledged_key, [noted](const auto& stored) {
                return stored ? std::optional(telemetry_consents_without(noted, *stored)) : std::nullopt;
            });
    }
    relay_->unsubscribe(fiber::calling_fiber());
}

} // namespace app
