#pragma once

#include <string>

namespace app {

// Lets the windows speak the language that SPEAK names. Once, before the first of them.
void speak();

// Texts that show, one a line, though they aren't of that language.
std::string foreign_texts();

} // namespace app
