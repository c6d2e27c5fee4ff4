#include "ui/files/folder_rows.h"

#include <glib.h>

#include <algorithm>
#include <tuple>

#include "channels/files/arriving_files.h"
#include "channels/files/file_texts.h"

namespace app {

namespace {

std::string sort_key_of(const string_t& name) {
    const std::unique_ptr<gchar, decltype(&g_free)> key( // with numbers by their value
        g_utf8_collate_key_for_filename(name.c_str(), -1),
        g_free);
    return key.get();
}

} // namespace

file_order_t file_order_t::from_number(uint32_t number) {
    const uint32_t column = number & 31;
    const bool is_known = column == name || column == size || column == time;
    return is_known ? file_order_t{static_cast<column_t>(column), (number & 32) != 0} : file_order_t();
}

bool folder_rows_t::is_before(const row_t* a, const row_t* b) const {
    const auto group = [](const row_t* row) {
        return row->key <= new_key                ? row->key
               : row->info.is_folder()            ? new_key + 1
               : is_arriving_file(row->info.path) ? new_key + 3
                                                  : new_key + 2;
    };
    if (group(a) != group(b))
        return group(a) < group(b);
    if (order_.is_descending)
        std::swap(a, b);
    if (order_.column == file_order_t::size && a->info.size != b->info.size)
        return a->info.size > b->info.size;
    if (order_.column == file_order_t::time && a->info.mtime != b->info.mtime)
        return a->info.mtime > b->info.mtime;
    return std::tie(a->sort_key, a->info.path) < std::tie(b->sort_key, b->info.path);
}

void folder_rows_t::sort(const file_order_t& order) {
    order_ = order;
    std::ranges::sort(rows_, [this](const row_t* a, const row_t* b) { return is_before(a, b); });
}

// A few among many: what stands between two of them is moved as a whole.
void folder_rows_t::place(std::vector<row_t*> rows) {
    const auto less = [this](const row_t* a, const row_t* b) { return is_before(a, b); };
    std::ranges::sort(rows, less);
    std::vector<row_t*> all;
    all.reserve(rows_.size() + rows.size());
    auto from = rows_.begin();
    for (row_t* const row : rows) {
        const auto to = std::lower_bound(from, rows_.end(), row, less);
        all.insert(all.end(), from, to);
        all.push_back(row);
        row->is_placed = true;
        from = to;
    }
    all.insert(all.end(), from, rows_.end());
    rows_ = std::move(all);
}

void folder_rows_t::lift() {
    std::erase_if(rows_, [](const row_t* row) { return !row->is_placed; });
}

void folder_rows_t::clear(bool has_parent) {
    rows_.clear();
    files_.clear();
    new_.is_placed = false;
    show_parent(has_parent);
    list_again();
}

void folder_rows_t::show_parent(bool on) {
    parent_.is_placed = false;
    lift();
    if (on)
        place({&parent_});
}

void folder_rows_t::take(const folder_news_t& news) {
    std::vector<std::string> gone;
    for (const peer::file_info_t& info : news.removed)
        gone.emplace_back(info.path.view());
    remove(gone);

    std::vector<row_t*> come;
    bool has_moved = false;
    const auto take = [&](row_t& row, const peer::file_info_t& info) {
        row.info = info;
        row.listing = listing_;
        if (!row.key)
            name_row(row);
        else if (!std::exchange(row.is_placed, false))
            return; // told twice
        else
            has_moved = true;
        come.push_back(&row);
    };
    for (const peer::file_info_t& info : news.added)
        if (!info.path.is_empty())
            take(files_[std::string(info.path.view())], info);
    for (const peer::file_info_t& info : news.changed)
        if (const auto found = files_.find(std::string(info.path.view())); found != files_.end())
            take(found->second, info);
    if (has_moved)
        lift();
    place(std::move(come));

    if (news.result == io_ok && std::exchange(is_listing_, false)) {
        gone.clear();
        for (const auto& [name, row] : files_)
            if (row.listing != listing_)
                gone.push_back(name);
        remove(gone);
    }
}

void folder_rows_t::name_row(row_t& row) {
    row.key = row.key ? row.key : ++last_key_;
    row.name = shown_file_name(row.info.path);
    row.sort_key = sort_key_of(row.name);
}

void folder_rows_t::remove(const std::vector<std::string>& names) {
    if (names.empty())
        return;
    for (const std::string& name : names)
        if (const auto found = files_.find(name); found != files_.end())
            found->second.is_placed = false;
    lift();
    for (const std::string& name : names)
        files_.erase(name);
}

void folder_rows_t::rename(const string_t& from, const string_t& to) {
    auto node = files_.extract(std::string(from.view()));
    if (!node)
        return;
    row_t& row = node.mapped();
    row.is_placed = false;
    lift();
    node.key() = std::string(to.view());
    if (!files_.insert(std::move(node)).inserted) // it has been told, and comes from there
        return;
    row.info.path = to;
    name_row(row);
    place({&row});
}

void folder_rows_t::show_new(const string_t& name) {
    new_.name = name;
    new_.is_placed = false;
    lift();
    if (!name.is_empty())
        place({&new_});
}

std::optional<uint32_t> folder_rows_t::find(const string_t& name) const {
    const auto found = files_.find(std::string(name.view()));
    if (found == files_.end())
        return {};
    const auto at = std::ranges::lower_bound(
        rows_, &found->second, [this](const row_t* a, const row_t* b) { return is_before(a, b); });
    return static_cast<uint32_t>(at - rows_.begin());
}

std::vector<row_key_t> folder_rows_t::keys() const {
    std::vector<row_key_t> keys;
    keys.reserve(rows_.size());
    for (const row_t* const row : rows_)
        keys.push_back(row->key);
    return keys;
}

} // namespace app
