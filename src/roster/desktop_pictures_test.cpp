#include "roster/desktop_pictures.h"

#include <gtest/gtest.h>

#include "base/files/directories.h"
#include "base/files/test_support.h"
#include "desktop/picture.h"
#include "feature/test_feature_session.h"

namespace app {
namespace {

using peer::desktop_picture_t;

// A host that sends more than it was asked for.
TEST(desktop_pictures, come_when_they_are_asked_for) {
    const scratch_dir_t folder;
    directories_t places;
    places.user_config = folder.path();
    dirs_setup(places);
    test_feature_session_t session(session_side_t::viewer);
    session.peer.id = 5;
    session.peer.is_verified = true;
    std::atomic<uint32_t> questions = 0;
    session.on_send = [&](const peer::record_t&, uint8_t) { ++questions; };
    desktop_pictures_t pictures(session);
    session_feature_t& feature = pictures;
    const auto send = [&](extent_t size, uint8_t red) {
        const auto record = make_ref<desktop_picture_t>();
        record->kind = desktop_picture_t::kind_t::picture;
        const std::vector<uint8_t> pixels(static_cast<size_t>(4 * size.width * size.height), red);
        record->picture = picture_t(size, pixels.data(), 4 * size.width).to_png();
        session.receive(pictures, record);
        return record->picture;
    };
    const auto kept = [&] { return read_file(folder / "thumbnails/5.png"); };
    const auto is_kept = [&](const blob_t& picture) {
        return eventually([&] { return kept() == text_of(picture); });
    };
    const auto asks = [&](uint32_t times) { return eventually([&] { return questions == times; }); };
    session.let_in(pictures);
    EXPECT_TRUE(asks(1));
    const blob_t first = send({210, 150}, 1);
    send({210, 150}, 2);
    EXPECT_TRUE(is_kept(first));
    feature.set_active(false);
    feature.set_active(true);
    EXPECT_TRUE(asks(2));
    send({2000, 100}, 3); // many large ones would take all memory of whoever shows them
    feature.set_active(false);
    feature.set_active(true);
    EXPECT_TRUE(asks(3));
    EXPECT_EQ(kept(), text_of(first));
    EXPECT_TRUE(is_kept(send({210, 150}, 4)));
}

} // namespace
} // namespace app
