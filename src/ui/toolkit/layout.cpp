#include "ui/toolkit/layout.h"

#include <algorithm>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/keys.h"
#include "ui/toolkit/page_scroll.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"

namespace app {

container_t::container_t(GtkWidget* made, GtkWidget* holder)
    : widget_t(made), holder_(holder ? holder : made) {
    if (holder)
        gtk_widget_show(holder);
}

container_t::~container_t() {
    stop_listening(); // what it listens to may go with the children
    clear();
}

namespace {

bool needs_label(GtkWidget* field) {
    if (!GTK_IS_ENTRY(field) && !GTK_IS_COMBO_BOX(field) && !GTK_IS_TEXT_VIEW(field))
        return false;
    GList* const labels = gtk_widget_list_mnemonic_labels(field);
    g_list_free(labels);
    return !labels;
}

GtkWidget* last_child(GtkWidget* holder) {
    GtkWidget* last = nullptr;
    const GtkCallback keep = [](GtkWidget* child, gpointer to) { *static_cast<GtkWidget**>(to) = child; };
    gtk_container_foreach(GTK_CONTAINER(holder), keep, &last);
    return last;
}

} // namespace

container_t::packed_t container_t::take(child_t child) {
    GtkWidget* const widget = child.widget_->gtk();
    if (GtkWidget* const before = gtk_widget_get_parent(widget))
        gtk_container_remove(GTK_CONTAINER(before), widget);
    if (GtkWidget* const field = child.widget_->field(); needs_label(field)) {
        GtkWidget* before = last_child(holder_);
        while (before && GTK_IS_ALIGNMENT(before))
            before = gtk_bin_get_child(GTK_BIN(before));
        if (before && GTK_IS_LABEL(before))
            gtk_label_set_mnemonic_widget(GTK_LABEL(before), field);
    }
    if (child.made_)
        made_.push_back(std::move(child.made_));
    return {widget, child.grows_};
}

void container_t::remove(widget_t& child) {
    gtk_container_remove(GTK_CONTAINER(holder_), child.gtk());
    std::erase_if(made_, [&child](const auto& made) { return made.get() == &child; });
}

void container_t::clear() {
    // What was made on the spot goes for good, the rest only leaves.
    std::exchange(made_, {}).clear();
    GList* const children = gtk_container_get_children(GTK_CONTAINER(holder_));
    for (GList* child = children; child; child = child->next)
        gtk_container_remove(GTK_CONTAINER(holder_), GTK_WIDGET(child->data));
    g_list_free(children);
}

uint32_t container_t::count() const {
    GList* const children = gtk_container_get_children(GTK_CONTAINER(holder_));
    const uint32_t count = g_list_length(children);
    g_list_free(children);
    return count;
}

box_t::box_t(GtkWidget* made, const layout_t& layout) : container_t(made), panel_(layout.panel) {
    gtk_container_set_border_width(GTK_CONTAINER(made), scaled(layout.border));
    gtk_box_set_homogeneous(GTK_BOX(made), layout.same_sizes);
    set_size(layout.size);
    signals_t(this, made).connect<&box_t::on_expose>("expose-event");
}

void box_t::insert(child_t child, int32_t position) {
    const auto [widget, grows] = take(std::move(child));
    gtk_box_pack_start(GTK_BOX(gtk()), widget, grows, grows, 0);
    if (position >= 0)
        gtk_box_reorder_child(GTK_BOX(gtk()), widget, position);
}

void box_t::set_panel(const panel_t& panel) {
    panel_ = panel;
    redraw();
}

bool box_t::on_expose(GdkEventExpose* event) {
    const canvas_t canvas(gtk(), event);
    const rect_t area(canvas.size());
    if (area.is_empty())
        return false;

    if (panel_.is_backdrop) {
        const int32_t shade_height = scaled(100);
        fill(canvas, area, color_t::grey(128, 255));
        for (int32_t line = 0; line < shade_height; ++line) {
            const int32_t y = area.bottom - 1 - line;
            fill(
                canvas, {area.left, y, area.right, y + 1}, color_t::grey(98 + line * 30 / shade_height, 255));
        }
        return false;
    }
    fill(canvas, area, panel_.background);
    if (panel_.watermark)
        paint_drawing(canvas,
                      panel_.watermark,
                      area.top_left() +
                          point_t{scaled(panel_.watermark_at.x), scaled(panel_.watermark_at.y)});
    const int32_t line = scaled(1);
    if (panel_.top)
        fill(canvas, {area.left, area.top, area.right, area.top + line}, panel_.frame);
    if (panel_.bottom)
        fill(canvas, {area.left, area.bottom - line, area.right, area.bottom}, panel_.frame);
    if (panel_.left)
        fill(canvas, {area.left, area.top, area.left + line, area.bottom}, panel_.frame);
    if (panel_.right)
        fill(canvas, {area.right - line, area.top, area.right, area.bottom}, panel_.frame);

    const int32_t darker[] = {9, 17, 17, 0, 0}; // from the edge inwards: it looks rounded
    for (int32_t x = 0; x < 5 && !panel_.accent.is_transparent(); ++x) {
        const auto shade = [by = darker[x]](uint8_t value) {
            return static_cast<uint8_t>(std::max(0, value - by));
        };
        const color_t accent = panel_.accent;
        fill(canvas,
             {area.left + scaled(x), area.top, area.left + scaled(x + 1), area.bottom},
             rgb(shade(accent.red), shade(accent.green), shade(accent.blue)));
    }
    return false; // the children are drawn over it
}

row_t::row_t(const layout_t& layout) : box_t(gtk_hbox_new(FALSE, scaled(layout.spacing)), layout) {}
column_t::column_t(const layout_t& layout) : box_t(gtk_vbox_new(FALSE, scaled(layout.spacing)), layout) {}

namespace {

// One that needs no object of its own class.
class plain_t : public widget_t {
public:
    explicit plain_t(GtkWidget* made, extent_t size = {-1, -1}) : widget_t(made) { set_size(size); }
};

class aligned_t : public container_t {
public:
    aligned_t(float x, float y, child_t child) : container_t(gtk_alignment_new(x, y, 0, 0)) {
        gtk_container_add(GTK_CONTAINER(gtk()), take(std::move(child)).widget);
    }
};

} // namespace

child_t filler() {
    return grow(std::make_unique<plain_t>(gtk_hbox_new(FALSE, 0)));
}
std::unique_ptr<widget_t> gap(extent_t size) {
    return std::make_unique<plain_t>(gtk_hbox_new(FALSE, 0), size);
}
std::unique_ptr<widget_t> rule(color_t color) {
    return std::make_unique<column_t>(layout_t{.size = {-1, 1}, .panel = {.background = color}});
}
std::unique_ptr<widget_t> upright_rule() {
    return std::make_unique<column_t>(layout_t{.size = {1, -1}, .panel = {.background = line_grey}});
}
static void share_size(GtkSizeGroupMode sides, std::span<const widget_t* const> widgets) {
    GtkSizeGroup* const group = gtk_size_group_new(sides);
    for (const widget_t* const widget : widgets)
        gtk_size_group_add_widget(group, widget->gtk());
    g_object_unref(group); // the widgets keep it
}
void share_width(std::span<const widget_t* const> widgets) {
    share_size(GTK_SIZE_GROUP_HORIZONTAL, widgets);
}
void share_height(std::span<const widget_t* const> widgets) {
    share_size(GTK_SIZE_GROUP_VERTICAL, widgets);
}

std::unique_ptr<widget_t> aligned(float x, float y, child_t child) {
    return std::make_unique<aligned_t>(x, y, std::move(child));
}

std::unique_ptr<row_t> accented(color_t accent, extent_t size, child_t content) {
    const layout_t panel = {
        .border = 6,
        .size = size,
        .panel = {.background = color_t::grey(250, 255), .frame = frame_grey, .accent = accent}};
    return row(panel, gap({10, -1}), grow(std::move(content)));
}

grid_t::grid_t(const grid_layout_t& layout)
    : container_t(gtk_table_new(1, layout.columns, FALSE)), columns_(layout.columns) {
    gtk_table_set_col_spacings(GTK_TABLE(gtk()), scaled(layout.column_spacing));
    gtk_table_set_row_spacings(GTK_TABLE(gtk()), scaled(layout.row_spacing));
}

void grid_t::insert(child_t child) {
    const auto [widget, grows] = take(std::move(child));
    const uint32_t column = next_ % columns_;
    const uint32_t row = next_++ / columns_;
    gtk_table_attach(GTK_TABLE(gtk()),
                     widget,
                     column,
                     column + 1,
                     row,
                     row + 1,
                     static_cast<GtkAttachOptions>(GTK_FILL | (grows ? GTK_EXPAND : 0)),
                     GTK_FILL,
                     0,
                     0);
    // GTK puts the newest first, and screen readers read them so.
    GList*& all = GTK_TABLE(gtk())->children;
    GList* const newest = all;
    all = g_list_concat(g_list_remove_link(all, newest), newest);
}

scroll_area_t::scroll_area_t(child_t content)
    : container_t(gtk_scrolled_window_new(nullptr, nullptr), gtk_viewport_new(nullptr, nullptr)) {
    GtkScrolledWindow* const area = GTK_SCROLLED_WINDOW(gtk());
    gtk_scrolled_window_set_policy(area, GTK_POLICY_NEVER, GTK_POLICY_AUTOMATIC);
    gtk_viewport_set_shadow_type(GTK_VIEWPORT(holder()), GTK_SHADOW_NONE);
    // By itself it would forget what has changed in it while it wasn't to be seen.
    gtk_container_set_resize_mode(GTK_CONTAINER(holder()), GTK_RESIZE_PARENT);
    gtk_container_add(GTK_CONTAINER(gtk()), holder());
    gtk_container_add(GTK_CONTAINER(holder()), take(std::move(content)).widget);
    signals_t(this, holder()).connect<&scroll_area_t::on_focus_child>("set-focus-child");
}

// The Tab key leads on to what lies outside the part that shows.
void scroll_area_t::on_focus_child(GtkWidget* child) {
    while (child && GTK_IS_CONTAINER(child) && gtk_container_get_focus_child(GTK_CONTAINER(child)))
        child = gtk_container_get_focus_child(GTK_CONTAINER(child));
    GtkWidget* const content = gtk_bin_get_child(GTK_BIN(holder()));
    GtkScrolledWindow* const area = GTK_SCROLLED_WINDOW(gtk());
    int left = 0, top = 0;
    if (!child || follows_cursor(child) ||
        !gtk_widget_translate_coordinates(child, content, 0, 0, &left, &top))
        return;
    const GtkAllocation& size = child->allocation;
    // Its frame, and what it is for. What is clicked stays below the pointer, or the click would be lost.
    const int around = is_key_handled() ? scaled(30) : 0;
    gtk_adjustment_clamp_page(
        gtk_scrolled_window_get_vadjustment(area), top - around, top + size.height + around);
    gtk_adjustment_clamp_page(gtk_scrolled_window_get_hadjustment(area), left, left + size.width);
}

void scroll_area_t::scroll_sideways() {
    gtk_scrolled_window_set_policy(GTK_SCROLLED_WINDOW(gtk()), GTK_POLICY_AUTOMATIC, GTK_POLICY_AUTOMATIC);
}

void scroll_area_t::scroll_to_end() {
    GtkWidget* const window = gtk_widget_get_toplevel(gtk());
    if (gtk_widget_is_toplevel(window)) // what was added or shown just now gets its place
        gtk_container_check_resize(GTK_CONTAINER(window));
    GtkAdjustment* const position = gtk_scrolled_window_get_vadjustment(GTK_SCROLLED_WINDOW(gtk()));
    gtk_adjustment_set_value(position,
                             gtk_adjustment_get_upper(position) - gtk_adjustment_get_page_size(position));
}

yielding_area_t::yielding_area_t(const widget_t& whole, child_t content) : scroll_area_t(std::move(content)) {
    gtk_widget_set_can_focus(gtk(), FALSE); // the Tab key leads on to the first control
    signals_t(this, gtk()).connect<&yielding_area_t::on_size_request>("size-request");
    signals_t(this, whole.gtk()).connect<&yielding_area_t::on_whole_placed>("size-allocate", true);
}

void yielding_area_t::on_size_request(GtkRequisition* needed) {
    gtk_widget_get_child_requisition(gtk_bin_get_child(GTK_BIN(holder())), needed);
    cut_ = std::min(lacking_, needed->height);
    needed->height -= cut_;
    if (cut_ > 0) { // the scroll bar covers nothing
        GtkRequisition bar;
        gtk_widget_size_request(gtk_scrolled_window_get_vscrollbar(GTK_SCROLLED_WINDOW(gtk())), &bar);
        needed->width += bar.width;
    }
}

void yielding_area_t::on_whole_placed(emitter_t whole, GdkRectangle* place) {
    GtkRequisition needed;
    gtk_widget_get_child_requisition(static_cast<GtkWidget*>(whole.object), &needed);
    const int32_t lacking = std::max(0, needed.height + cut_ - place->height);
    if (std::exchange(lacking_, lacking) != lacking)
        gtk_widget_queue_resize(gtk());
}

} // namespace app
