#include "app/password_input.h"

#include <termios.h>
#include <unistd.h>

#include <cstdio>
#include <optional>

namespace app {

namespace {

// Somebody types, and others may look over his shoulder. Ctrl + C ends the program, and the shell undoes
// this.
class hidden_typing_t {
public:
    hidden_typing_t() {
        termios shown{};
        if (tcgetattr(STDIN_FILENO, &shown) != 0)
            return;
        before_ = shown;
        shown.c_lflag &= ~static_cast<tcflag_t>(ECHO);
        tcsetattr(STDIN_FILENO, TCSAFLUSH, &shown);
        std::fputs("Password: ", stderr);
    }
    ~hidden_typing_t() {
        if (!before_)
            return;
        tcsetattr(STDIN_FILENO, TCSAFLUSH, &*before_);
        std::fputs("\n", stderr);
    }
    hidden_typing_t(const hidden_typing_t&) = delete;
    hidden_typing_t& operator=(const hidden_typing_t&) = delete;

private:
    std::optional<termios> before_; // nothing where nobody types
};

} // namespace

void read_password(secret_text_t& password) {
    password.reserve(max_password + 1);
    const hidden_typing_t typing;
    const char last = isatty(STDIN_FILENO) ? '\n' : '\0';
    for (char next = 0;
         password.length() <= max_password && read(STDIN_FILENO, &next, 1) == 1 && next != last;)
        password.append(next);
}

} // namespace app
