#pragma once

#include <string>

#include "base/test_desktop.h"

// Opens every window, menu and dialog in each of its states, and looks whether a text is cut off. To see them
// all on one sheet:
//
//   mkdir /tmp/sheet; SHEET=/tmp/sheet build/dev/tools/window_sheet        # and "sheet 101.png" ...
//
// The screen is a small one with a panel at its edge, unless SCREEN says something else: SCREEN=1920x1080.
// Only some: --gtest_filter=*menus*
//
// As on a denser screen, which has as many more pixels: DPI=144. So two small laptops are
//
//   SCREEN=911x512 DPI=144    and    SCREEN=640x400 DPI=192
//
// In another language: SPEAK=de. "SPEAK=long" is one that nobody speaks, "[Ŝéttîñgš ~~~~~~~]", whose texts
// are as long as the longest translations. The tests go on reading English. Chinese, Japanese and Korean need
// the package fonts-noto-cjk. With other fonts: FONTS=... names a file of fontconfig.
//
// A subject is a file here: the build finds it, and its tests open the windows.
//
//   TEST(chat_windows, panel) {
//       use_windows([&](test_desktop_t& desktop) {
//           ...
//           desktop.wait_for("Send");
//           take_picture("chat");
//       });
//   }
namespace app {

void take_picture(const std::string& name);

// Turns the wheel over another text until this one shows: a small screen has no room for all.
enum class scrolls_t { down = 5, left = 6, right = 7 }; // the button
void scroll_to(base::test_desktop_t& desktop, const std::string& text, const std::string& from,
               scrolls_t way = scrolls_t::down);

} // namespace app
