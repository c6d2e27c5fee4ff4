#pragma once

#include <atomic>
#include <map>
#include <mutex>

#include "channels/files/fetch_job.h"
#include "channels/files/file_server.h"
#include "channels/files/folder_memory.h"
#include "channels/files/remote_files.h"

namespace app {

// The files of a session: two computers side by side, and what is copied and deleted there.
//
//   files_t& files = *session.find<files_t>();
//   call_ = files.transfers([this](const peer::transfer_t& transfer) { show(transfer); });
//   files.copy(files.there(), names);                    // a download, into the folder that is open here
//
// Each computer does the work on its own disk: a download runs at the viewer, an upload at the host. The
// host's window lists both. Windows call it on their thread, and are answered there.
class files_t final : public session_feature_t {
public:
    explicit files_t(feature_session_t& session);
    ~files_t() override;

    // The viewer's
    local_files_t& here() { return *here_; }
    remote_files_t& there() { return *there_; }
    folder_memory_t& memory(const file_system_t& files) {
        return &files == here_.get() ? *here_memory_ : *there_memory_;
    }
    void copy(const file_system_t& from, const array_t<string_t>& names); // into the other one's open folder
    void remove(const file_system_t& in, const array_t<string_t>& names);
    // To what a transfer asks about its item: see transfer_t::question. For all means all that are like it.
    void answer(uint32_t transfer, uint32_t item, file_choice_t choice, bool for_all);
    void cancel(uint32_t transfer);
    bool is_copying() const;

    // On both sides: all that are known, and each that has changed, or asks something.
    using on_transfer_t = callable_t<void(const peer::transfer_t&)>;
    [[nodiscard]] file_call_t transfers(on_transfer_t tell);

private:
    using transfer_t = peer::transfer_t;

    void set_active(bool on) override;
    void on_line_changed() override;
    void on_stage(stage_t stage, result_t reason) override;
    std::vector<record_handler_t> peer_handlers() override;

    // On the strand
    void on_request(const ref_ptr<peer::file_request_t>& request);
    void on_notice(const ref_ptr<peer::file_notice_t>& notice);
    void serve_upload(const peer::file_request_t& request);
    void fetch(uint32_t request, const folder_t& to, const array_t<string_t>& names);
    void remove_here(const folder_t& in, const array_t<string_t>& names);
    void refuse(transfer_t::kind_t kind, const array_t<string_t>& names, io_result_t why);
    file_job_t::on_change_t reporter();
    void start(uint32_t id, transfer_t::kind_t kind, std::shared_ptr<file_job_t> job);
    void on_job(const transfer_t& transfer);
    void end_all(io_result_t why);
    void end_transfer(transfer_t transfer, transfer_t::state_t state, io_result_t error);
    void change(const transfer_t& transfer);
    void show_news(); // on the windows' thread
    void answer_job(uint32_t id, uint32_t item, file_choice_t choice, bool for_all);
    void cancel_job(uint32_t id);

    const log_source_t log_{"files"};
    feature_session_t& session_;
    const bool is_viewer_;
    const bool lets_upload_; // the viewer's setting

    // Only for the strand
    file_line_ptr_t line_; // none while the other end isn't there, or has no right
    file_source_t source_;
    std::optional<file_server_t> server_; // the host's
    struct upload_t {
        uint32_t request; // by which he was asked for it, and which he repeats
        folder_t folder;
        array_t<string_t> names;
    };
    std::vector<upload_t> uploads_; // that the host hasn't looked at yet
    std::map<uint32_t, std::shared_ptr<file_job_t>> jobs_;
    std::map<uint32_t, std::shared_ptr<fetch_job_t>> fetching_; // the same by their requests
    std::map<uint32_t, transfer_t> transfers_;
    uint32_t next_job_ = 0;
    uint32_t first_remote_id_ = 1'000'000; // transfers of the other computer count from here

    // What the windows' thread hasn't seen yet, however often it has changed.
    std::mutex mutex_; // guards the next one
    std::map<uint32_t, transfer_t> news_;

    // Only for the windows' thread
    std::map<uint32_t, transfer_t> shown_;
    std::vector<std::weak_ptr<on_transfer_t>> listeners_;

    std::atomic<uint32_t> next_request_ = 1000;
    std::unique_ptr<local_files_t> here_;
    std::unique_ptr<remote_files_t> there_;
    std::optional<folder_memory_t> here_memory_, there_memory_;
    const std::shared_ptr<msg_port_t> port_; // to the strand
    msg_port_t ui_;
};

// Null where files aren't served: where the user doesn't want it, or on a login screen.
std::unique_ptr<session_feature_t> make_host_files(feature_session_t& session);

} // namespace app
