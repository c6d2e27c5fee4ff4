#include "app/subjects.h"

#include "roster/address_service.h"
#include "roster/alias_service.h"
#include "roster/book_service.h"
#include "roster/discovery_service.h"
#include "roster/online_service.h"
#include "roster/session_comments.h"
#include "roster/wake_service.h"
#include "services/account_service.h"
#include "services/found_proxies.h"
#include "services/message_service.h"
#include "services/service_clock.h"
#include "services/telemetry.h"
#include "services/updater.h"
#include "session/service/invitation_service.h"

namespace app {

namespace {

template <class T>
std::unique_ptr<service_subject_t> subject(service_process_t& process, ipc_record_table_t& table) {
    return std::make_unique<T>(process, table);
}

} // namespace

std::span<const service_subject_maker_t> service_subjects() {
    static constexpr service_subject_maker_t all[] = {subject<address_service_t>,
                                                      subject<alias_service_t>,
                                                      subject<book_service_t>,
                                                      subject<discovery_service_t>,
                                                      subject<online_service_t>,
                                                      subject<session_comments_t>,
                                                      subject<wake_service_t>,
                                                      subject<message_service_t>,
                                                      subject<service_clock_t>,
                                                      subject<updater_t>,
                                                      subject<telemetry_controller_t>,
                                                      subject<account_service_t>,
                                                      subject<invitation_service_t>,
                                                      subject<found_proxies_t>};
    return all;
}

} // namespace app
