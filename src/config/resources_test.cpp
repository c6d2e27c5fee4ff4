#include "config/resources.h"

#include <gtest/gtest.h>

#include "base/errors/exception.h"

namespace base {
namespace {

TEST(embedded_resource, holds_the_files_of_the_build) {
    EXPECT_NE(embedded_resource("translations/en.txt").find("\nkl.abook.item.menu.connect=Connect\n"),
              std::string::npos);
    EXPECT_NE(embedded_resource("translations/bg.txt").find("\nkl.abook.item.menu.connect=Св"),
              std::string::npos);
    EXPECT_THROW(embedded_resource("en.txt"), file_not_found_exception_t);
}

} // namespace
} // namespace base
