// A module that GTK loads into a program that is tested: it tells what the program's windows show, so that
// tests click what people read, and the program needs no hook for them. See base/test_desktop.h.
//
// The windows may speak another language than the test: WINDOW_TEXTS_ENGLISH names a file with their texts,
// each with the English one behind it. Then it tells each text a second time, in English.
#include <gdk/gdkx.h>
#include <gtk/gtk.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <map>
#include <optional>
#include <regex>
#include <string>
#include <vector>

namespace {

// Leads shown texts back to English. Texts without a placeholder are looked up whole in plain_.
// The others are kept in pieces in filled_ and matched piece by piece, and what fills their gaps
// is looked up in turn.
class dictionary_t {
public:
    explicit dictionary_t(const char* path) {
        // Without a path no file opens and both lists stay empty, so each text is told just once.
        std::ifstream file(path ? path : "");
        // A null byte ends each text, so that texts may hold line breaks. A last one with no
        // partner is dropped.
        for (std::string shown, english;
             std::getline(file, shown, '\0') && std::getline(file, english, '\0');) {
            const parts_t parts = parts_of(shown);
            // A single part means that there is no placeholder. A format needs a part of more than
            // three bytes to be kept: "%s: %s" leaves only ": " and would fit nearly any text with
            // a colon.
            if (parts.size() == 1)
                plain_.emplace(shown, english);
            else if (std::ranges::any_of(parts, [](const std::string& part) { return part.size() > 3; }))
                filled_.emplace_back(parts, parts_of(english));
        }
    }

    // There may be several: one word can stand for two English ones.
    std::vector<std::string> english(const std::string& text) const {
        std::vector<std::string> found;
        const auto [first, last] = plain_.equal_range(text);
        for (auto at = first; at != last; ++at)
            found.push_back(at->second);
        for (const auto& [shown, english] : filled_) {
            if (const std::optional<std::string> meaning = translate(text, shown, english))
                found.push_back(*meaning);
        }
        // Tried only if nothing else fits: the part behind the last comma is translated and the
        // rest stays as it is. "report.txt, Datei" becomes "report.txt, File" if "Datei" is known.
        if (const size_t comma = text.rfind(", "); found.empty() && comma != std::string::npos) { // a row
            for (const std::string& end : this->english(text.substr(comma + 2)))
                found.push_back(text.substr(0, comma + 2) + end);
        }
        return found;
    }

private:
    using parts_t = std::vector<std::string>; // the text around "%s" and the like

    // Cuts a text at its placeholders and drops them, so there is one part more than placeholders:
    // "Delete %s from %s" gives "Delete ", " from " and an empty one.
    static parts_t parts_of(const std::string& text) {
        static const std::regex place("%[-0-9.]*[a-zA-Z]");
        parts_t parts;
        std::string rest = text;
        // The match points into rest, so the prefix is copied out before rest is replaced.
        for (std::smatch found; std::regex_search(rest, found, place); rest = found.suffix())
            parts.push_back(found.prefix());
        parts.push_back(rest);
        return parts;
    }
    // Finds the shown parts in the text from left to right and puts the English ones around the
    // same fillings. With "Datei " and " löschen" for "Delete file " and "", the text "Datei a.txt
    // löschen" has its gap from byte 6 to 11, and "Delete file a.txt" comes out. The fillings keep
    // their order.
    std::optional<std::string> translate(const std::string& text, const parts_t& shown,
                                         const parts_t& english) const {
        if (!text.starts_with(shown[0]))
            return {};
        std::string meaning = english[0];
        size_t at = shown[0].size();
        for (size_t i = 1; i < shown.size(); ++i) {
            // An empty part at the end means that the placeholder takes all that is left; find()
            // would match at once and leave the gap empty.
            const size_t end = shown[i].empty() ? text.size() : text.find(shown[i], at);
            if (end == std::string::npos)
                return {};
            const std::string filled = text.substr(at, end - at);
            // The filling may be a text of the program too. A name or a number usually isn't known
            // and stays as it is; of several meanings the first is taken.
            const std::vector<std::string> its_meaning = this->english(filled);
            // The English text may have fewer placeholders than the shown one; the filling is then
            // added with nothing behind it.
            meaning +=
                (its_meaning.empty() ? filled : its_meaning[0]) + (i < english.size() ? english[i] : "");
            at = end + shown[i].size();
        }
        // Something left over means that this is another text, which merely begins alike.
        return at == text.size() ? std::optional(meaning) : std::nullopt;
    }

