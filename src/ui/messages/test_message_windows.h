#pragma once

#include "base/files/directories.h"
#include "services/test_messages.h"
#include "ui/main/test_main_window.h"
#include "ui/messages/message_tile.h"

// For tests only.
namespace app {

// The viewer's window, for a user to whom the relay has something to say.
//
//   relay.messages[msg_channel_t::session_end] = {.text = "Thank you\nfor testing"};
//   start_messages();
class message_windows_t : public main_window_test_t {
protected:
    message_windows_t() {
        directories_t directories;
        directories.user_config = folder_.path();
        dirs_setup(directories);
        settings.add_file_layer(layer_id_t::user, folder_ / "user.conf", 0600);
        pool_.start();
        service_.set_service(&relay);
    }
    ~message_windows_t() override { close_window(); }
    void start_messages() { // on the thread of the windows
        store_.emplace(service_, settings, test_windows().thread, pool_.workers());
    }
    msg_channel_store* messages() override { return store_ ? &*store_ : nullptr; }

    // A picture with a diagonal, so that one sees how it is stretched.
    static std::string test_picture(extent_t size) {
        std::vector<uint8_t> rgba;
        for (int32_t y = 0; y < size.height; ++y) {
            for (int32_t x = 0; x < size.width; ++x) {
                const bool is_line = std::abs(x * size.height - y * size.width) < 4 * size.width;
                const uint8_t shade = is_line ? 80 : 230;
                rgba.insert(rgba.end(), {shade, static_cast<uint8_t>(y * 255 / size.height), 200, 255});
            }
        }
        return std::string(text_of(picture_t(size, rgba.data(), 4 * size.width).to_png()));
    }

    test_message_relay_t relay;

private:
    const scratch_dir_t folder_;
    worker_pool_t pool_{1};
    lasting_sender_t service_;
    std::optional<msg_channel_store> store_;
};

} // namespace app
