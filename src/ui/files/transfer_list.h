#pragma once

#include <set>
#include <vector>

#include "channels/files/records.h"
#include "desktop/picture.h"
#include "ui/toolkit/tile_view.h"

namespace app {

// The copies and deletions of a session below each other: what each does, how far it is, and what has failed.
//
//   files_t& files = *session.find<files_t>();
//   transfer_list_t list_({&files, &files_t::cancel});
//   call_ = files.transfers({&list_, &transfer_list_t::show});
class transfer_list_t final : public column_t {
public:
    // With a call, the user can take one out of the list, whatever it is at.
    explicit transfer_list_t(callable_t<void(uint32_t transfer)> closed = {});

    void show(const peer::transfer_t& transfer); // a new one, or what has become of it
    void begin();                                // another session, whose numbers start anew

private:
    struct item_t {
        row_key_t key = 0;
        uint32_t id = 0;
        bool is_known = true; // in the session of this moment
        bool is_over = false;
        double part = 0; // that is done
        bool has_failures = false;
        string_t title = {}, progress = {}, state = {}, tooltip = {};
        const char* badge = nullptr;
        picture_t icon = {};
        bool has_several = false; // files, which its icon shows
    };
    static void update(item_t& item, const peer::transfer_t& transfer);
    void paint(cell_painter_t& to, const tile_look_t& look) const;
    bool is_on_cross(point_t at) const; // of an item
    void close(uint32_t item);
    void announce_end(const item_t& item) const; // if it is over
    void show_items();

    const callable_t<void(uint32_t)> closed_;
    std::vector<item_t> items_;
    std::set<uint32_t> gone_; // the user doesn't want to see them any more
    row_key_t last_key_ = 0;
    mutable int32_t width_ = 0; // of an item
    tile_view_t view_;
};

} // namespace app