    std::multimap<std::string, std::string> plain_;
    std::vector<std::pair<parts_t, parts_t>> filled_;
};

// The file is read when the first text is looked up, and kept from then on.
const dictionary_t& dictionary() {
    static const dictionary_t texts(std::getenv("WINDOW_TEXTS_ENGLISH"));
    return texts;
}

// Walks through a tree of widgets and gathers their texts, places and tooltips in one string. The
// add functions rely on tooltip_ holding what applies to the widget at hand, so visit() sets it
// before and puts it back after the children.
class visitor_t {
public:
    void visit(GtkWidget* widget, const std::string& outer_tooltip) {
        // Children of an unmapped widget don't show either, so the whole branch is left out.
        if (!gtk_widget_get_mapped(widget))
            return;
        gchar* const own = gtk_widget_get_tooltip_text(widget);
        tooltip_ = own ? own : outer_tooltip;
        // The children's visits overwrite tooltip_. This copy is what they inherit, so that a
        // label tells the tooltip of its button, and what is put back afterwards.
        const std::string tooltip = tooltip_;
        g_free(own);

        GtkAllocation area;
        gtk_widget_get_allocation(widget, &area);
        // GTK counts an allocation from the parent's window. A widget with a window of its own
        // starts at that window's corner, and add() reckons from there.
        if (gtk_widget_get_has_window(widget))
            area.x = area.y = 0;
        // Shows at the end whether the widget or anything inside it has told a text.
        const size_t before = texts_.size();
        // The first kind that fits decides. An entry that hides its characters, as for a password,
        // tells no text. The program's own rows are known here only by the name of their type.
        if (GTK_IS_LABEL(widget)) {
            add(widget, area, gtk_label_get_text(GTK_LABEL(widget)));
            add_state(widget, area);
        } else if (GTK_IS_ENTRY(widget) && gtk_entry_get_visibility(GTK_ENTRY(widget)))
            add(widget, area, gtk_entry_get_text(GTK_ENTRY(widget)));
        else if (GTK_IS_TEXT_VIEW(widget))
            add_text_view(GTK_TEXT_VIEW(widget), area);
        else if (GTK_IS_TREE_VIEW(widget))
            add_cells(GTK_TREE_VIEW(widget));
        else if (GTK_IS_CELL_VIEW(widget))
            add_choice(widget, area);
        else if (std::string(G_OBJECT_TYPE_NAME(widget)) == "KelvaneRows")
            add_spoken_rows(widget);

        // What lies behind such a box can't be clicked yet.
        const bool is_shield =
            GTK_IS_EVENT_BOX(widget) && gtk_event_box_get_above_child(GTK_EVENT_BOX(widget));
        if (GTK_IS_CONTAINER(widget) && !is_shield) {
            // The callback gets a single pointer, so visitor and tooltip travel as a pair. It may
            // live on the stack, as gtk_container_forall() returns after the last child. Unlike
            // foreach, it also reaches a container's internal children.
            const std::pair<visitor_t*, const std::string*> data(this, &tooltip);
            const auto call = +[](GtkWidget* child, gpointer to) {
                const auto* const self = static_cast<const std::pair<visitor_t*, const std::string*>*>(to);
                self->first->visit(child, *self->second);
            };
            gtk_container_forall(
                GTK_CONTAINER(widget), call, const_cast<void*>(static_cast<const void*>(&data)));
        }
        tooltip_ = tooltip;
        if (own && texts_.size() == before) // a picture with a tooltip
            add(widget, area, "");
    }
    const std::string& texts() const { return texts_; }

private:
    // The area lies in the widget's window. Only what can be seen of it counts.
    void add(GtkWidget* widget, const GdkRectangle& area, const char* text, GdkWindow* window = nullptr) {
        if (!window)
            window = gtk_widget_get_window(widget);
        // The place is cut down to what shows: an area from 0 to 20 in a window that is visible
        // from 12 on is told as 12 to 20. If nothing is left, the text isn't told.
        GdkRegion* const seen = gdk_drawable_get_visible_region(window);
        GdkRegion* const wanted = gdk_region_rectangle(&area);
        gdk_region_intersect(seen, wanted);
        GdkRectangle place;
        gdk_region_get_clipbox(seen, &place);
        gdk_region_destroy(wanted);
        gdk_region_destroy(seen);
        if (place.width <= 0 || place.height <= 0 || !text)
            return;
        int x = 0;
        int y = 0;
        // Places are told in coordinates of the screen, where a click needs them.
        gdk_window_get_origin(window, &x, &y);
        place.x += x;
        place.y += y;
        tell(place, text, tooltip_);
        const std::vector<std::string> tooltips = dictionary().english(tooltip_);
        const std::string tooltip = tooltips.empty() ? tooltip_ : tooltips[0];
        const std::vector<std::string> meanings = dictionary().english(text);
        // Each English meaning gets a record of its own at the same place, while of the tooltip's
        // meanings only the first is used.
        for (const std::string& meaning : meanings)
            tell(place, meaning, tooltip);
        // Here only the tooltip is known, as on a button with a file's name, so the text is
        // repeated unchanged beside the English tooltip.
        if (meanings.empty() && !tooltips.empty())
            tell(place, text, tooltip);
    }

