#include "services/updater.h"

#include <gtest/gtest.h>

#include "base/bytes/encodings.h"
#include "base/bytes/writer.h"
#include "config/custom_build.h"

namespace app {
namespace {

TEST(tried_build, is_tried_again_only_where_a_relay_was_missing) {
    constexpr uint64_t now = 1'800'000'000, hour = 3600;
    const struct {
        tried_build_t tried;
        uint64_t offered;
        bool is_ruled_out;
    } cases[] = {
        {{}, 200, false},
        {{.build = 200}, 200, true}, // it doesn't work
        {{.build = 200}, 201, false},
        {{.build = 200, .offline_s = now - hour}, 200, true},
        {{.build = 200, .offline_s = now - hour}, 201, false},
        {{.build = 200, .offline_s = now - 25 * hour}, 200, false},
        {{.build = 200, .offline_s = now + hour}, 200, false}, // a clock that was wrong
    };
    for (const auto& [tried, offered, is_ruled_out] : cases)
        EXPECT_EQ(tried.rules_out(offered, now), is_ruled_out) << offered << " " << tried.offline_s;
}

TEST(release_text, tells_customised_builds_apart) {
    const blob_t sha256 = blob_from_hex("0ab1");
    EXPECT_EQ(release_text(5, sha256), "kelvane 2 5 0ab1");
    byte_fifo_t container;
    byte_writer_le_t writer(container);
    writer.write_u32(0);
    writer.write_u32(1);
    writer.write_string("custom_overrides");
    writer.write_string("kl.custom_client_id=acme\n");
    builtin_blobs_set(custom_build_scramble(text_of(container.unread())));
    EXPECT_EQ(release_text(5, sha256), "kelvane-acme 2 5 0ab1");
    builtin_blobs_set({});
}

} // namespace
} // namespace app
