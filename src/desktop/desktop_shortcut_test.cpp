#include "desktop/desktop_shortcut.h"

#include <gio/gdesktopappinfo.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <random>

#include "base/files/directories.h"
#include "base/files/test_support.h"
#include "base/threads/test_support.h"

namespace app {
namespace {

using strings_t = std::vector<std::string>;

// A desktop on which "kelvane" is a script that notes its arguments.
class desktop_shortcut : public testing::Test {
protected:
    desktop_shortcut() {
        std::filesystem::remove_all(desktop());
        std::filesystem::create_directories(desktop());
        directories_t found;
        found.desktop = desktop();
        dirs_setup(found);
        setenv("PATH", (folder() + "/bin:/usr/bin:/bin").c_str(), 1);
    }
    ~desktop_shortcut() override { dirs_setup({}); }

    static void SetUpTestSuite() { // GLib looks for the folders once
        setenv("XDG_DATA_HOME", (folder() + "/data").c_str(), 1);
        setenv("XDG_DATA_DIRS", (folder() + "/system").c_str(), 1);
        std::filesystem::create_directories(folder() + "/bin");
        const std::string program = folder() + "/bin/kelvane";
        write_file(program,
                   "#!/bin/sh\nprintf '%s\\0' \"$@\" >'" + folder() + "/new' && mv '" + folder() + "/new' '" +
                       folder() + "/arguments'\n");
        std::filesystem::permissions(program, std::filesystem::perms::all);
    }
    static std::string folder() {
        static const scratch_dir_t folder;
        return folder.path().c_str();
    }
    static std::string desktop() { return folder() + "/desktop"; }

    static strings_t files() {
        strings_t names;
        for (const auto& file : std::filesystem::directory_iterator(desktop()))
            names.push_back(file.path().filename());
        std::ranges::sort(names);
        return names;
    }

