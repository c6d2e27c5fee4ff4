#pragma once

#include "base/threads/thread.h"

namespace app {

// Reads the fonts of the windows' texts on a thread of its own, while GTK starts and the settings are read.
// Those of Chinese, Japanese and Korean are large. Cairo keeps them for all threads.
class font_reader_t {
public:
    font_reader_t() { thread_.start("fonts"); }

private:
    static void read();

    base::thread_t thread_{&font_reader_t::read};
};

} // namespace app
