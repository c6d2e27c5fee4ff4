#include "config/config_upgrade.h"

#include <gtest/gtest.h>

#include "base/files/test_support.h"

namespace base {
namespace {

class config_upgrades : public testing::Test {
protected:
    // The file of this layer after a start of a process that writes it and no other.
    std::string upgraded(layer_id_t id, const std::string& before) {
        const scratch_dir_t scratch;
        const string_t path = scratch / "file.conf";
        write_file(path, before);
        config_store_t store;
        store.add_text_layer(layer_id_t::defaults,
                             "kl.recording.auto_start=false\n"
                             "kl.recording.incoming=false\n"
                             "kl.recording.outgoing=true\n"
                             "kl.security.frontend_clipboard_version=0\n");
        store.add_file_layer(id, path, 0600);
        config_upgrade(store, {id}, profiles);
        return read_file(path);
    }

    std::optional<profile_upgrade_t::clipboard_t> default_clipboard;
    const profile_upgrade_t profiles = {nullptr, [this](config_store_t&) { return default_clipboard; }};
};

TEST_F(config_upgrades, split_the_switch_that_starts_recordings) {
    const struct {
        const char *before, *after;
    } cases[] = {
        {"", ""}, // defaults alone are no reason
        {"kl.recording.auto_start=true\n",
         "kl.recording.auto_start=true\n"
         "kl.recording.auto_start.incoming=0\n"
         "kl.recording.auto_start.outgoing=1\n"},
        {"kl.recording.auto_start=true\nkl.recording.auto_start.outgoing=0\nkl.recording.incoming=t\n",
         "kl.recording.auto_start=true\n"
         "kl.recording.auto_start.incoming=1\n"
         "kl.recording.auto_start.outgoing=0\n"
         "kl.recording.incoming=t\n"},
        {"kl.recording.incoming=true\n",
         "kl.recording.auto_start.incoming=0\n"
         "kl.recording.incoming=true\n"},
        {"kl.recording.auto_start=yes\n", "kl.recording.auto_start=yes\n"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(upgraded(layer_id_t::user, c.before), c.after);
}

TEST_F(config_upgrades, take_the_clipboards_policy_from_the_default_profile) {
    EXPECT_EQ(upgraded(layer_id_t::system, ""), "kl.security.frontend_clipboard_version=1\n");
    default_clipboard = {true, false};
    EXPECT_EQ(upgraded(layer_id_t::system, ""),
              "kl.security.frontend_clipboard=1\n"
              "kl.security.frontend_clipboard_files=0\n"
              "kl.security.frontend_clipboard_version=1\n");
    EXPECT_EQ(upgraded(layer_id_t::system, "kl.security.frontend_clipboard=0\n"), // the administrator's
              "kl.security.frontend_clipboard=0\n"
              "kl.security.frontend_clipboard_files=0\n"
              "kl.security.frontend_clipboard_version=1\n");
    for (const char* settled : {"1", "2", "one"}) {
        const auto before = string_format("kl.security.frontend_clipboard_version=%s\n", settled);
        EXPECT_EQ(upgraded(layer_id_t::system, before.c_str()), before);
    }
}

TEST_F(config_upgrades, bring_the_profiles_up_to_date_before_their_grants_count) {
    const scratch_dir_t scratch;
    config_store_t store;
    store.add_text_layer(layer_id_t::defaults, "kl.security.frontend_clipboard_version=0\n");
    store.add_file_layer(layer_id_t::system, scratch / "system.conf", 0644);
    store.add_file_layer(layer_id_t::service, scratch / "service.conf", 0600);
    const auto resave = [this](config_store_t&) { default_clipboard = {true, true}; };
    config_upgrade(store, {layer_id_t::system, layer_id_t::service}, {resave, profiles.default_clipboard});
    EXPECT_EQ(store.read_bool("kl.security.frontend_clipboard_files"), true);
}

TEST_F(config_upgrades, hide_a_password_that_is_written_for_all_to_see) {
    const scratch_dir_t scratch;
    write_file(scratch / "system.conf", "kl.vorlix.proxy.pass_plain=secret\n");
    {
        config_store_t store;
        store.add_text_layer(layer_id_t::defaults, "kl.security.frontend_clipboard_version=1\n");
        store.add_file_layer(layer_id_t::system, scratch / "system.conf", 0644);
        store.add_file_layer(layer_id_t::service, scratch / "service.conf", 0600);
        config_upgrade(store, {layer_id_t::system, layer_id_t::service}, {[](config_store_t&) {}, nullptr});
    }
    EXPECT_EQ(read_file(scratch / "system.conf"), "kl.vorlix.proxy.pass_plain=\n");
    EXPECT_EQ(read_file(scratch / "service.conf"), "kl.vorlix.proxy.pass_plain=secret\n");
}

} // namespace
} // namespace base
