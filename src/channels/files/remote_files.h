#pragma once

#include <atomic>
#include <map>

#include "base/threads/msg_port.h"
#include "channels/files/file_answer.h"
#include "channels/files/file_line.h"
#include "channels/files/file_system.h"
#include "channels/files/folder_reader.h"

namespace app {

// The host's files, as the viewer's windows have them. While the other end isn't there, as between two of its
// processes, open() waits for it; all else fails, also what is under way then.
class remote_files_t final : public file_system_t {
public:
    remote_files_t(feature_session_t& session, std::atomic<uint32_t>& next_request);
    ~remote_files_t() override;

    file_call_t open(const string_t& path, on_folder_t then) override;
    file_call_t open_place(file_place_t place, on_folder_t then) override;
    file_call_t list(const string_t& pattern, on_news_t tell) override;
    file_call_t make_folder(const string_t& name, on_result_t then) override;
    file_call_t rename(const string_t& old_name, const string_t& new_name, on_result_t then) override;
    file_call_t measure(const array_t<string_t>& names, on_sum_t tell) override;

    // What is chosen lies in the folder that is shown, and the host may be in another one already.
    bool is_opening() const { return is_opening_; }

    // On the session's strand
    bool has_folder() const { return has_folder_; } // else the host is in one that nobody has opened
    void set_line(file_line_ptr_t line);            // none: the other end is gone
    void end_session();                             // and won't come back
    bool take(const peer::file_request_t& answer);
    void take(const peer::file_notice_t& news);

private:
    using op_t = peer::file_request_t::op_t;
    using take_t = callable_t<void(const peer::file_request_t&)>; // several times, where it is a long list
    using request_ptr_t = ref_ptr<peer::file_request_t>;
    struct asked_t {
        request_ptr_t request;
        take_t take;
    };

    file_call_t open_with(const request_ptr_t& request, on_folder_t then);
    void on_opened(uint32_t number, const std::weak_ptr<on_folder_t>& then, io_result_t result,
                   const string_t& path);
    file_call_t ask_result(const request_ptr_t& request, on_result_t then);
    void ask(const request_ptr_t& request, take_t take); // on the windows' thread
    void send(const asked_t& asked);                     // on the strand
    static void fail(const asked_t& asked);

    std::atomic<uint32_t>& next_request_;

    // Only for the windows' thread
    string_t folder_;
    uint32_t opened_ = 0; // the number of the newest open()
    bool is_opening_ = false;

    // Only for the strand
    file_line_ptr_t line_;
    std::map<uint32_t, asked_t> asked_;
    std::vector<asked_t> waiting_;
    bool has_folder_ = false; // one has been opened since the line is there
    bool has_ended_ = false;
    struct listing_t {
        file_answer_t<const folder_news_t&> answer;
        name_filter_t filter;
        uint32_t request = 0;
    };
    std::optional<listing_t> listing_;
    size_t listed_ = 0; // names that were told since then

    const std::shared_ptr<msg_port_t> ui_;
    msg_port_t port_; // to the strand
};

} // namespace app
