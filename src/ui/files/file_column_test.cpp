#include "channels/files/files.h"
#include "ui/accept/test_callers_window.h"

namespace app {
namespace {

using file_column = callers_window_test_t;

TEST_F(file_column, calls_a_download_what_the_caller_calls_so) {
    host.features.push_back(make_host_files);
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
    });
}

} // namespace
} // namespace app
