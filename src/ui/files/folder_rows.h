#pragma once

#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "channels/files/file_system.h"
#include "ui/toolkit/row_key.h"

namespace app {

// By what files are sorted. It is stored as a number: the column, and 32 when it is descending.
struct file_order_t {
    enum column_t : uint32_t { name = 1, size, time };
    column_t column = name;
    bool is_descending = false;

    static file_order_t from_number(uint32_t number);
    uint32_t to_number() const { return column + (is_descending ? 32 : 0); }
};

// What is in one folder, as it shows: "..", a folder that is just being made, folders, files. Ascending, the
// largest and the newest come first. Files that aren't whole yet are the last: they come and go, and another
// row would be under the pointer.
class folder_rows_t {
public:
    struct row_t {
        row_key_t key = 0;
        peer::file_info_t info = {}; // nothing for the first two
        string_t name = {};          // as it shows
        std::string sort_key = {};   // made once: comparing names as the language has it is slow
        uint32_t listing = 0;
        bool is_placed = false; // among the others, where the order wants it

        bool is_file() const { return key > new_key; } // or a folder
    };
    static constexpr row_key_t parent_key = 1, new_key = 2;

    void clear(bool has_parent);
    void show_parent(bool on);                            // ".."
    void list_again() { ++listing_, is_listing_ = true; } // what isn't told until the list is whole has gone
    void take(const folder_news_t& news);
    void rename(const string_t& from, const string_t& to); // the row stays the same
    void show_new(const string_t& name);                   // "": no longer
    bool shows_new() const { return new_.is_placed; }
    void sort(const file_order_t& order);

    const file_order_t& order() const { return order_; }
    uint32_t count() const { return static_cast<uint32_t>(rows_.size()); }
    const row_t& operator[](uint32_t row) const { return *rows_.at(row); }
    std::optional<uint32_t> find(const string_t& name) const; // a file or folder
    std::vector<row_key_t> keys() const;

private:
    bool is_before(const row_t* a, const row_t* b) const;
    void place(std::vector<row_t*> rows);
    void lift(); // out of the others: those that aren't placed
    void remove(const std::vector<std::string>& names);
    void name_row(row_t& row);

    file_order_t order_;
    std::unordered_map<std::string, row_t> files_; // by their names
    std::vector<row_t*> rows_;                     // all, sorted
    row_t parent_{.key = parent_key, .name = ".."}, new_{.key = new_key};
    row_key_t last_key_ = new_key;
    uint32_t listing_ = 0;
    bool is_listing_ = true;
};

} // namespace app