    // A record is left, top, right and bottom, each with a space behind it, then text and tooltip
    // between null bytes. A place at 10, 20 that is 100 wide and 30 high begins with "10 20 110 50
    // ". The bytes can't be mistaken for text, since GTK's strings end at a null byte.
    void tell(const GdkRectangle& place, const std::string& text, const std::string& tooltip) {
        for (const int edge : {place.x, place.y, place.x + place.width, place.y + place.height})
            texts_ += std::to_string(edge) + ' ';
        texts_ += '\0' + text + '\0' + tooltip + '\0';
    }

    // Of an entry in a menu, once more: "✓ Original" is on, and "✗ Original" can't be chosen.
    void add_state(GtkWidget* label, const GdkRectangle& area) {
        // Only a label that lies directly in a menu item gets past this.
        GtkWidget* const item = gtk_widget_get_parent(label);
        if (!GTK_IS_MENU_ITEM(item))
            return;
        const std::string text = gtk_label_get_text(GTK_LABEL(label));
        // An entry can be both on and closed to choice; it is then told three times, plain and
        // with either sign.
        if (GTK_IS_CHECK_MENU_ITEM(item) && gtk_check_menu_item_get_active(GTK_CHECK_MENU_ITEM(item)))
            add(label, area, ("✓ " + text).c_str());
        if (!gtk_widget_is_sensitive(item))
            add(label, area, ("✗ " + text).c_str());
    }

    void add_text_view(GtkTextView* view, const GdkRectangle& area) {
        GtkTextIter start;
        GtkTextIter end;
        GtkTextBuffer* const buffer = gtk_text_view_get_buffer(view);
        gtk_text_buffer_get_bounds(buffer, &start, &end);
        // FALSE leaves out text that is hidden by a tag. The result is a copy that has to be
        // freed.
        gchar* const text = gtk_text_buffer_get_text(buffer, &start, &end, FALSE);
        add(GTK_WIDGET(view), area, text);
        g_free(text);
    }

