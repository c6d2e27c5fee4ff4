#include "app/command_line.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>
#include <vector>

#include "base/bytes/encodings.h"
#include "base/errors/exception.h"

namespace app {
namespace {

command_line_args_t parse(const std::string& line) {
    std::istringstream words(line);
    std::vector<std::string> arguments;
    for (std::string word; words >> word;)
        arguments.push_back(word);
    std::vector<const char*> pointers;
    for (const std::string& argument : arguments)
        pointers.push_back(argument.c_str());
    return command_line_args_t(pointers, mode::frontend);
}

std::string error_of(const std::string& line) {
    try {
        parse(line);
        return "";
    } catch (const parse_exception_t& exception) {
        return exception.text();
    }
}

TEST(command_line, chooses_the_mode) {
    const struct {
        const char* line;
        uint32_t mode;
        uint32_t settings_type = 0;
    } cases[] = {
        {"", 6},
        {"--install", 6},
        {"--tray", 8},
        {"--control", 8},
        {"123456789 --fullscreen", 6},
        {"--settings", 37},
        {"--settings:audio", 37, 6},
        {"--settings:security:set-password", 37, 3},
        {"--settings:alias", 39},
        {"--settings:playback_browser", 48},
        {"--admin-settings:wol", 18, 15},
        {"--finish-update", 26},
        {"recording.kelvane", 6},
    };
    for (const auto& [line, mode, settings_type] : cases) {
        const command_line_args_t arguments = parse(line);
        EXPECT_EQ(static_cast<uint32_t>(arguments.mode), mode) << line;
        EXPECT_EQ(arguments.settings_type, settings_type) << line;
    }
}

TEST(command_line, refuses_what_makes_no_sense) {
    const struct {
        const char* line;
        const char* error;
    } cases[] = {
        {"--frontend --tray", "Conflicting program modes specified."},
        {"--tray --settings", "Conflicting program modes specified."},
        {"--tray --unblock-input 3", "Conflicting program modes specified."},
        {"--settings_audio", "Invalid program mode specified."},
        {"--settings:", "Invalid settings type specified."},
        {"--settings:sound", "Invalid settings type specified."},
        {"--admin-settings:audio", "Invalid settings type specified."},
        {"--shm-id 12a", "Invalid SHM ID."},
        {"--shm-id", "Invalid SHM ID."},
        {"--welcome-session x", "Invalid welcome session."},
        {"--view-mode=", "Invalid view mode specified."},
        {"--view-mode=99999999999", "Invalid view mode specified."},
        {"--global-cfg-path", "Invalid global path override specified."},
        {"--user-path", "Invalid user path override specified."},
        {"--play", "Missing parameter: Session recording file."},
    };
    for (const auto& [line, error] : cases)
        EXPECT_EQ(error_of(line), error) << line;
}

TEST(command_line, reads_the_values_of_options) {
    const command_line_args_t arguments = parse("--shm-id #1F --welcome-session 7 --attach 9 --view-mode=-2 "
                                                "--user-path /a --global-cfg-path /b --plain --play /c");
    EXPECT_EQ(arguments.welcome_session, 7u);
    EXPECT_EQ(arguments.view_mode, -2);
    EXPECT_EQ(arguments.user_path, "/a");
    EXPECT_EQ(arguments.global_config_path, "/b");
    EXPECT_EQ(arguments.play_file, "/c");
    EXPECT_TRUE(arguments.unknown.is_empty());
    EXPECT_FALSE(arguments.fullscreen);
    EXPECT_EQ(parse("/my%20.kelvane").play_file, "/my%20.kelvane");
    EXPECT_EQ(parse("file:///my%20film.kelvane").play_file, "/my film.kelvane");

    EXPECT_EQ(parse("--unblock-input 3 -4 + x 9").unblock_numbers, (array_t<int32_t>{3, -4, 0}));
    EXPECT_EQ(parse("--set-password --plain Support").parameters, string_array_t{"Support"});
    // Options may follow an invitation.
    EXPECT_EQ(blob_to_hex(parse("--accept-invitation 0a0b --fullscreen").invitation), "0a0b");
}

TEST(command_line, finds_the_address_in_what_users_and_links_say) {
    const struct {
        const char* argument;
        const char* address;
        const char* password = "";
    } cases[] = {
        {"123456789", "123456789"},
        {"--connect alice@office", "alice@office"},
        {"10.0.0.1:7070", "10.0.0.1:7070"},
        {"kelvane:123456789", "123456789"},
        {"kelvane:my-kelvane:7071:", "my-kelvane:7071"},
        {"KELVANE://123456789", "123456789"},
        {"kelvane:123456789:c2VjcmV0", "123456789", "c2VjcmV0"},
        {"work\\office\\alice@office", "alice@office"},
        {"123456789/np", "123456789/np"}, // never asks for a password
        {"alice@office\\np", "alice@office/np"},
        {"/123456789", ""},
        {"a/b/c/123456789", ""},
        {"work//123456789", ""},
        {"recording.kelvane 123456789", "123456789"},
    };
    for (const auto& [argument, address, password] : cases) {
        const command_line_args_t arguments = parse(argument);
        EXPECT_EQ(arguments.connect_address, address) << argument;
        EXPECT_EQ(arguments.uri_password, password) << argument;
    }
}

TEST(command_line, names_what_it_does_not_know_and_goes_on) {
    const command_line_args_t arguments = parse("--fullscren -x 123456789 --vpn");
    ASSERT_EQ(arguments.unknown.count(), 2u);
    EXPECT_EQ(arguments.unknown.at(0), "--fullscren");
    EXPECT_EQ(arguments.unknown.at(1), "-x");
    EXPECT_EQ(arguments.connect_address, "123456789");
    EXPECT_TRUE(arguments.vpn);
}

TEST(command_line, has_all_that_its_help_tells) {
    EXPECT_TRUE(parse("-h").help);
    std::istringstream lines(command_line_help);
    int count = 0;
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        std::string option;
        if (!(words >> option) || !option.starts_with("--"))
            continue;
        ++count;
        EXPECT_EQ(parse(option == "--play" ? "--play film.kelvane" : option).unknown.count(), 0u) << option;
    }
    EXPECT_GT(count, 10);
}

} // namespace
} // namespace app
