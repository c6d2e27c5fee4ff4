// clipboard_helper SIDE FINGERPRINT ...: a process with a session for each pair, which have nothing but the
// clipboard. What they send and receive goes through descriptor 3 in the frames of test_clipboards.h. Files
// come to the home folder.

#include <cstring>

#include "base/files/directories.h"
#include "base/threads/thread.h"
#include "config/resources.h"
#include "feature/quiet_session.h"
#include "ui/toolkit/clipboard.h"
#include "ui/toolkit/desktop_clipboard.h"
#include "ui/toolkit/gtk_thread.h"
#include "ui/toolkit/test_clipboards.h"

namespace app {
namespace {

class helper_session_t final : public quiet_session_t {
public:
    helper_session_t(const process_t& process, uint8_t number, std::string side, const char* fingerprint)
        : process_(process), number_(number),
          side_(side == "host" ? session_side_t::host : session_side_t::viewer),
          choices_(process.settings, [] {}), strand_(process.pool.workers()) {
        route_->fingerprint = fingerprint;
    }

    void start(local_clipboard_t& desktop) {
        clipboard_.emplace(*this, desktop);
        session_feature_t& feature = *clipboard_;
        for (record_handler_t& handler : feature.peer_handlers()) {
            handler.add_reader(records_);
            handlers_.add(std::move(handler));
        }
    }
    void stop() {
        strand_.send([this] { set_active(false); });
        clipboard_.reset();
    }
    void take_files() { clipboard_->take_files(); }
    void on_frame(test_frame_t::kind_t kind, const blob_t& bytes) {
        strand_.post([this, kind, bytes] {
            if (kind == test_frame_t::right) {
                is_allowed_ = bytes.data()[0] != 0;
                return set_active(is_allowed_);
            }
            if (kind == test_frame_t::end) {
                session_feature_t& feature = *clipboard_;
                return feature.on_stage(session_feature_t::stage_t::ended, result_success);
            }
            byte_reader_be_t reader(bytes);
            if (const auto record = records_.read(reader))
                handlers_.deliver(record);
        });
    }

private:
    void set_active(bool on) {
        session_feature_t& feature = *clipboard_;
        feature.set_active(on);
    }

    session_side_t side() const override { return side_; }
    const process_t& process() const override { return process_; }
    peer_choices_t& choices() override { return choices_; }
    ref_ptr<local::route_t> route() const override { return route_; }
    void send(const peer::record_t& record, uint8_t /*key*/) override {
        byte_fifo_t bytes;
        byte_writer_be_t writer(bytes);
        prot_write_typed(record, writer);
        static std::mutex mutex; // whole frames
        const std::lock_guard guard(mutex);
        write_frame(3, number_, test_frame_t::record, bytes.unread());
    }
    peer::feature_state_t permission_state(permission_id_t /*permission*/) const override {
        peer::feature_state_t state;
        state.set_allowed(is_allowed_);
        state.set_enabled(true);
        return state;
    }
    strand_t& strand() override { return strand_; }

    const process_t& process_;
    const uint8_t number_;
    const session_side_t side_;
    const ref_ptr<local::route_t> route_ = make_ref<local::route_t>();
    std::atomic<bool> is_allowed_ = false;
    peer_choices_t choices_;
    prot_registry_t records_;
    record_handler_table_t handlers_;
    strand_t strand_;
    std::optional<clipboard_t> clipboard_;
};

int run(int count, char** arguments) {
    if (const char* const log = std::getenv("CLIPBOARD_LOG"))
        log_set_file_path(log);
    directories_t directories;
    directories.download = std::getenv("HOME");
    dirs_setup(directories);
    gtk_thread_t ui;
    config_store_t settings;
    settings.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
    worker_pool_t pool{2};
    pool.start();
    x_dispatcher_t x11;
    const feature_session_t::process_t process{.settings = settings, .pool = pool, .ui = ui, .x11 = x11};
    desktop_clipboard_t desktop;
    std::vector<std::unique_ptr<helper_session_t>> sessions;
    for (int i = 1; i + 1 < count; i += 2) {
        sessions.push_back(std::make_unique<helper_session_t>(
            process, static_cast<uint8_t>(sessions.size()), arguments[i], arguments[i + 1]));
        sessions.back()->start(desktop);
    }
    thread_t reader([&] {
        while (const auto frame = read_frame(3)) {
            if (frame->kind == test_frame_t::copy)
                ui.post([text = string_t(text_of(frame->bytes))] { copy_text(text); });
            else if (frame->kind == test_frame_t::take)
                ui.post([&session = *sessions.at(frame->session)] { session.take_files(); });
            else
                sessions.at(frame->session)->on_frame(frame->kind, frame->bytes);
        }
        ui.quit();
    });
    reader.start("reader");
    ui.run();
    reader.join();
    for (const auto& session : sessions)
        session->stop();
    return 0;
}

} // namespace
} // namespace app

int main(int count, char** arguments) {
    return app::run(count, arguments);
}
