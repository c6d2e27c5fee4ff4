#pragma once

#include <concepts>
#include <span>

#include "ui/toolkit/drawing.h"
#include "ui/toolkit/widget.h"

namespace app {

// Layouts are nested calls that read like the window:
//
//   column({.spacing = 10, .border = 15},
//          label(tr("kl.dlg.wake.title"), heading),
//          row({.spacing = 10}, filler(), ok_, cancel_));

// A widget in a layout. A named one stays its owner's: it outlives the layout, and may move to another one at
// any time. One that was made on the spot belongs to the layout.
class child_t {
public:
    child_t(widget_t& named) : widget_(&named) {}
    template <std::derived_from<widget_t> W>
    child_t(std::unique_ptr<W> made) : widget_(made.get()), made_(std::move(made)) {}
    widget_t& widget() const { return *widget_; }

private:
    friend class container_t;
    friend child_t grow(child_t child);

    widget_t* widget_;
    std::unique_ptr<widget_t> made_;
    bool grows_ = false;
};

// This child takes a share of the room that is left, and fills it.
inline child_t grow(child_t child) {
    child.grows_ = true;
    return child;
}

// What a box paints under its children. A colour that isn't set paints nothing.
struct panel_t {
    color_t background = {};
    color_t frame = {}; // a line around it, on these sides
    bool top = true;
    bool bottom = true;
    bool left = true;
    bool right = true;
    color_t accent = {};      // a broad stripe at the left edge
    bool is_backdrop = false; // of a dialog: dark, whatever the background
    drawing_t watermark = {};
    point_t watermark_at = {};
};
constexpr panel_t framed = {.background = white, .frame = line_grey};

struct layout_t {
    int32_t spacing = 0;      // between the children
    int32_t border = 0;       // around them all
    bool same_sizes = false;  // all children get the same room
    extent_t size = {-1, -1}; // at least; -1 stands for what it needs
    panel_t panel = {};
};

// Holds other widgets. Named ones are let go before it goes. To screen readers, a label says what the field
// behind or below it is for.
class container_t : public widget_t {
public:
    ~container_t() override;

protected:
    // The children stand in the holder: the widget itself, or one in it.
    explicit container_t(GtkWidget* made, GtkWidget* holder = nullptr);
    GtkWidget* holder() const { return holder_; }

    struct packed_t {
        GtkWidget* widget;
        bool grows;
    };
    packed_t take(child_t child); // out of its former place, ready to be packed at the end
    void remove(widget_t& child); // one that was made on the spot is gone then
    void clear();
    uint32_t count() const;

private:
    GtkWidget* const holder_;
    std::vector<std::unique_ptr<widget_t>> made_;
};

// Its children stand one after the other, and fill its height (in a row) or its width (in a column).
class box_t : public container_t {
public:
    using container_t::clear;
    using container_t::count;
    using container_t::remove;
    template <std::convertible_to<child_t>... C>
    void add(C&&... children) {
        (insert(std::forward<C>(children), -1), ...);
    }
    void insert(child_t child, int32_t position); // -1 is the end
    void set_panel(const panel_t& panel);

protected:
    box_t(GtkWidget* made, const layout_t& layout);

private:
    bool on_expose(GdkEventExpose* event);

    panel_t panel_;
};

class row_t : public box_t {
public:
    explicit row_t(const layout_t& layout = {});
    template <std::convertible_to<child_t>... C>
    row_t(const layout_t& layout, C&&... children) : row_t(layout) {
        add(std::forward<C>(children)...);
    }
};
class column_t : public box_t {
public:
    explicit column_t(const layout_t& layout = {});
    template <std::convertible_to<child_t>... C>
    column_t(const layout_t& layout, C&&... children) : column_t(layout) {
        add(std::forward<C>(children)...);
    }
};

template <std::convertible_to<child_t>... C>
std::unique_ptr<row_t> row(const layout_t& layout, C&&... children) {
    return std::make_unique<row_t>(layout, std::forward<C>(children)...);
}
template <std::convertible_to<child_t>... C>
std::unique_ptr<column_t> column(const layout_t& layout, C&&... children) {
    return std::make_unique<column_t>(layout, std::forward<C>(children)...);
}

child_t filler();                                          // takes a share of the room that is left
std::unique_ptr<widget_t> gap(extent_t size);              // room that stays free: gap({10, 0})
std::unique_ptr<widget_t> rule(color_t color = rule_grey); // a thin line across a column,
std::unique_ptr<widget_t> upright_rule();                  // and a light one across a row
// The child at the size that it needs, within more room: 0 is left or top, 0.5 the middle, 1 right or bottom.
std::unique_ptr<widget_t> aligned(float x, float y, child_t child);
inline std::unique_ptr<widget_t> centered(child_t child) {
    return aligned(0.5, 0.5, std::move(child));
}

// The frame of hints and messages: a light panel with a stripe in a colour at its left.
std::unique_ptr<row_t> accented(color_t accent, extent_t size, child_t content);

// All get what the largest needs, also where some of them don't show.
void share_width(std::span<const widget_t* const> widgets);
void share_height(std::span<const widget_t* const> widgets);

// Cells of aligned rows and columns, filled row by row. A child that grows makes its column wide.
struct grid_layout_t {
    uint32_t columns = 2;
    int32_t column_spacing = 5;
    int32_t row_spacing = 5;
};
class grid_t : public container_t {
public:
    explicit grid_t(const grid_layout_t& layout);
    template <std::convertible_to<child_t>... C>
    grid_t(const grid_layout_t& layout, C&&... children) : grid_t(layout) {
        add(std::forward<C>(children)...);
    }
    template <std::convertible_to<child_t>... C>
    void add(C&&... children) {
        (insert(std::forward<C>(children)), ...);
    }

private:
    void insert(child_t child);

    const uint32_t columns_;
    uint32_t next_ = 0;
};
template <std::convertible_to<child_t>... C>
std::unique_ptr<grid_t> grid(const grid_layout_t& layout, C&&... children) {
    return std::make_unique<grid_t>(layout, std::forward<C>(children)...);
}

// Shows a part of something higher, with a scroll bar where one is needed.
class scroll_area_t : public container_t {
public:
    explicit scroll_area_t(child_t content);
    void scroll_sideways(); // as well, where the content is wider than this
    void scroll_to_end();

private:
    void on_focus_child(GtkWidget* child);
};
inline std::unique_ptr<scroll_area_t> scroll_area(child_t content) {
    return std::make_unique<scroll_area_t>(std::move(content));
}

// As high as its content, but for what the whole around it lacks in a low window: then it scrolls, and all
// that stands beside it stays.
class yielding_area_t final : public scroll_area_t {
public:
    yielding_area_t(const widget_t& whole, child_t content);

private:
    void on_size_request(GtkRequisition* needed);
    void on_whole_placed(emitter_t whole, GdkRectangle* place);

    int32_t lacking_ = 0; // of the whole's height
    int32_t cut_ = 0;     // of this one's
};

} // namespace app
