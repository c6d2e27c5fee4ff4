#include "channels/files/folder_memory.h"

namespace app {

folder_memory_t::folder_memory_t(peer_choices_t& choices, bool is_here)
    : folder_(choices,
              is_here ? "kl.session.local_browser_start_path" : "kl.session.remote_browser_start_path",
              is_here ? "kl.files.local_browser_start_path" : "kl.files.remote_browser_start_path"),
      order_(choices, is_here ? "kl.session.local_file_sort_order" : "kl.session.remote_file_sort_order",
             is_here ? "kl.files.local_file_sort_order" : "kl.files.remote_file_sort_order") {}

// A colon stands between names and values there. So an asterisk stands for it, and no path with one is kept.
string_t folder_memory_t::folder() const {
    string_t folder = folder_.get();
    folder.replace_char('*', ':');
    return folder;
}

void folder_memory_t::set(const string_t& folder, uint32_t order) {
    string_t kept = folder.find("*") == string_t::not_found ? folder : string_t();
    kept.replace_char(':', '*');
    if (kept != folder_.get())
        folder_.set(kept);
    if (order != order_.get())
        order_.set(order);
}

} // namespace app
