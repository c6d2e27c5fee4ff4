#include "config/text_table.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(text_table, prefers_the_first_language) {
    const text_table_t table("kl.ok = Gut \r\nno entry\n\nkl.ok=zweite\nkl.lines=a\\nb = \"c\"",
                             "kl.ok=OK\r\nkl.cancel=Cancel\n");
    EXPECT_EQ(table.lookup("kl.ok"), "Gut");
    EXPECT_EQ(table.lookup("kl.cancel"), "Cancel");
    EXPECT_EQ(table.lookup("kl.lines"), "a\nb = \"c\"");
    EXPECT_EQ(table.lookup("KL.OK"), "");
}

TEST(web_link_table, holds_only_links_that_may_be_opened) {
    const web_link_table_t table("a.href = https://kelvane.com/${LOCALE}/x?l=${LOCALE} \n"
                                 "a.href=https://other.org/\n"
                                 "other.href=https://other.org/a\n"
                                 "fake.href=https://kelvane.org/a\n"
                                 "query.href=https://kelvane.org?com\n"
                                 "hostless.href=https:///a\n"
                                 "file.href=file:///etc/passwd\n"
                                 "mail.href=mailto:help@kelvane.com\n"
                                 "mail=https://kelvane.com/\n",
                                 "pt-br");
    EXPECT_EQ(table.lookup("a.href").to_text(), "https://kelvane.com/pt-br/x?l=%24%7bLOCALE%7d");
    EXPECT_EQ(table.lookup("other.href").to_text(), "https://other.org/a");
    EXPECT_EQ(table.lookup("hostless.href").to_text(), "https:///a");
    for (const char* name : {"fake.href", "query.href", "file.href", "mail.href", "mail"})
        EXPECT_TRUE(table.lookup(name).is_empty()) << name;
}

} // namespace
} // namespace base
