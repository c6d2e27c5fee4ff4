#include <gtest/gtest.h>

#include <cstdio>
#include <string>

#include "base/system/version.h"

namespace {

TEST(program, prints_its_version_and_nothing_else) {
    FILE* output = popen("kelvane --version 2>&1", "r");
    ASSERT_NE(output, nullptr);
    char text[256];
    const size_t size = std::fread(text, 1, sizeof text, output);
    EXPECT_EQ(pclose(output), 0);
    EXPECT_EQ(std::string(text, size), base::version_text);
}

} // namespace