    void add_cells(GtkTreeView* view) {
        GtkTreeModel* const model = gtk_tree_view_get_model(view);
        GList* const columns = gtk_tree_view_get_columns(view);
        GtkTreeIter row;
        // Without a model there are no rows, and the iterator is never used. The walk stays on the
        // top level, as iter_next() doesn't go down to children; rows scrolled out of sight are
        // dropped in add().
        for (gboolean more = model && gtk_tree_model_get_iter_first(model, &row); more;
             more = gtk_tree_model_iter_next(model, &row)) {
            GtkTreePath* const path = gtk_tree_model_get_path(model, &row);
            for (GList* at = columns; at; at = at->next) {
                GtkTreeViewColumn* const column = GTK_TREE_VIEW_COLUMN(at->data);
                // All rows share the same renderers, so the column has to load this row into them
                // before their texts are read.
                gtk_tree_view_column_cell_set_cell_data(column, model, &row, FALSE, FALSE);
                GList* const cells = gtk_cell_layout_get_cells(GTK_CELL_LAYOUT(column));
                GdkRectangle area;
                gtk_tree_view_get_cell_area(view, path, column, &area);
                // The area counts from the bin window, which holds the rows below the headers, so
                // add() must be given that window and not the view's own. Several cells of one
                // column get the same area.
                for (GList* cell = cells; cell; cell = cell->next)
                    add_cell(GTK_WIDGET(view), area, cell->data, gtk_tree_view_get_bin_window(view));
                g_list_free(cells);
            }
            gtk_tree_path_free(path);
        }
        g_list_free(columns);
    }

    // A cell view, such as a combo box has for its choice, shows a single row, so there is no path
    // to follow.
    void add_choice(GtkWidget* view, const GdkRectangle& area) {
        GList* const cells = gtk_cell_layout_get_cells(GTK_CELL_LAYOUT(view));
        for (GList* cell = cells; cell; cell = cell->next)
            add_cell(view, area, cell->data, nullptr);
        g_list_free(cells);
    }

    // What the widget paints itself, as it tells it to screen readers. It stands from top to bottom, and
    // there may be a hundred thousand: only those that show are asked for their texts.
    void add_spoken_rows(GtkWidget* view) {
        AtkObject* const rows = gtk_widget_get_accessible(view);
        GdkWindow* const window = gtk_widget_get_window(view);
        GdkRegion* const region = gdk_drawable_get_visible_region(window);
        GdkRectangle seen;
        gdk_region_get_clipbox(region, &seen);
        gdk_region_destroy(region);
        // ATK tells places on the screen, whereas the visible part is measured in the window, so
        // the window's origin is taken off. Each child comes with a reference that must be given
        // back.
        const auto place_of = [&](int index) {
            GdkRectangle area;
            int x = 0;
            int y = 0;
            gdk_window_get_origin(window, &x, &y);
            AtkObject* const row = atk_object_ref_accessible_child(rows, index);
            atk_component_get_extents(
                ATK_COMPONENT(row), &area.x, &area.y, &area.width, &area.height, ATK_XY_SCREEN);
            g_object_unref(row);
            area.x -= x;
            area.y -= y;
            return area;
        };
        const int count = atk_object_get_n_accessible_children(rows);
        int first = 0;
        // Halves the range until first is the topmost row whose lower edge lies below the upper
        // edge of the visible part. With rows 20 high and seen.y at 50, row 1 ends at 40 and is
        // passed over, row 2 ends at 60 and is the first. A hundred thousand rows take about 17
        // steps. Without rows, first equals count and the loop below does nothing.
        for (int end = count; first < end;) {
            const int middle = (first + end) / 2;
            const GdkRectangle area = place_of(middle);
            if (area.y + area.height <= seen.y)
                first = middle + 1;
            else
                end = middle;
        }
        for (; first < count; ++first) {
            const GdkRectangle area = place_of(first);
            // The rows below this one lie lower still, so none of them can show.
            if (area.y >= seen.y + seen.height)
                break;
            AtkObject* const row = atk_object_ref_accessible_child(rows, first);
            add(view, area, atk_object_get_name(row));
            g_object_unref(row);
        }
    }

