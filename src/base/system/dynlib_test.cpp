/*
 * Loads zlib by its second name, calls into it, and checks that missing symbols and libraries are
 * reported as such.
 */
#include "base/system/dynlib.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(dynlib, takes_the_first_library_that_is_there) {
    const dynlib_t library{"libz_missing.so", "libz.so.1"};
    auto* const version = library.symbol<const char*()>("zlibVersion");
    ASSERT_NE(version, nullptr);
    EXPECT_STRNE(version(), "");
    EXPECT_EQ(library.symbol<void()>("no_such_symbol"), nullptr);
    // The outer parentheses keep the macro from splitting its argument at the comma.
    EXPECT_FALSE((dynlib_t{"libz_missing.so", "libz_missing.so.1"}.is_loaded()));
}

} // namespace
} // namespace base
