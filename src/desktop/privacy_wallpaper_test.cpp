/*
 * Runs the privacy wallpaper on a message loop of its own against real GSettings schemas, whose
 * values go to a scratch folder. configure() plays the user who changes the program's settings,
 * see() the arrival and departure of a watcher, and set() and get() work on the desktop's
 * background directly. What see() causes is done when it returns, while the effects of configure()
 * on the desktop are waited for. The last test checks how current_wallpaper_path() reads the
 * picture's address.
 */
#include "desktop/privacy_wallpaper.h"

#include <gio/gio.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "base/files/directories.h"
#include "base/files/test_support.h"
#include "base/threads/msg_loop.h"
#include "base/threads/test_support.h"
#include "desktop/wallpaper.h"

namespace app {
namespace {

constexpr const char* own_picture = "/home/anna/Pictures/cat.jpg";

class privacy_wallpaper : public testing::Test {
protected:
    // The mode starts as 0, so nothing is replaced before a test configures it. The user's own
    // background is set before the object exists, as a desktop would have it.
    privacy_wallpaper() {
        settings_.add_text_layer(layer_id_t::defaults,
                                 "kl.privacy.wallpaper.mode=0\nkl.privacy.wallpaper.color=#336699FF\n"
                                 "kl.privacy.wallpaper.path=\n");
        settings_.add_file_layer(layer_id_t::user, folder_ / "user.conf", 0600);
        ui_.start("ui");
        set("picture-filename", own_picture);
        set("primary-color", "#112233");
        make();
    }
    // Destroyed while the loop still runs, because its destructor waits for work done there.
    ~privacy_wallpaper() override { wallpaper_.reset(); }

    static void SetUpTestSuite() { // a desktop's settings are read once in a process
        // Static, because GSettings goes on using this folder for the rest of the process. With
        // the keyfile backend the background of whoever runs the tests isn't touched.
        static const scratch_dir_t folder;
        setenv("XDG_CURRENT_DESKTOP", "MATE", 1);
        setenv("GSETTINGS_BACKEND", "keyfile", 1);
        setenv("XDG_CONFIG_HOME", folder.path().c_str(), 1);
        directories_t found;
        found.user_config = folder.path().c_str();
        dirs_setup(found);
    }

    void make() { wallpaper_.emplace(settings_, ui_); }
    void configure(const char* key, const char* value) { settings_.write(layer_id_t::user, key, value); }
    void see(bool on) {
        wallpaper_->set_seen(on);
        // The loop takes its work in order, so this empty call returns only after the change
        // posted above has been made.
        ui_.send([] {});
    }
    static void set(const char* key, const char* value) {
        GSettings* const settings = g_settings_new("org.mate.background");
        g_settings_set_string(settings, key, value);
        g_object_unref(settings);
    }
    static std::string get(const char* key) {
        GSettings* const settings = g_settings_new("org.mate.background");
        char* const value = g_settings_get_string(settings, key);
        const std::string text = value;
        g_free(value);
        g_object_unref(settings);
        return text;
    }

