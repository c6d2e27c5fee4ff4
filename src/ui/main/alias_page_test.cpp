#include "ui/main/test_main_window.h"

namespace app {
namespace {

using alias_page = main_window_test_t;

TEST_F(alias_page, says_what_keeps_this_computer_from_its_relay) {
    const std::pair<result_t, const char*> rows[] = {
        {result_timeout, "No connection to the server network. Please check your internet connection."},
        {result_untrusted,
         "The certificate of the server is not trusted, so Kelvane does not connect to it.\n"
         "Please ask your network administrator."},
    };
    use_windows([&](test_desktop_t& desktop) {
        test_windows().thread.send([&] { window().show_page(main_page_kind_t::alias); });
        for (const auto& [result, text] : rows) {
            const auto state = make_ref<ipc::network_state_t>();
            state->relay.state = vorlix::relay_state_t::waiting;
            state->relay.last_result = result;
            set_network(state);
            desktop.wait_for(text);
        }
    });
}

} // namespace
} // namespace app
