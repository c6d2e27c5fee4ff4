#include "roster/session_comments.h"

#include <map>

#include "relay/packets/services.h"

namespace app {

using vorlix::vorlix_client;

namespace {

constexpr uint32_t max_waiting = 100; // for the relay's answer, or any user could fill this process's memory

} // namespace

uint64_t session_number_t::get() const {
    const config_store_t& settings = session_.process().settings;
    return settings.read_bool("kl.ui.comment_session").value_or(true) ? number_.load() : 0;
}

uint64_t session_number_t::take() {
    const uint64_t number = get();
    number_ = 0;
    return number;
}

void session_number_source_t::on_rights_changed() {
    local::session_number_t record;
    record.number = line_.remote().session_number;
    if (line_.side() == session_side_t::viewer && record.number != 0 && !std::exchange(is_told_, true))
        line_.tell_local(record);
}

session_comments_t::session_comments_t(service_process_t& process, ipc_record_table_t& table)
    : relay_(process.node().client()), fiber_(fiber::fiber_spawn(fiber::lasting([this] { run(); }))) {
    table.serve<ipc::session_comment_t>(
        ipc::role_t::frontend, [this](ipc_port_t& /*from*/, const ipc::session_comment_t& comment) {
            fiber_->post(make_ref<comment_msg_t>(comment.session, comment.text));
        });
}

void session_comments_t::run() {
    struct waiting_t {
        ref_ptr<vorlix::tagged_value_request_t> request;
        bool is_sent_again;
    };
    std::map<uint32_t, waiting_t> waiting; // by the request's number
    while (const auto message = fiber::fiber_receive()) {
        if (const auto* const comment = msg_cast<comment_msg_t>(*message)) {
            if (waiting.size() >= max_waiting) {
                log_write_l4(log_, "one is lost: too many wait");
                continue;
            }
            const auto request = make_ref<vorlix::tagged_value_request_t>();
            request->kind = vorlix::tagged_value_request_t::set_comment;
            request->second = comment->session;
            request->text = comment->text;
            waiting[relay_->post_request(request)] = {request, false};
        } else if (const auto* const error =
                       msg_cast<vorlix_client::request_error_msg_t>(*message, *relay_)) {
            // What has ended the session often ends this line, too, and is noticed here a little later. Once
            // more is enough: a relay may hang up because of the comment.
            const auto lost = waiting.extract(error->id);
            if (lost && !lost.mapped().is_sent_again)
                waiting[relay_->post_request(lost.mapped().request)] = {lost.mapped().request, true};
            else
                log_write_l4(log_, "one is lost: %S", error->result.to_string());
        } else if (const auto* const success =
                       msg_cast<vorlix_client::request_success_msg_t>(*message, *relay_)) {
            waiting.erase(success->id);
        }
    }
}

} // namespace app
