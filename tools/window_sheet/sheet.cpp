/*
 * Prepares screen, language and panel for the whole run, checks and pictures the states that the
 * tests reach, and joins the pictures into sheets at the end. The screen's size is settled before
 * main(), the rest when the test environment is set up. Without SHEET no files are written, but
 * the texts are checked all the same.
 */
#include "window_sheet/sheet.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "base/system/clocks.h"
#include "ui/test_cut_texts.h"
#include "ui/toolkit/scale.h"
#include "window_sheet/language.h"

namespace app {

namespace {

[[maybe_unused]] const bool has_screen = [] {
    test_screen = {1024, 600};
    const char* const wanted = std::getenv("SCREEN");
    return wanted && std::sscanf(wanted, "%dx%d", &test_screen.width, &test_screen.height) == 2;
}();

class sheet_t : public testing::Environment {
    void SetUp() override {
        speak();
        if (const char* const folder = std::getenv("SHEET"))
            std::filesystem::create_directories(folder);
        test_windows();
        // 96 dots per inch are a scale of 1, so DPI=144 must give 1.5.
        EXPECT_EQ(ui_scale(), test_dpi() / 96.0);
        panel_.emplace(scaled(30));
    }
    void TearDown() override {
        panel_.reset();
        if (const char* const folder = std::getenv("SHEET")) {
            // Null bytes part the names, which hold spaces. Each montage gets up to 48 pictures,
            // so eight rows of six, and is named after its first: "${1%% *}" cuts "101
            // session.png" to "101". Old sheets go first, or they would be pictured too.
            const std::string command = // more pictures at once wouldn't fit into its memory
                "cd '" + std::string(folder) +
                "' && rm -f sheet*.png && printf '%s\\0' *.png | xargs -0 -n 48 sh -c '"
                "montage -font DejaVu-Sans -pointsize 20 -label %t \"$@\" "
                "-tile 6x -geometry \"1024x>+10+10\" \"sheet ${1%% *}.png\"' sh";
            EXPECT_EQ(std::system(command.c_str()), 0);
        }
    }

    std::optional<test_panel_t> panel_;
};
// Googletest takes ownership of the environment and deletes it.
[[maybe_unused]] const testing::Environment* const sheet = testing::AddGlobalTestEnvironment(new sheet_t);

} // namespace

void take_picture(const std::string& name) {
    constexpr auto layout = std::chrono::seconds(5); // there may be many that are cut
    // A text may be cut only until the layout has settled, hence the wait. A failure doesn't end
    // the function, so the picture is still taken.
    EXPECT_TRUE(eventually([] { return cut_texts().empty(); }, layout))
        << name << " cuts off:" << cut_texts();
    if (const std::string english = foreign_texts(); !english.empty())
        ADD_FAILURE() << name << " says in English:" << english;
    if (const char* const folder = std::getenv("SHEET")) {
        // The first picture gets 101. With three digits throughout, the shell's order by text is
        // also the order in time; 99 would come behind 101.
        static int count = 100;
        sleep_ms(700); // until all is painted, and a new dialog has the focus
        test_windows().desktop.save_screenshot(std::string(folder) + "/" + std::to_string(++count) + " " +
                                               name + ".png");
    }
}

void scroll_to(test_desktop_t& desktop, const std::string& text, const std::string& from, scrolls_t way) {
    const point_t place = desktop.wait_for(from).place.center();
    const auto turn = [&] {
        // In X11 the wheel consists of mouse buttons, so a turn is a click at the place.
        desktop.click(place, static_cast<int>(way));
        sleep_ms(50);
    };
    if (desktop.shows(text))
        return;
    // Gives up after 20 turns without a failure; a caller that needs the text still has to wait
    // for it.
    for (int i = 0; i < 20 && !desktop.shows(text); ++i)
        turn();
    turn(); // until it shows whole
}

} // namespace app
