#pragma once

#include "actor/timer.h"
#include "config/setting.h"
#include "feature/service_feature.h"
#include "feature/service_subject.h"
#include "services/relay_files.h"
#include "services/update_records.h"

namespace app {

// Of the build that was tried last, and isn't there. One that doesn't work is never tried again. One that
// only found no relay, or hasn't answered in time, may have met a broken cable, or a busy computer: it is, a
// day later.
struct tried_build_t {
    uint64_t build = 0;
    uint64_t offline_s = 0; // since 1970, when it found no relay, or was late; 0: it doesn't work

    bool rules_out(uint64_t offered, uint64_t now_s) const;
};

// What the signature of a release is of. A customised build takes only its own: any other has neither its
// settings nor its name, and would make another computer of this one.
string_t release_text(uint64_t build, const blob_t& sha256);

// False where somebody has put another program into the place of this one.
bool is_running_program(const string_t& path);

// Keeps a computer up to date that nobody sits at. Only the service of the whole computer has it, and only a
// release.
//
//   the relay offers a build ──> its signature is right ──> next-version ──> it runs here ──> nobody is busy
//     ──> service_process_t::replace_program()
//
// The relay's digest proves nothing against the relay: the key does, which it can't change. And the program
// replaces itself only where nobody but root could do so anyway.
class updater_t final : public service_subject_t {
public:
    updater_t(service_process_t& process, ipc_record_table_t& table);
    ~updater_t() override;

    enum class kind_t : uint32_t {
        regular,
        forced,    // waits for nobody
        reinstall, // also what isn't newer
    };
    enum class state_t : uint32_t { // of kl.vorlix.update_state
        checking,
        waits_for_users,
        downloading,
        up_to_date,
        available,
        not_offered, // the relay doesn't answer
        failed,
    };

private:
    FIBER_MSG(force_update_msg_t, (kind_t, kind), (uint32_t, session), (ref_ptr<ipc_port_t>, from));
    FIBER_MSG(type_changed_msg_t);
    enum : uint32_t { automatic, off, only_on_demand }; // kl.security.update_type

    struct offer_t {
        uint64_t build = 0;
        string_t name;
        relay_file_t file = {};
    };

    void run();
    uint32_t check(kind_t kind); // returns the seconds until the next regular one

    // What stands in the way, as people read it; empty where nothing does.
    string_t find_offer(offer_t& offer);
    string_t find_obstacle() const;
    string_t find_signed(offer_t& offer);
    string_t fetch(const offer_t& offer);

    bool is_busy() const;
    void set_state(state_t state) { state_.set_if_new(static_cast<uint32_t>(state)); }
    void answer(const string_t& obstacle); // who has asked for an update, once

    const log_source_t log_{"updater"};
    service_process_t& process_;
    const ref_ptr<vorlix::vorlix_client> relay_;
    const string_t program_; // that runs
    const string_t next_;    // beside it
    uint64_t last_use_ms_;   // when a window has come or gone
    fiber::timer_t timer_{false};
    ref_ptr<fiber::fiber_t> fiber_; // none where there are no updates
    ref_ptr<ipc_port_t> asker_;

    setting_t<string_t> channel_, key_;
    setting_t<uint32_t> check_interval_, activity_interval_, recheck_interval_;
    setting_t<uint32_t> state_;
    setting_t<uint64_t> newest_, last_build_, last_offline_;
    setting_t<uint32_t> type_;
};

// Counts the sessions in which a viewer is in.
class session_in_use_t final : public service_feature_t {
public:
    ~session_in_use_t() override { count_ -= is_in_; }
    void on_rights_changed() override { count_ += !std::exchange(is_in_, true); } // not for who only waits
    static bool is_any() { return count_ != 0; }

private:
    bool is_in_ = false;
    static inline uint32_t count_ = 0; // only for the service's thread
};

} // namespace app
