#include "app/password_input.h"

#include <gtest/gtest.h>
#include <pty.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>

namespace app {
namespace {

TEST(password_input, asks_at_a_terminal_and_shows_nothing) {
    int terminal = -1;
    const pid_t child = forkpty(&terminal, nullptr, nullptr, nullptr);
    if (child == 0) {
        secret_text_t password;
        read_password(password);
        _exit(view_trim(password) == "secret" ? 0 : 1);
    }
    std::string shown;
    const auto read_until = [&](char last) {
        for (char next = 0; next != last && read(terminal, &next, 1) == 1;)
            shown += next;
    };
    read_until(':');
    EXPECT_EQ(write(terminal, "secret\n", 7), 7);
    read_until('\n');
    EXPECT_EQ(shown, "Password: \r\n");
    int status = -1;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    close(terminal);
}

} // namespace
} // namespace app
