#include "channels/files/file_job.h"

namespace app {

namespace {

constexpr uint32_t report_pause_ms = 100;

} // namespace

file_job_t::file_job_t(uint32_t id, peer::transfer_t::kind_t kind, on_change_t on_change)
    : on_change_(std::move(on_change)) {
    transfer_.id = id;
    transfer_.kind = kind;
}

void file_job_t::answer(uint32_t item, file_choice_t choice, bool for_all) {
    post([item, choice, for_all](file_job_t& self) {
        if (self.transfer_.state != state_t::asking ||
            (item != peer::file_info_t::no_id && item != self.transfer_.question->id))
            return log_write_l5(self.log_, "nothing is asked about %u", item);
        self.set_state(state_t::running);
        self.go_on(item, choice, for_all);
    });
}

void file_job_t::end(ends_t how) {
    ends_t before = ends_t::no;
    if (!ends_.compare_exchange_strong(before, how))
        return;
    post([how](file_job_t& self) {
        self.clean_up(how == ends_t::cancelled);
        if (how == ends_t::stopped)
            self.transfer_.error = io_unknown_error;
        self.set_state(how == ends_t::cancelled ? state_t::cancelled : state_t::failed);
    });
}

void file_job_t::fail_unstarted() {
    peer::transfer_t failed;
    failed.id = transfer_.id;
    failed.kind = transfer_.kind;
    failed.state = state_t::failed;
    failed.error = io_file_busy;
    on_change_(failed);
}

void file_job_t::set_state(state_t state) {
    if (state != state_t::asking)
        transfer_.question = transfer_.target = std::nullopt;
    transfer_.state = state;
    clock_.set_paused(state != state_t::running);
    report();
}

void file_job_t::report() {
    transfer_.cut_paths();
    transfer_.elapsed_ms = static_cast<uint32_t>(clock_.now_ms());
    on_change_(transfer_);
}

void file_job_t::report_progress() {
    if (clock_.now_ms() >= transfer_.elapsed_ms + report_pause_ms)
        report();
}

void file_job_t::ask(const peer::file_info_t& item, const std::optional<peer::file_info_t>& target) {
    transfer_.question = item;
    transfer_.target = target;
    set_state(state_t::asking);
}

void file_job_t::count(const peer::file_info_t& item) {
    ++(item.is_folder() ? transfer_.folders : transfer_.files);
    transfer_.total_bytes += item.size;
    (transfer_.first ? transfer_.last : transfer_.first) = item;
}

void file_job_t::finish(io_result_t result) {
    clean_up(false);
    transfer_.error = result;
    set_state(result == io_ok && transfer_.failed_items == 0 ? state_t::done : state_t::failed);
    static constexpr const char* kinds[] = {"done", "fetched", "sent", "deleted", "pasted"};
    log_write_l6(log_,
                 "%u items %s, %u failed, from \"%S\" to \"%S\": %s",
                 transfer_.done_items,
                 kinds[static_cast<uint32_t>(transfer_.kind)],
                 transfer_.failed_items,
                 transfer_.first ? transfer_.first->path : string_t(),
                 transfer_.destination,
                 io_result_name(result));
}

} // namespace app
