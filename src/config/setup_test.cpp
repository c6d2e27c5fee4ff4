#include "config/setup.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "base/files/directories.h"
#include "base/files/test_support.h"
#include "config/custom_build.h"

namespace base {
namespace {

class config_setup : public testing::Test {
protected:
    config_setup() {
        mkdir((scratch / "home").c_str(), 0755);
        mkdir((scratch / "etc").c_str(), 0755);
        directories_t found;
        found.user_config = scratch / "home";
        found.system_config = scratch / "etc";
        dirs_setup(found);
    }
    ~config_setup() {
        dirs_setup({});
        log_set_threshold(6);
    }

    const scratch_dir_t scratch;
    config_store_t store;
};

const config_setup_t service = {
    .written = {layer_id_t::system, layer_id_t::service},
    .is_system_wide = true,
    .profiles = {[](config_store_t&) {}, [](config_store_t&) { return std::nullopt; }}};
const config_setup_t frontend = {.written = {layer_id_t::user}, .only_read = {layer_id_t::system}};

// Of two lines for one key the first would be dead, and one without "=" a slip.
TEST_F(config_setup, has_one_default_for_each_key) {
    for (const char* name : {"defaults.txt", "network.txt", "fixed.txt"}) {
        const char_view_t text = embedded_resource(name);
        string_array_t lines;
        string_split(text, lines, '\n', false);
        const auto settings = std::count_if(
            lines.begin(), lines.end(), [](const string_t& line) { return !line.starts_with("#"); });
        EXPECT_EQ(config_parse_text(text, "test").size(), static_cast<size_t>(settings)) << name;
    }
}

TEST_F(config_setup, gives_each_role_its_files) {
    write_file(scratch / "home/user.conf", "kl.ui.lang=de\n");
    write_file(scratch / "etc/system.conf", "kl.wol.mode=0\n");
    write_file(scratch / "etc/service.conf", "kl.vorlix.pkey=secret\n");

    config_init_layers(store, service);
    EXPECT_EQ(store.read("kl.ui.lang")->text, "");
    EXPECT_EQ(store.read("kl.vorlix.pkey")->text, "secret");

    config_store_t of_frontend;
    config_init_layers(of_frontend, frontend);
    EXPECT_EQ(of_frontend.read("kl.ui.lang")->text, "de");
    EXPECT_EQ(of_frontend.read("kl.wol.mode")->text, "0");
    EXPECT_EQ(of_frontend.read("kl.vorlix.pkey")->text, "");
    EXPECT_TRUE(of_frontend.write(layer_id_t::system, "kl.wol.mode", "1")); // this installation is the user's
    EXPECT_THAT(read_file(scratch / "etc/system.conf"), testing::HasSubstr("kl.wol.mode=1\n"));

    config_store_t of_system_wide;
    config_setup_t system_wide = frontend;
    system_wide.is_system_wide = true;
    config_init_layers(of_system_wide, system_wide);
    EXPECT_FALSE(of_system_wide.write(layer_id_t::system, "kl.wol.mode", "0"));
}

TEST_F(config_setup, fixes_what_no_file_can_change) {
    write_file(scratch / "home/user.conf",
               "kl.features.telemetry=true\n"
               "kl.security.permission_profiles._screen_sharing.permissions.input=1\n");
    config_init_layers(store, frontend);
    EXPECT_EQ(store.read_bool("kl.features.telemetry"), false);
    EXPECT_TRUE(store.read("kl.features.telemetry")->is_fixed());
    EXPECT_EQ(store.read_bool("kl.security.permission_profiles._screen_sharing.permissions.input"), false);

    config_store_t for_tests;
    config_setup_t open = frontend;
    open.fixed_settings = "";
    config_init_layers(for_tests, open);
    EXPECT_EQ(for_tests.read_bool("kl.features.telemetry"), true);
}

TEST_F(config_setup, takes_the_texts_of_a_custom_build) {
    const auto sized = [](const std::string& text) {
        return std::string{static_cast<char>(text.size()), 0, 0, 0} + text;
    };
    const std::string format_and_count = {0, 0, 0, 0, 2, 0, 0, 0};
    const std::string container = format_and_count + sized("custom_defaults") + sized("kl.a=low\n") +
                                  sized("custom_overrides") + sized("kl.b=high\n");
    builtin_blobs_set(custom_build_scramble(container));
    write_file(scratch / "home/user.conf", "kl.a=user's\nkl.b=user's\n");
    config_init_layers(store, frontend);
    builtin_blobs_set({});
    EXPECT_EQ(store.read("kl.a")->text, "user's");
    EXPECT_EQ(store.read("kl.a", layer_id_t::custom_defaults)->text, "low");
    EXPECT_EQ(store.read("kl.b")->text, "high");
    EXPECT_TRUE(store.read("kl.b")->is_fixed());
}

TEST_F(config_setup, closes_interactive_access_for_a_whole_system) {
    config_init_layers(store, service);
    EXPECT_EQ(store.read("kl.security.interactive_access")->text, "0");
    store.write(layer_id_t::system, "kl.security.interactive_access", "2");
    EXPECT_EQ(store.read("kl.security.interactive_access")->text, "2");

    config_store_t of_frontend;
    config_setup_t alone = frontend;
    alone.only_read = {};
    config_init_layers(of_frontend, alone);
    EXPECT_EQ(of_frontend.read("kl.security.interactive_access")->text, "1");
}

TEST_F(config_setup, applies_the_trace_level) {
    const struct {
        const char* text;
        bool is_level_7_on;
    } cases[] = {{"#F", true}, {"7", true}, {"12a", false}, {"0", false}, {"", false}, {"5", false}};
    for (const auto& c : cases) {
        write_file(scratch / "home/user.conf", std::string("kl.trace.level=") + c.text + "\n");
        log_set_threshold(6);
        config_store_t fresh;
        config_init_layers(fresh, frontend);
        EXPECT_EQ(log_is_wanted(7), c.is_level_7_on) << c.text;
    }
}

TEST_F(config_setup, derives_profiles_in_built_in_layers_only) {
    std::vector<uint32_t> layers;
    config_setup_t setup = service;
    setup.derive_profiles = [&](config_store_t& filled, layer_id_t id) {
        layers.push_back(static_cast<uint32_t>(id));
        filled.put(id, "kl.derived", "1");
    };
    config_init_layers(store, setup);
    EXPECT_THAT(layers, testing::UnorderedElementsAre(1, 2, 12));
    EXPECT_TRUE(store.read("kl.derived")->is_fixed());
    EXPECT_EQ(read_file(scratch / "etc/service.conf"), "");
}

} // namespace
} // namespace base