    const scratch_dir_t folder_;
    config_store_t settings_;
    msg_loop_t ui_;
    // Optional, so that a test can end it and make another, like one process after the other.
    std::optional<privacy_wallpaper_t> wallpaper_;
};

TEST_F(privacy_wallpaper, is_there_while_somebody_sees_the_desktop) {
    configure("kl.privacy.wallpaper.mode", "1");
    EXPECT_EQ(get("picture-filename"), own_picture);
    see(true);
    EXPECT_EQ(get("picture-filename"), "");
    // The default colour is #336699FF; its opacity is cut off.
    EXPECT_EQ(get("primary-color"), "#336699");
    // Written before the mode, while a plain colour is still shown and the path doesn't count;
    // otherwise mode 2 would first meet an empty path.
    configure("kl.privacy.wallpaper.path", "/a picture 100%.png");
    configure("kl.privacy.wallpaper.mode", "2");
    EXPECT_TRUE(eventually([&] { return get("picture-filename") == "/a picture 100%.png"; }));
    configure("kl.privacy.wallpaper.path", ""); // the user's own
    EXPECT_TRUE(eventually([&] { return get("picture-filename") == own_picture; }));
    EXPECT_TRUE(eventually([&] { return get("primary-color") == "#112233"; }));
    configure("kl.privacy.wallpaper.mode", "1");
    EXPECT_TRUE(eventually([&] { return get("picture-filename").empty(); }));
    see(false);
    EXPECT_EQ(get("picture-filename"), own_picture);
}

// The mode is still 0, so nothing is saved when somebody looks, and nothing may be put back over
// the user's new choice.
TEST_F(privacy_wallpaper, leaves_alone_what_it_has_not_replaced) {
    see(true);
    set("picture-filename", "/new.jpg"); // the user chooses another one meanwhile
    see(false);
    EXPECT_EQ(get("picture-filename"), "/new.jpg");
}

TEST_F(privacy_wallpaper, takes_the_place_only_of_what_is_saved) {
    // A folder in the place of the new file makes saving fail, and then the user's picture must
    // stay.
    const std::string fresh = (user_config_path("wallpaper.conf") + ".new").c_str();
    std::filesystem::create_directory(fresh); // as where the disk is full
    configure("kl.privacy.wallpaper.mode", "1");
    see(true);
    EXPECT_EQ(get("picture-filename"), own_picture);
    std::filesystem::remove(fresh);
    // Any changed setting makes the object try again, and now saving works. The colour equals the
    // user's own, so only the emptied picture shows the replacement.
    configure("kl.privacy.wallpaper.color", "#112233FF");
    EXPECT_TRUE(eventually([&] { return get("picture-filename").empty(); }));
    see(false);
    EXPECT_EQ(get("picture-filename"), own_picture);
}

TEST_F(privacy_wallpaper, comes_back_after_a_killed_process) {
    const std::string saved = user_config_path("wallpaper.conf").c_str();
    configure("kl.privacy.wallpaper.mode", "1");
    see(true);
    // It can't get the lock, which wallpaper_ holds, and so changes nothing.
    rescue_wallpaper(); // the process lives
    EXPECT_EQ(get("picture-filename"), "");
    // Copied while the replacement lasts, because the original is deleted as soon as the
    // background is restored.
    std::filesystem::copy_file(saved, saved + ".old");
    wallpaper_.reset();
    EXPECT_EQ(get("picture-filename"), own_picture);
    EXPECT_FALSE(std::filesystem::exists(saved));

    // Leaves what a killed process would: the saved file with no lock on it, and a desktop that
    // still shows the replacement.
    const auto kill = [&] {
        std::filesystem::copy_file(saved + ".old", saved);
        set("picture-filename", "");
        set("primary-color", "#336699");
    };
    kill();
    rescue_wallpaper();
    EXPECT_EQ(get("picture-filename"), own_picture);
    EXPECT_EQ(get("primary-color"), "#112233");
    kill(); // and the next session begins at once
    // The new object has to put the leftover back before it saves anything, or it would take the
    // plain colour for the user's own.
    make();
    see(true);
    see(false);
    EXPECT_EQ(get("picture-filename"), own_picture);
    // The folder is shared by the whole suite, and copy_file() fails if its target exists.
    std::filesystem::remove(saved + ".old");
}

// Some desktops know a picture even where their user wants a plain colour, and show none.
TEST_F(privacy_wallpaper, shows_its_picture_where_the_user_has_none) {
    ui_.send([] {}); // it reads the environment, too
    setenv("XDG_CURRENT_DESKTOP", "GNOME", 1);
    GSettings* const desktop = g_settings_new("org.gnome.desktop.background");
    const auto style = [&] {
        char* const value = g_settings_get_string(desktop, "picture-options");
        const std::string text = value;
        g_free(value);
        return text;
    };
    // A user with a plain colour: a new picture would stay hidden unless the style changes as
    // well, and the style must come back afterwards.
    g_settings_set_string(desktop, "picture-options", "none");
    configure("kl.privacy.wallpaper.path", "/office.png");
    configure("kl.privacy.wallpaper.mode", "2");
    see(true);
    EXPECT_EQ(style(), "zoom");
    see(false);
    EXPECT_EQ(style(), "none");
    g_object_unref(desktop);
    // The environment belongs to the process, and the other tests expect MATE.
    setenv("XDG_CURRENT_DESKTOP", "MATE", 1);
}

TEST_F(privacy_wallpaper, is_a_file_wherever_the_desktop_keeps_an_address) {
    ui_.send([] {}); // it reads the environment, too
    setenv("XDG_CURRENT_DESKTOP", "Unity", 1);
    GSettings* const settings = g_settings_new("org.gnome.desktop.background");
    // Three spellings of one path: fully escaped, where %20 is a blank and %C3%A4 the two bytes of
    // the umlaut, an address without escapes, and a bare path.
    for (const char* address : {"file:///my%20b%C3%A4r.jpg", "file:///my b\u00e4r.jpg", "/my b\u00e4r.jpg"}) {
        g_settings_set_string(settings, "picture-uri", address);
        EXPECT_EQ(current_wallpaper_path(), "/my b\u00e4r.jpg") << address;
    }
    // "%," isn't an escape, so the percent sign must survive, and # must not cut off the rest.
    g_settings_set_string(settings, "picture-uri", "file:///100%, #1.jpg");
    EXPECT_EQ(current_wallpaper_path(), "/100%, #1.jpg");
    g_object_unref(settings);
    setenv("XDG_CURRENT_DESKTOP", "MATE", 1);
}

} // namespace
} // namespace app
