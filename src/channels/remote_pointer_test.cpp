#include "channels/remote_pointer.h"

#include <gtest/gtest.h>

#include "feature/test_feature_session.h"

namespace app {
namespace {

using peer::pointer_t;

class remote_pointer : public testing::Test {
protected:
    remote_pointer() {
        session_.peer.name = "Zoë";
        make();
    }
    ~remote_pointer() override { pointer_.reset(); }

    void make() {
        pointer_.reset();
        pointer_.emplace(session_, screen_, colors_);
        session_.let_in(*pointer_);
    }
    void point(point_t place, uint32_t buttons = 0, bool is_played = false) {
        pointer_guest_t& guest = *pointer_;
        screen_.x11().send([&] { guest.on_pointer({place, buttons}, is_played); });
    }
    bool becomes(point_t at, const std::string& color) {
        return eventually([&] { return session_.desktop().pixel(at) == color; });
    }

    test_feature_session_t session_{session_side_t::host};
    overlay_screen_t screen_{session_.process().x11};
    const std::shared_ptr<remote_pointer_t::colors_t> colors_ =
        std::make_shared<remote_pointer_t::colors_t>();
    std::optional<remote_pointer_t> pointer_;
};

TEST_F(remote_pointer, is_an_arrow_with_a_name_until_he_gets_the_real_one) {
    point({100, 100});
    EXPECT_TRUE(becomes({103, 110}, "#B2B2FF"));
    EXPECT_TRUE(becomes({113, 117}, "#B2B2FF")); // the label
    EXPECT_TRUE(becomes({100, 108}, "#000000")); // the arrow's edge
    point({300, 100});
    EXPECT_TRUE(becomes({303, 110}, "#B2B2FF"));
    EXPECT_TRUE(becomes({103, 110}, "#000000"));
    EXPECT_TRUE(eventually([&] { // a ring, which shrinks again
        point({300, 100}, pointer_t::left_up);
        return session_.desktop().pixel({290, 90}) == "#B2B2FF";
    }));
    EXPECT_TRUE(becomes({290, 90}, "#000000"));
    point({300, 100}, 0, true);
    EXPECT_TRUE(becomes({303, 110}, "#000000"));

    static_cast<session_feature_t&>(*pointer_).set_active(false);
    point({300, 100});
    EXPECT_EQ(session_.desktop().pixel({303, 110}), "#000000");
}

TEST_F(remote_pointer, has_a_color_of_its_own) {
    remote_pointer_t other(session_, screen_, colors_);
    session_.let_in(other);
    pointer_guest_t& guest = other;
    screen_.x11().send([&] { guest.on_pointer({{100, 100}, 0}, false); });
    EXPECT_TRUE(becomes({103, 110}, "#B2FFB2"));
    make(); // with the colour that is free again
    point({300, 100});
    EXPECT_TRUE(becomes({303, 110}, "#B2B2FF"));
}

// Whatever the viewer calls himself, whole letters in one line fit into the label.
TEST_F(remote_pointer, has_room_for_any_name) {
    for (const char* name : {"-",
                             "Ελληνικά ονόματα είναι μακριά και όμορφα",
                             "two\nlines",
                             "\xff\xfe",
                             "Þórður Guðmundsson frá Kópavogi",
                             "ZaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaZ"}) {
        session_.peer.name = name;
        make();
        point({100, 100});
        EXPECT_TRUE(becomes({103, 110}, "#B2B2FF")) << name;
        EXPECT_EQ(session_.desktop().pixel({420, 120}), "#000000") << name;
    }
}

} // namespace
} // namespace app
