#pragma once

#include "actor/fiber.h"
#include "feature/service_subject.h"
#include "relay/packets/telemetry.h"

namespace app {

// What is left of the stored consents, "7,2,99,1;7,3,98,2;", once the relay has noted that one.
string_t telemetry_consents_without(const vorlix::telemetry_consent_t& noted, const string_t& stored);

// What users do is neither noted nor sent. The service only keeps the consents in the settings up to date:
// the relay tells which it has noted, and with another ID of this computer all of them end.
class telemetry_controller_t final : public service_subject_t {
public:
    telemetry_controller_t(service_process_t& process, ipc_record_table_t& table);
    ~telemetry_controller_t() override { fiber_->quit(); }

private:
    void run();

    config_store_t& settings_;
    const ref_ptr<vorlix::vorlix_client> relay_;
    const ref_ptr<fiber::fiber_t> fiber_;
};

} // namespace app