    void add_cell(GtkWidget* view, const GdkRectangle& area, gpointer cell, GdkWindow* window) {
        if (!GTK_IS_CELL_RENDERER_TEXT(cell))
            return;
        gchar* text = nullptr;
        // The renderer hands out a copy, or null if it has no text; add() leaves null out, and
        // g_free() accepts it.
        g_object_get(cell, "text", &text, nullptr);
        add(view, area, text, window);
        g_free(text);
    }

    std::string tooltip_;
    std::string texts_;
};

// The window manager may still be about to place a new window.
bool is_on_screen(GtkWidget* window) {
    // GTK counts a window as mapped once it has asked for that. The X server calls it viewable
    // only when the windows around it are mapped too, such as the manager's frame. An unrealized
    // window has no GdkWindow and is ruled out first.
    XWindowAttributes about;
    GdkWindow* const own = gtk_widget_get_window(window);
    return own && gtk_widget_get_mapped(window) &&
           XGetWindowAttributes(GDK_WINDOW_XDISPLAY(own), GDK_WINDOW_XID(own), &about) &&
           about.map_state == IsViewable;
}

// Serves one connection: it reads no request, sends what all windows show at this moment and
// closes, so the end of the stream tells the reader that it has everything. It runs in GTK's main
// loop, which is why it may touch the widgets, and the program stands still meanwhile.
gboolean answer(GIOChannel* channel, GIOCondition /*condition*/, gpointer /*data*/) {
    const int connection = accept(g_io_channel_unix_get_fd(channel), nullptr, nullptr);
    visitor_t visitor;
    GList* const windows = gtk_window_list_toplevels();
    for (GList* window = windows; window; window = window->next) {
        const bool is_tooltip = // which its widget tells already, and nobody clicks
            gtk_window_get_type_hint(GTK_WINDOW(window->data)) == GDK_WINDOW_TYPE_HINT_TOOLTIP;
        if (!is_tooltip && is_on_screen(GTK_WIDGET(window->data)))
            visitor.visit(GTK_WIDGET(window->data), "");
    }
    g_list_free(windows);
    const std::string& texts = visitor.texts();
    for (size_t sent = 0; sent < texts.size();) {
        // A call may take only some of the bytes, so the loop goes on behind them. If the reader
        // has gone, MSG_NOSIGNAL turns the deadly signal into an error, which ends the loop.
        const ssize_t count = send(connection, texts.data() + sent, texts.size() - sent, MSG_NOSIGNAL);
        if (count <= 0)
            break;
        sent += count;
    }
    close(connection);
    // TRUE keeps the watch in place for the next connection; FALSE would remove it.
    return TRUE;
}

} // namespace

// GTK calls this when it loads the module. Without WINDOW_TEXTS nothing is opened, and the program
// runs as if the module weren't there. It returns 0 on failure too, so the program itself goes on.
extern "C" G_MODULE_EXPORT int gtk_module_init(int* /*argc*/, char*** /*argv*/) {
    const char* const folder = std::getenv("WINDOW_TEXTS");
    if (!folder)
        return 0;
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    // Process 1234 listens at "1234.texts", so several programs can share a folder.
    const std::string path = std::string(folder) + "/" + std::to_string(getpid()) + ".texts";
    // The last byte is left out of the copy and stays zero, so that the path is ended.
    path.copy(address.sun_path, sizeof(address.sun_path) - 1);
    // Close-on-exec keeps programs that this one starts from inheriting the listener.
    const int listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) || listen(listener, 8))
        return 0;
    // The watch is served once the main loop runs; until then connections wait in the queue of
    // listen().
    g_io_add_watch(g_io_channel_unix_new(listener), G_IO_IN, answer, nullptr);
    return 0;
}