    struct opened_t {
        std::string name;
        strings_t arguments;
    };
    // As a double click does.
    static opened_t open(const std::string& file) {
        opened_t opened;
        const std::string arguments = folder() + "/arguments";
        std::filesystem::remove(arguments);
        GDesktopAppInfo* const entry = g_desktop_app_info_new_from_filename((desktop() + "/" + file).c_str());
        if (!entry)
            return opened;
        opened.name = g_app_info_get_name(G_APP_INFO(entry));
        EXPECT_TRUE(g_app_info_launch(G_APP_INFO(entry), nullptr, nullptr, nullptr));
        EXPECT_TRUE(eventually([&] { return std::filesystem::exists(arguments); }));
        g_object_unref(entry);
        std::istringstream text(read_file(arguments));
        for (std::string argument; std::getline(text, argument, '\0');)
            opened.arguments.push_back(argument);
        return opened;
    }
};

TEST_F(desktop_shortcut, calls_its_computer) {
    const struct {
        desktop_shortcut_t shortcut;
        const char *file, *name;
        strings_t arguments;
    } cases[] = {
        {{"", "123456789", "", 123456789}, "123456789.desktop", "123 456 789", {"123456789"}},
        {{"", "office@kl", "", 123456789}, "123456789.desktop", "office@kl", {"office@kl"}},
        {{"Anna", "office@kl", "", 123456789}, "123456789.desktop", "Anna", {"office@kl"}},
        {{"", "10.0.0.1", "", 0}, "0.desktop", "10.0.0.1", {"10.0.0.1"}},
        {{"a\nExec=b", "--settings", "", 1}, "1.desktop", "a\nExec=b", {"--connect", "--settings"}},
        {{"", "pc.kelvane", "", 2}, "2.desktop", "pc.kelvane", {"--connect", "pc.kelvane"}},
        {{"", "my-kelvane:7071", "", 3}, "3.desktop", "my-kelvane:7071", {"kelvane:my-kelvane:7071:"}},
    };
    for (const auto& each : cases) {
        each.shortcut.save("");
        const opened_t opened = open(each.file);
        EXPECT_EQ(opened.name, each.name);
        EXPECT_EQ(opened.arguments, each.arguments) << each.name;
    }
    EXPECT_EQ(files(), (strings_t{"0.desktop", "1.desktop", "123456789.desktop", "2.desktop", "3.desktop"}));
}

// An address book may be shared with anybody. ROUNDS is how many texts are tried.
TEST_F(desktop_shortcut, takes_any_text_for_a_name_or_an_address) {
    constexpr const char* pieces[] = {"\"", "'",  "`", "$", "(",    ")",    "%",  "%u", "\\", "\n",
                                      "\t", "\r", " ", ";", "&",    "=",    "[",  "]",  "#",  "s",
                                      "-",  "ö",  "|", "a", "\x01", "\x7f", "--", "/",  ":",  "<",
                                      ">",  "*",  "?", "~", "{",    "}",    "!"};
    std::minstd_rand random(56); // NOLINT: the same texts each time
    const auto text = [&] {
        std::string all;
        for (size_t count = 1 + random() % 12; count > 0; --count)
            all += pieces[random() % std::size(pieces)];
        return all;
    };
    const char* const rounds = std::getenv("ROUNDS");
    for (int i = rounds ? std::atoi(rounds) : 30; i > 0; --i) {
        const std::string name = text(), address = text();
        desktop_shortcut_t{name, address, "", 7}.save("");
        const opened_t opened = open("7.desktop");
        EXPECT_EQ(opened.name, name);
        ASSERT_FALSE(opened.arguments.empty());
        EXPECT_EQ(opened.arguments.back(), address);
        EXPECT_EQ(opened.arguments.size(), address.starts_with("--") ? 2 : 1);
    }
}

TEST_F(desktop_shortcut, has_a_file_for_each_computer_without_an_id) {
    for (int round = 0; round < 2; ++round) {
        for (const char* const address : {"10.0.0.1", "10.0.0.2", "x 10.0.0.1", "10.0.0.3"})
            desktop_shortcut_t{"", address, ""}.save("");
    }
    EXPECT_EQ(files(), (strings_t{"0-2.desktop", "0-3.desktop", "0-4.desktop", "0.desktop"}));

    // The place of one that has gone is free, and the others keep theirs.
    std::filesystem::remove(desktop() + "/0.desktop");
    desktop_shortcut_t{"Anna", "10.0.0.2", ""}.save("");
    EXPECT_EQ(open("0-2.desktop").name, "Anna");
    desktop_shortcut_t{"x \"10.0.0.3\"", "10.0.0.4", ""}.save("");
    EXPECT_EQ(open("0.desktop").arguments, strings_t{"10.0.0.4"});
    desktop_shortcut_t{"Berta", "10.0.0.3", ""}.save("");
    EXPECT_EQ(open("0-4.desktop").name, "Berta");
}

TEST_F(desktop_shortcut, is_seen_without_an_installation) {
    const std::string icon = folder() + "/data/icons/hicolor/scalable/apps/kelvane.svg";
    const std::string picture = folder() + "/picture.png";
    std::filesystem::remove(icon);
    write_file(picture, "");
    setenv("PATH", "/usr/bin:/bin", 1);

    desktop_shortcut_t{"", "1", picture, 1}.save("<svg/>");
    EXPECT_FALSE(std::filesystem::exists(icon));
    desktop_shortcut_t{"", "2", folder() + "/none.png", 2}.save("<svg/>");
    EXPECT_EQ(read_file(icon), "<svg/>");

    const std::string own = std::filesystem::canonical("/proc/self/exe");
    const std::string common =
        "\nTerminal=false\nTryExec=" + own + "\nType=Application\nCategories=Network;GTK;\n";
    const std::string head = "#!/usr/bin/env xdg-open\n[Desktop Entry]\nName=";
    const std::string names = "\nGenericName=Kelvane\nX-GNOME-FullName=Kelvane\nExec=\"" + own + "\" ";
    EXPECT_EQ(read_file(desktop() + "/1.desktop"), head + "1" + names + "\"1\"\nIcon=" + picture + common);
    EXPECT_EQ(read_file(desktop() + "/2.desktop"), head + "2" + names + "\"2\"\nIcon=kelvane" + common);
    const auto mode = std::filesystem::status(desktop() + "/1.desktop").permissions();
    EXPECT_NE(mode & std::filesystem::perms::owner_exec, std::filesystem::perms::none);
}

} // namespace
} // namespace app
