#include "channels/chat.h"
#include "channels/files/files.h"
#include "ui/accept/test_callers_window.h"
#include "ui/test_spoken.h"
#include "ui/toolkit/texts.h"

namespace app {
namespace {

using file_column = callers_window_test_t;

TEST_F(file_column, calls_a_download_what_the_caller_calls_so) {
    host.features.push_back(make_host_files);
    announcements_t heard;
    use_windows([&](test_desktop_t& desktop) {
        const auto viewer = let_in(desktop);
        bring_back(desktop);
        desktop.click("File Transfer");
        peer::file_notice_t notice(peer::file_notice_t::op_t::transfer);
        notice.transfer.kind = peer::transfer_t::kind_t::receive; // by him
        notice.transfer.state = peer::transfer_t::state_t::done;
        notice.transfer.files = 3;
        notice.transfer.done_bytes = notice.transfer.total_bytes = 40;
        viewer->send(notice);
        desktop.wait_for("3 Files, 40 B, Finished (Download)");
        test_windows().thread.send([&] {
            EXPECT_NE(heard.texts.find("3 Files, Finished (Download)\n"), std::string::npos) << heard.texts;
        });
    });
}

// The chat has its last word before that.
TEST_F(file_column, tells_that_a_copy_has_ended_with_its_session) {
    host.features.push_back([](feature_session_t& session) -> std::unique_ptr<session_feature_t> {
        return std::make_unique<chat_t>(session, translations());
    });
    host.features.push_back(make_host_files);
    use_windows([&](test_desktop_t& desktop) {
        const auto shows = [&](const char* state) {
            return eventually([&] { return desktop.mentions(state); });
        };
        const auto viewer = let_in(desktop);
        bring_back(desktop);
        const rect_t button = desktop.wait_for("Disconnect").place;
        desktop.click("File Transfer");
        peer::file_notice_t notice(peer::file_notice_t::op_t::transfer);
        notice.transfer.kind = peer::transfer_t::kind_t::receive;
        notice.transfer.state = peer::transfer_t::state_t::running;
        notice.transfer.files = 3;
        notice.transfer.total_bytes = 40;
        viewer->send(notice);
        EXPECT_TRUE(shows("Downloading ("));
        EXPECT_EQ(desktop.wait_for("Disconnect").place, button) << "it stays under the pointer";
        viewer->tell_service_end(local::end_t(tramix_user_close));
        EXPECT_TRUE(shows("Failed (Download)"));
    });
}

} // namespace
} // namespace app
