#include "app/password_input.h"

#include <unistd.h>

namespace app {

void read_password(secret_text_t& password) {
    password.reserve(max_password + 1);
    const char last = isatty(STDIN_FILENO) ? '\n' : '\0';
    for (char next = 0;
         password.length() <= max_password && read(STDIN_FILENO, &next, 1) == 1 && next != last;)
        password.append(next);
}

} // namespace app
