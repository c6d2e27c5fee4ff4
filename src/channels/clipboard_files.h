#pragma once

#include <map>
#include <optional>

#include "base/threads/msg_port.h"
#include "channels/clipboard_giver.h"
#include "channels/clipboard_payload.h"
#include "channels/clipboard_taker.h"

namespace app {

class local_clipboard_t;

// Clipboard managers take over what others have copied, which looks as if their users had copied it.
constexpr uint64_t takeover_ms = 2000;

// How it stands with the files that were copied at the other end last.
struct offered_files_t {
    enum kind_t : uint8_t { none, offered, coming, there };
    kind_t kind = none;
    uint32_t percent = 0; // of those that come
};

// The files of a clipboard_t. What is copied here is offered there, and fetched when somebody wants it; the
// same comes from there.
class clipboard_files_t {
public:
    clipboard_files_t(feature_session_t& session, local_clipboard_t& desktop);
    ~clipboard_files_t(); // on the thread of the windows

    // On that thread, too
    offered_files_t state() const;
    void fetch(); // once they are there, it opens their folder again
    const std::vector<peer::transfer_t>& transfers() const { return transfers_; } // all since the beginning
    bool is_from_there(const copied_t& copied) const;                             // also what is no file
    void on_copied(const copied_t& copied);                                       // here
    void on_other_content();                                                      // was copied there
    void take_back(); // what the host's clipboard holds thanks to the viewer

    // On the session's strand
    void set_on(bool on); // without it, nothing comes or goes
    void on_line_changed();
    void take(const ref_ptr<peer::copied_files_t>& record);
    void take(const ref_ptr<peer::copied_file_request_t>& request);
    void take(const ref_ptr<peer::copied_file_t>& record);

private:
    using transfer_t = peer::transfer_t;
    struct fetched_t {
        uint64_t number; // of the offer
        uint32_t changes;
    };

    void offer(const blob_t& uris);
    void begin(uint32_t id, uint64_t number);
    void on_taker(const transfer_t& transfer);
    void on_transfer(const transfer_t& transfer, const std::string& uris);
    const transfer_t* last_transfer() const; // of what is offered now

    const log_source_t log_{"clipboard's files"};
    feature_session_t& session_;
    local_clipboard_t& desktop_;

    // For the windows' thread
    std::optional<uint64_t> offered_; // by the other end, last
    std::vector<transfer_t> transfers_;
    std::vector<fetched_t> fetched_; // by the same numbers
    copied_t::id_t last_;            // that has come or gone
    uint64_t last_ms_ = 0;
    std::optional<copied_t::id_t> brought_;

    // For the strand
    file_line_ptr_t line_; // none while it is off
    std::map<uint64_t, std::vector<std::string>> offers_;
    std::vector<std::shared_ptr<clipboard_giver_t>> givers_; // the newest last
    std::vector<std::shared_ptr<clipboard_taker_t>> takers_;

    msg_port_t ui_;
    const std::shared_ptr<msg_port_t> strand_;
};

} // namespace app
