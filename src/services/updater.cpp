#include "services/updater.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "actor/run_on.h"
#include "base/bytes/encodings.h"
#include "base/crypto/digest.h"
#include "base/crypto/signature.h"
#include "base/processes/command.h"
#include "base/processes/process.h"
#include "base/system/clocks.h"
#include "base/system/platform.h"
#include "base/system/version.h"
#include "config/custom_build.h"

namespace app {

namespace {

constexpr uint32_t max_program = 512 << 20;
constexpr uint32_t signature_size = 64;
constexpr uint32_t least_activity = 600; // seconds

// The program itself, or a folder above it, by whose owner it could be moved. Empty where there is none.
string_t open_to_others(const string_t& path) {
    struct stat state;
    for (char_view_t part = path; !part.empty(); part = part.substr(0, part.rfind('/'))) {
        const bool is_others = lstat(string_t(part).c_str(), &state) != 0 || state.st_uid != 0 ||
                               state.st_mode & (S_IWGRP | S_IWOTH);
        if (is_others)
            return part;
    }
    return {};
}

// It may be for other processors, or need what isn't installed.
bool runs_here(const string_t& program) {
    constexpr uint32_t patience_ms = 10000;
    return chmod(program.c_str(), 0755) == 0 && run_command({program, "--version"}, patience_ms).status == 0;
}

} // namespace

bool tried_build_t::rules_out(uint64_t offered, uint64_t now_s) const {
    constexpr uint64_t day_s = 24 * 3600;
    const bool is_long_ago = now_s < offline_s || now_s - offline_s >= day_s; // or the clock was wrong
    return offered == build && (offline_s == 0 || !is_long_ago);
}

string_t release_text(uint64_t build, const blob_t& sha256) {
    const string_t name = builtin_blobs_present() ? "kelvane-" + custom_client_id() : string_t("kelvane");
    return string_format("%S %u %u %S", name, current_platform(), build, blob_to_hex(sha256));
}

bool is_running_program(const string_t& path) {
    std::error_code is_gone;
    return std::filesystem::equivalent(path.c_str(), "/proc/self/exe", is_gone);
}

updater_t::updater_t(service_process_t& process, ipc_record_table_t& table)
    : process_(process), relay_(process.node().client()), program_(exe_location().path),
      next_(exe_location().directory + "/next-version"), last_use_ms_(monotonic_ms()),
      channel_(process.settings(), layer_id_t::none, "kl.security.update_channel"),
      key_(process.settings(), layer_id_t::none, "kl.vorlix.update_key"),
      check_interval_(process.settings(), layer_id_t::none, "kl.security.update_check_interval"),
      activity_interval_(process.settings(), layer_id_t::none, "kl.security.update_activity_interval"),
      recheck_interval_(process.settings(), layer_id_t::none, "kl.security.update_activity_recheck_interval"),
      state_(process.settings(), layer_id_t::system, "kl.vorlix.update_state"),
      newest_(process.settings(), layer_id_t::system, "kl.vorlix.cur_version"),
      last_build_(process.settings(), layer_id_t::none, "kl.vorlix.last_auto_update"),
      last_offline_(process.settings(), layer_id_t::none, "kl.vorlix.last_auto_update_offline"),
      type_(process.settings(), layer_id_t::none, "kl.security.update_type", [this] {
          if (const ref_ptr<fiber::fiber_t> fiber = fiber_)
              fiber->post(make_ref<type_changed_msg_t>());
      }) {
    if (!process.is_system_wide())
        return;
    const char* const obstacle = program_version().build == 0 ? "it is no release"
                                 : !process.settings().is_on("kl.features.update")
                                     ? "kl.features.update is off"
                                     : nullptr;
    table.serve<ipc::service_command_t>(
        ipc_sender_t::root, [this, obstacle](ipc_port_t& from, const ipc::service_command_t& command) {
            if (command.command != ipc::service_command_t::update)
                return;
            const ref_ptr<ipc_port_t> asker(&from);
            if (fiber_)
                return fiber_->post(
                    make_ref<force_update_msg_t>(kind_t{command.first}, command.second, asker));
            asker_ = asker;
            answer(obstacle);
        });
    if (obstacle) {
        log_write_l6(log_, "this program never updates itself: %s", obstacle);
        return;
    }
    fiber_ = fiber::fiber_spawn(fiber::lasting([this] { run(); }));
    const auto note_use = [this](const ipc_port_t& window) {
        if (window.process().role == ipc::role_t::frontend)
            last_use_ms_ = monotonic_ms();
    };
    table.on_come(note_use);
    table.on_gone(note_use);
}

updater_t::~updater_t() {
    if (const ref_ptr<fiber::fiber_t> fiber = fiber_)
        fiber->quit();
}

void updater_t::run() {
    timer_.bind();
    const auto wait = [&](uint32_t seconds) { timer_.start(std::min(seconds, UINT32_MAX / 1000) * 1000); };
    const auto check_regularly = [&] {
        if (type_.get() == off)
            timer_.cancel();
        else
            wait(check(kind_t::regular));
    };
    check_regularly();
    while (const auto message = fiber::fiber_receive()) {
        if (const auto* const force = msg_cast<force_update_msg_t>(*message)) {
            log_write_l6(log_,
                         "update %u is asked for, in session %u",
                         static_cast<uint32_t>(force->kind),
                         force->session);
            asker_ = force->from;
            wait(check(force->kind));
        } else if (msg_cast<fiber::timer_t::expired_msg_t>(*message, timer_) ||
                   msg_cast<type_changed_msg_t>(*message)) {
            check_regularly();
        }
    }
    timer_.unbind();
}

uint32_t updater_t::check(kind_t kind) {
    constexpr uint32_t least_check = 3600, least_recheck = 1200;
    const uint32_t usual = std::max(check_interval_.get(), least_check);
    if (kind == kind_t::regular && is_busy())
        return std::max(recheck_interval_.get(), least_recheck);
    set_state(state_t::checking);
    const auto end = [&](state_t state, const string_t& obstacle) {
        if (!obstacle.is_empty())
            log_write_l4(log_, "there is no update: %S", obstacle);
        set_state(state);
        answer(obstacle);
        return usual;
    };
    offer_t offer;
    if (const string_t obstacle = find_offer(offer); !obstacle.is_empty())
        return end(state_t::not_offered, obstacle);
    const bool is_newer = offer.build > program_version().build;
    if (!is_newer && kind != kind_t::reinstall)
        return end(state_t::up_to_date, {});
    const tried_build_t tried = {last_build_.get(), last_offline_.get()};
    if (kind == kind_t::regular && tried.rules_out(offer.build, wall_clock_us() / 1'000'000))
        return end(state_t::available,
                   string_format("build %u has been tried, and didn't work", offer.build));
    if (const string_t obstacle = find_obstacle(); !obstacle.is_empty())
        return end(state_t::available, obstacle);
    set_state(state_t::downloading);
    if (const string_t obstacle = find_signed(offer); !obstacle.is_empty())
        return end(state_t::failed, obstacle);
    answer({});
    if (const string_t obstacle = fetch(offer); !obstacle.is_empty())
        return end(state_t::failed, obstacle);
    const uint32_t type = type_.get(); // the download has taken its time
    if (kind == kind_t::regular && (type == off || type == only_on_demand))
        return end(state_t::available, {});
    if (const string_t obstacle = find_obstacle(); !obstacle.is_empty())
        return end(state_t::available, obstacle);
    if (kind == kind_t::regular && is_busy()) {
        set_state(state_t::waits_for_users);
        return std::max(activity_interval_.get(), least_activity);
    }
    log_write_l6(log_, "build %u takes over", offer.build);
    process_.replace_program({next_, offer.build});
    return usual;
}

void updater_t::answer(const string_t& obstacle) {
    ipc::update_answer_t answer;
    answer.obstacle = obstacle;
    if (const ref_ptr<ipc_port_t> asker = std::exchange(asker_, nullptr))
        asker->send(answer);
}

string_t updater_t::find_offer(offer_t& offer) {
    const auto request = make_ref<vorlix::peer_query_request_t>();
    request->platform = current_platform();
    request->channel = channel_.get();
    ref_ptr<vorlix::peer_query_response_t> answer;
    const result_t result = relay_->request_wait(request, answer);
    if (!result.is_success())
        return string_format("the relay names no version (%S)", result.to_string());
    const auto& version = answer->version;
    newest_.set_if_new(uint64_t{version.major} << 32 | uint64_t{version.minor} << 16 | version.patch);
    log_write_l6(log_,
                 "build %u runs, and %u is offered on \"%S\": %S",
                 program_version().build,
                 answer->build,
                 request->channel,
                 answer->file);
    offer = {answer->build, answer->file};
    return {};
}

// Where somebody has just put another program in its place, that one updates itself, once it is started.
string_t updater_t::find_obstacle() const {
    const string_t open = open_to_others(program_);
    return getuid() != 0           ? string_t("the service doesn't run as root")
           : key_.get().is_empty() ? string_t("kl.vorlix.update_key, by which releases are known, isn't set")
           : !open.is_empty()      ? string_format("others than root may change %S", open)
           : !is_running_program(program_)
               ? string_format("%S is another program by now, and waits for its start", program_)
               : string_t();
}

// Before the download: a relay could have all computers fetch half a gigabyte, again and again.
string_t updater_t::find_signed(offer_t& offer) {
    result_t result = relay_file_find(*relay_, offer.name, max_program, offer.file);
    blob_t signature;
    if (result.is_success())
        result = relay_file_read(*relay_, offer.name + ".sig", signature_size, signature);
    if (!result.is_success())
        return string_format("%S and its signature can't be had (%S)", offer.name, result.to_string());
    if (ed25519_verify(key_.get(), bytes_of(release_text(offer.build, offer.file.sha256)), signature))
        return {};
    return string_format(
        "the signature of %S isn't that of build %u by kl.vorlix.update_key", offer.name, offer.build);
}

string_t updater_t::fetch(const offer_t& offer) {
    const result_t result = relay_file_fetch(*relay_, process_.workers(), offer.file, next_);
    if (!result.is_success())
        return string_format("%S doesn't come (%S)", offer.name, result.to_string());
    bool is_good = false;
    fiber::fiber_run_on(process_.workers(), [&] { is_good = runs_here(next_); });
    return is_good ? string_t() : string_format("build %u doesn't run here", offer.build);
}

bool updater_t::is_busy() const {
    const uint64_t quiet_ms = monotonic_ms() - last_use_ms_;
    return session_in_use_t::is_any() || quiet_ms / 1000 < std::max(activity_interval_.get(), least_activity);
}

} // namespace app
