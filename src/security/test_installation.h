#pragma once

#include "base/files/directories.h"
#include "base/files/test_support.h"
#include "security/profile_upgrade.h"

// For tests only.
namespace app {

// An installation with files of its own, whose processes fill their stores as the real ones do.
class test_installation_t {
public:
    test_installation_t() {
        log_set_file_path("/dev/null");
        directories_t found;
        found.user_config = found.system_config = scratch_.path();
        dirs_setup(found);
    }
    ~test_installation_t() { dirs_setup({}); }

    void start_service(config_store_t& store) const {
        start(store, {.written = {layer_id_t::system, layer_id_t::service}, .is_system_wide = true});
    }
    void start_administrator(config_store_t& store) const {
        start(store, {.written = {layer_id_t::user, layer_id_t::system, layer_id_t::service}});
    }
    void start_frontend(config_store_t& store) const {
        start(store,
              {.written = {layer_id_t::user}, .only_read = {layer_id_t::system}, .is_system_wide = true});
    }

    std::string read(const char* file) const { return read_file(scratch_ / file); }
    void write(const char* file, const string_t& text) const {
        write_file(scratch_ / file, with_prefixes(text).c_str());
    }

    // "@" stands for the beginning of the profiles' settings: "@define.1=Support".
    static string_t with_prefixes(string_t text) {
        text.replace_char_with_text('@', "kl.security.permission_profiles.");
        return text;
    }

private:
    static void start(config_store_t& store, const config_setup_t& setup) {
        config_init_layers(store, with_profiles(setup));
    }

    const scratch_dir_t scratch_;
};

} // namespace app
