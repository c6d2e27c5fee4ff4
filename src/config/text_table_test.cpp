/*
 * Puts the rules of parsing into one small pair of texts and looks up the results.
 */
#include "config/text_table.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(text_table, prefers_the_first_language) {
    // "Gut" loses its blank, "zweite" comes too late, and the line without "=" is skipped.
    const text_table_t table("kl.ok = Gut \r\nno entry\n\nkl.ok=zweite\nkl.lines=a\\nb = \"c\"",
                             "kl.ok=OK\r\nkl.cancel=Cancel\n");
    EXPECT_EQ(table.lookup("kl.ok"), "Gut");
    EXPECT_EQ(table.lookup("kl.cancel"), "Cancel");
    EXPECT_EQ(table.lookup("kl.lines"), "a\nb = \"c\"");
    EXPECT_EQ(table.lookup("KL.OK"), "");
}

} // namespace
} // namespace base
