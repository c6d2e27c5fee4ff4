#pragma once

#include <cstdint>
#include <memory>

#include "base/containers/callable.h"
#include "base/names.h"
#include "channels/files/records.h"

namespace app {

// What a call of a window gives back. Who drops it hears no more of it, and what can be left undone is.
using file_call_t = std::shared_ptr<const void>;

enum class file_place_t : uint8_t { parent, home, desktop, temporary };

// What becomes known of the open folder.
struct folder_news_t {
    // io_async_operation: more of the first listing follows. io_ok: that is whole, or this is a change. Any
    // other ends it: why the folder can't be read, or can't be watched any more since it, or its computer, is
    // gone.
    io_result_t result = io_ok;
    peer::file_infos_t added = {}, removed = {}, changed = {};
};

struct files_sum_t {
    io_result_t result = io_async_operation; // while it grows
    uint64_t files = 0, folders = 0, bytes = 0;
};

// The files of one computer, one folder at a time.
//
//   call_ = files.open("/home/alice", [this](io_result_t result, const string_t& folder) {
//       show_path(folder);
//       list_ = files_.list("", {this, &panel_t::on_news});
//   });
//
// It belongs to one thread, that of the windows: it is called there, returns at once, and answers there,
// later. Names are those of items in the open folder, never paths.
class file_system_t {
public:
    virtual ~file_system_t() = default;

    // Tells the folder that is open now: where it fails, the old one. It takes "~", variables, and what is
    // found below the open folder. The newest call counts; one that is dropped or overtaken changes nothing.
    using on_folder_t = callable_t<void(io_result_t, const string_t& folder)>;
    [[nodiscard]] virtual file_call_t open(const string_t& path, on_folder_t then) = 0;
    [[nodiscard]] virtual file_call_t open_place(file_place_t place, on_folder_t then) = 0;

    // What is in the open folder, and from then on what is added, removed and changed, until another one is
    // opened. The pattern is for files: "*.txt;*.log", or "" for all.
    using on_news_t = callable_t<void(const folder_news_t&)>;
    [[nodiscard]] virtual file_call_t list(const string_t& pattern, on_news_t tell) = 0;

    using on_result_t = callable_t<void(io_result_t)>;
    [[nodiscard]] virtual file_call_t make_folder(const string_t& name, on_result_t then) = 0;
    [[nodiscard]] virtual file_call_t rename(const string_t& old_name, const string_t& new_name,
                                             on_result_t then) = 0; // it never replaces anything

    // How much that is, with all that is in it.
    using on_sum_t = callable_t<void(const files_sum_t&)>;
    [[nodiscard]] virtual file_call_t measure(const array_t<string_t>& names, on_sum_t tell) = 0;
};

} // namespace app
