/*
 * Presents the rows behind a spoken_rows_t to screen readers as an ATK list. The widget carries
 * all shared state: a borrowed pointer to the rows, the list's accessible, and a map from row key
 * to the item object made for it. A reader's call enters at the list or an item, goes through the
 * widget to the rows, and is answered from what they say now. The tell functions go the other way
 * and send signals, but only once a reader has made the list's accessible exist. After
 * forget_spoken_rows the list counts as empty and its items as defunct.
 */
#include "ui/toolkit/spoken_rows.h"

#include <gtk/gtk.h>

#include <string>
#include <unordered_map>
#include <unordered_set>

#include "base/errors/call_logged.h"
#include "ui/toolkit/accessible_type.h"
#include "ui/toolkit/valid_text.h"

namespace app {

namespace {

// Null when the widget is gone or its rows were forgotten. All callbacks come through here, so
// each has to handle that.
spoken_rows_t* rows_of(GtkWidget* widget) {
    return widget ? static_cast<spoken_rows_t*>(g_object_get_data(G_OBJECT(widget), "rows")) : nullptr;
}
GtkWidget* widget_of(gpointer accessible) {
    return gtk_accessible_get_widget(GTK_ACCESSIBLE(accessible));
}

// For calls into the rows on behalf of a reader. The result starts value-initialized, so if the
// call doesn't complete, the caller gets false or an empty string.
template <class Call>
auto ask(Call&& call) {
    static const log_source_t log("widget");
    decltype(call()) result{};
    call_logged(log, [&] { result = call(); });
    return result;
}

// One row. It knows it by its key, so what it tells is never that of another one.
struct item_t {
    // Must stay the first member: GObject treats the same address as an AtkObject. It allocates
    // the struct zero-filled and runs no C++ constructor, so widget and name begin as null.
    AtkObject parent;
    GtkWidget* widget; // null once that is gone
    row_key_t key;
    uint32_t near; // where it was last
    gchar* name;   // as long as the caller may read it

    // The row, and whether there is one.
    spoken_rows_t* rows() {
        // The last position is passed as a hint and replaced by the present one. If an item was at
        // 7 and two rows were inserted above it, find gets 7 as the hint and near becomes 9.
        // UINT32_MAX stands for a row that is gone. So near may be used as an index only after
        // this has returned non-null.
        spoken_rows_t* const all = rows_of(widget);
        near = all ? all->find(key, near) : UINT32_MAX;
        return near == UINT32_MAX ? nullptr : all;
    }
};
struct item_class_t {
    AtkObjectClass parent;
};
item_t* item(gpointer object) {
    return static_cast<item_t*>(object);
}

// Set when the class is first filled, for the two overrides below that call up: ref_state_set and
// finalize.
AtkObjectClass* item_parent_class;

GType item_type() {
    static const GType type = [] {
        const GClassInitFunc fill_class = [](gpointer made, gpointer) {
            item_parent_class = ATK_OBJECT_CLASS(g_type_class_peek_parent(made));
            auto* const atk = ATK_OBJECT_CLASS(made);
            atk->get_name = [](AtkObject* object) -> const gchar* {
                item_t* const self = item(object);
                // Has to come before near is read below, because it brings near up to date.
                spoken_rows_t* const rows = self->rows();
                // ATK's names are borrowed, so the item keeps the string. It holds until the name
                // is asked for again or the item is finalized.
                g_free(self->name);
                const string_t text = rows ? ask([&] { return rows->spoken_text(self->near); }) : string_t();
                self->name = g_strdup(valid_text(text).c_str());
                return self->name;
            };
            // Borrowed, as ATK wants it: the widget owns the list's accessible. An item that has
            // outlived its widget has no parent.
            atk->get_parent = [](AtkObject* object) -> AtkObject* {
                GtkWidget* const widget = item(object)->widget;
                return widget ? gtk_widget_get_accessible(widget) : nullptr;
            };
            atk->get_index_in_parent = [](AtkObject* object) -> gint {
                // rows() runs first and moves near to the row's present place, so the second half
                // reads the new value.
                return item(object)->rows() ? static_cast<int>(item(object)->near) : -1;
            };
            atk->ref_state_set = [](AtkObject* object) -> AtkStateSet* {
                AtkStateSet* const states = item_parent_class->ref_state_set(object);
                item_t* const self = item(object);
                const spoken_rows_t* const rows = self->rows();
                const auto add = [&](AtkStateType state, bool on) {
                    if (on)
                        atk_state_set_add_state(states, state);
                };
                // For a row that is gone this is the only state added, since near is no valid
                // index then and the questions below can't be asked.
                add(ATK_STATE_DEFUNCT, !rows);
                if (!rows)
                    return states;
                const bool is_enabled = gtk_widget_is_sensitive(self->widget);
                add(ATK_STATE_ENABLED, is_enabled);
                add(ATK_STATE_SENSITIVE, is_enabled);
                add(ATK_STATE_FOCUSABLE, true);
                add(ATK_STATE_SELECTABLE, true);
                add(ATK_STATE_VISIBLE, true);
                add(ATK_STATE_SHOWING, rows->shows(self->near));
                add(ATK_STATE_SELECTED, rows->is_selected(self->near));
                add(ATK_STATE_FOCUSED, rows->has_focus(self->near));
                // is_open has three answers. No value means a row that can't be opened, and
                // neither state is set; false sets expandable alone; true sets both.
                add(ATK_STATE_EXPANDABLE, rows->is_open(self->near).has_value());
                add(ATK_STATE_EXPANDED, rows->is_open(self->near).value_or(false));
                return states;
            };
            G_OBJECT_CLASS(made)->finalize = [](GObject* object) {
                item_t* const self = item(object);
                g_free(self->name);
                // If the widget outlives the item, GObject would later write null into the freed
                // item, so the weak pointer must be taken back. If the widget went first, the
                // field is null already and nothing is left to undo.
                if (self->widget)
                    g_object_remove_weak_pointer(G_OBJECT(self->widget),
                                                 reinterpret_cast<gpointer*>(&self->widget));
                G_OBJECT_CLASS(item_parent_class)->finalize(object);
            };
        };
        const GType made = g_type_register_static_simple(ATK_TYPE_OBJECT,
                                                         "KelvaneSpokenRow",
                                                         sizeof(item_class_t),
                                                         fill_class,
                                                         sizeof(item_t),
                                                         nullptr,
                                                         static_cast<GTypeFlags>(0));
        const GInterfaceInitFunc fill_component = [](gpointer component, gpointer) {
            static_cast<AtkComponentIface*>(component)->get_extents =
                [](AtkComponent* object, gint* x, gint* y, gint* width, gint* height, AtkCoordType from) {
                    item_t* const self = item(object);
                    const spoken_rows_t* const rows = self->rows();
                    rect_t place = rows ? rows->place(self->near) : rect_t();
                    // The rows give their place on the screen, so only coordinates relative to the
                    // window need a change. With the window's origin at 100, 50, a row at 300, 250
                    // is reported at 200, 200, and its width and height stay the same.
                    if (from == ATK_XY_WINDOW && rows) {
                        int left = 0;
                        int top = 0;
                        gdk_window_get_origin(
                            gtk_widget_get_window(gtk_widget_get_toplevel(self->widget)), &left, &top);
                        place = {place.left - left, place.top - top, place.right - left, place.bottom - top};
                    }
                    *x = place.left;
                    *y = place.top;
                    *width = place.width();
                    *height = place.height();
                };
        };
        const GInterfaceInfo component = {fill_component, nullptr, nullptr};
        // Done inside the initializer of the static, so no item can be created before its type has
        // the interface.
        g_type_add_interface_static(made, ATK_TYPE_COMPONENT, &component);
        return made;
    }();
    return type;
}

// One object for each row that was ever asked for, as long as it is there.
using items_t = std::unordered_map<row_key_t, AtkObject*>;
// The map belongs to the widget and goes with it. It holds one reference to each item; a reader
// may hold others, so an item can live on after the map has dropped it.
items_t& items_of(GtkWidget* widget) {
    if (void* const made = g_object_get_data(G_OBJECT(widget), "spoken"))
        return *static_cast<items_t*>(made);
    auto* const made = new items_t;
    g_object_set_data_full(G_OBJECT(widget), "spoken", made, [](gpointer items) {
        for (const auto& [key, object] : *static_cast<items_t*>(items))
            g_object_unref(object);
        delete static_cast<items_t*>(items);
    });
    return *made;
}

// Returns a new reference, or null for a row out of range. That includes the -1 that look_up gives
// when it finds nothing. Since items are found by key, a row that has moved keeps its object.
AtkObject* ref_item(AtkObject* list, gint row) {
    GtkWidget* const widget = widget_of(list);
    const spoken_rows_t* const rows = rows_of(widget);
    if (!rows || row < 0 || static_cast<uint32_t>(row) >= rows->count())
        return nullptr;
    // A reference into the map: for a new key it inserts null, which the branch below replaces.
    AtkObject*& known = items_of(widget)[rows->key(static_cast<uint32_t>(row))];
    if (!known) {
        known = ATK_OBJECT(g_object_new(item_type(), nullptr));
        known->role = ATK_ROLE_LIST_ITEM;
        item_t* const made = item(known);
        made->widget = widget;
        made->key = rows->key(static_cast<uint32_t>(row));
        // GObject sets the field to null when the widget goes, which is how an item held by a
        // reader notices.
        g_object_add_weak_pointer(G_OBJECT(widget), reinterpret_cast<gpointer*>(&made->widget));
    }
    // Also for an item known before, whose row may have moved since.
    item(known)->near = static_cast<uint32_t>(row);
    return ATK_OBJECT(g_object_ref(known));
}

void fill_selection(gpointer type, gpointer /*data*/) {
    auto* const made = static_cast<AtkSelectionIface*>(type);
    // Static, so that the lambdas below can use it without a capture: only those without one
    // convert to the C function pointers that the interface takes.
    static const auto change = [](AtkSelection* list, gint row, bool on) -> gboolean {
        spoken_rows_t* const rows = rows_of(widget_of(list));
        if (!rows || row < 0 || static_cast<uint32_t>(row) >= rows->count())
            return FALSE;
        // The comma makes the result true once set_selected has returned. If it doesn't get that
        // far, ask gives false.
        return ask([&] { return rows->set_selected(static_cast<uint32_t>(row), on), true; });
    };
    // The row of the n-th selected one, or how many there are.
    static const auto look_up = [](AtkSelection* list, gint wanted) {
        const spoken_rows_t* const rows = rows_of(widget_of(list));
        struct {
            gint row = -1;
            gint count = 0;
        } result;
        // Counts selected rows only and runs to the end, as the count needs them all. With rows 2,
        // 5 and 9 selected and 1 wanted, row 2 raises the count to 1, row 5 matches, and row 9
        // brings the count to 3. A wanted -1 matches nothing and leaves just the count.
        for (uint32_t row = 0; rows && row < rows->count(); ++row)
            if (rows->is_selected(row) && result.count++ == wanted)
                result.row = static_cast<gint>(row);
        return result;
    };
    made->add_selection = [](AtkSelection* list, gint row) { return change(list, row, true); };
    made->remove_selection = [](AtkSelection* list, gint n) {
        // ATK passes a position among the selected rows here, not a row. If there is no such
        // position, look_up gives -1, which change refuses.
        return change(list, look_up(list, n).row, false);
    };
    made->clear_selection = [](AtkSelection* list) -> gboolean {
        // Positions shift with each removal, so every round looks for the first selected row
        // again. This relies on change really clearing that row; a refusal ends the loop, which
        // would otherwise find the same row again.
        for (gint row = look_up(list, 0).row; row >= 0; row = look_up(list, 0).row)
            if (!change(list, row, false))
                return FALSE;
        return TRUE;
    };
    made->get_selection_count = [](AtkSelection* list) { return look_up(list, -1).count; };
    made->ref_selection = [](AtkSelection* list, gint n) {
        return ref_item(ATK_OBJECT(list), look_up(list, n).row);
    };
    made->is_child_selected = [](AtkSelection* list, gint row) -> gboolean {
        const spoken_rows_t* const rows = rows_of(widget_of(list));
        return rows && row >= 0 && static_cast<uint32_t>(row) < rows->count() &&
               rows->is_selected(static_cast<uint32_t>(row));
    };
}

// The parent's name is part of the new one, so each parent gets one type: GtkAccessible gives
// "KelvaneSpokenGtkAccessible". The parent can differ between calls if gail is loaded in the
// meantime, and a name already registered is reused, as GType doesn't take it twice.
GType list_type(GType parent) {
    const std::string name = std::string("KelvaneSpoken") + g_type_name(parent);
    if (const GType known = g_type_from_name(name.c_str()))
        return known;
    const GClassInitFunc fill_class = [](gpointer made, gpointer) {
        ATK_OBJECT_CLASS(made)->get_n_children = [](AtkObject* list) -> gint {
            const spoken_rows_t* const rows = rows_of(widget_of(list));
            return rows ? static_cast<gint>(rows->count()) : 0;
        };
        ATK_OBJECT_CLASS(made)->ref_child = ref_item;
    };
    return make_accessible_type(parent, name.c_str(), fill_class, ATK_TYPE_SELECTION, fill_selection);
}

// GTK's accessibility module, gail, is loaded only where somebody uses a screen reader. Its class knows what
// goes for every widget.
AtkObject* get_accessible(GtkWidget* widget) {
    if (void* const made = g_object_get_data(G_OBJECT(widget), "accessible"))
        return ATK_OBJECT(made);
    AtkObjectFactory* const factory = atk_registry_get_factory(atk_get_default_registry(), GTK_TYPE_FIXED);
    const GType gail = atk_object_factory_get_accessible_type(factory);
    // Unlike the controls, the list works without gail as well: it then builds on the plain
    // GtkAccessible.
    const bool is_loaded = g_type_is_a(gail, GTK_TYPE_ACCESSIBLE);
    AtkObject* const made =
        ATK_OBJECT(g_object_new(list_type(is_loaded ? gail : GTK_TYPE_ACCESSIBLE), nullptr));
    if (!is_loaded) {
        // The plain class doesn't link itself to a widget, as gail's does when initialized.
        // Without the link, widget_of would find nothing and the list would look empty. The second
        // call clears it when the widget is destroyed.
        gtk_accessible_set_widget(GTK_ACCESSIBLE(made), widget);
        gtk_accessible_connect_widget_destroyed(GTK_ACCESSIBLE(made));
    }
    atk_object_initialize(made, widget);
    atk_object_set_role(made, ATK_ROLE_LIST);
    // The widget takes over the only reference, so what this function returns is borrowed.
    g_object_set_data_full(G_OBJECT(widget), "accessible", made, g_object_unref);
    return made;
}

// Nobody listens before somebody has asked.
AtkObject* known_accessible(GtkWidget* widget) {
    // Never creates anything, so the tell functions cost little more than this look-up where no
    // reader runs.
    void* const made = g_object_get_data(G_OBJECT(widget), "accessible");
    return made ? ATK_OBJECT(made) : nullptr;
}

} // namespace

// The caller keeps the rows and must call forget_spoken_rows before they go, because the widget
// stores a bare pointer.
GtkWidget* make_spoken_rows(spoken_rows_t& rows) {
    static const GType type = [] {
        GTypeQuery about;
        g_type_query(GTK_TYPE_FIXED, &about);
        const GClassInitFunc fill_class = [](gpointer made, gpointer) {
            GTK_WIDGET_CLASS(made)->get_accessible = get_accessible;
        };
        return g_type_register_static_simple(GTK_TYPE_FIXED,
                                             "KelvaneRows",
                                             about.class_size,
                                             fill_class,
                                             about.instance_size,
                                             nullptr,
                                             static_cast<GTypeFlags>(0));
    }();
    GtkWidget* const made = GTK_WIDGET(g_object_new(type, nullptr));
    // A GtkFixed draws on its parent's window by default. This has to be decided before the widget
    // is realized.
    gtk_fixed_set_has_window(GTK_FIXED(made), TRUE);
    g_object_set_data(G_OBJECT(made), "rows", &rows);
    return made;
}

// Leaves the accessible and its items alive, as readers may hold them; they just find no rows any
// more.
void forget_spoken_rows(GtkWidget* widget) {
    g_object_set_data(G_OBJECT(widget), "rows", nullptr);
}

// Creates the row's item if need be, so the reader can be pointed at a row it has never asked for.
// A row out of range is passed over.
void tell_spoken_focus(GtkWidget* widget, uint32_t row) {
    AtkObject* const list = known_accessible(widget);
    AtkObject* const child = list ? ref_item(list, static_cast<gint>(row)) : nullptr;
    if (!child)
        return;
    atk_object_notify_state_change(child, ATK_STATE_FOCUSED, TRUE);
    // Keyboard focus is on the widget as a whole, so the list itself has to say which of its
    // children is the active one.
    g_signal_emit_by_name(list, "active-descendant-changed", child);
    // Gives back the reference from ref_item; the map still has its own.
    g_object_unref(child);
}

void tell_spoken_selection(GtkWidget* widget) {
    if (AtkObject* const list = known_accessible(widget))
        g_signal_emit_by_name(list, "selection-changed");
}

// For use after the rows have changed: drops the items whose keys are gone, then has readers look
// again.
void tell_spoken_rows(GtkWidget* widget) {
    const spoken_rows_t* const rows = rows_of(widget);
    if (!known_accessible(widget) || !rows)
        return;
    items_t& items = items_of(widget);
    std::unordered_set<row_key_t> still; // few of a hundred thousand rows are known
    // Stops as soon as every known key has turned up: with three items known and the last of them
    // at row 20, rows from 21 on aren't looked at. If a known row is gone, the search runs to the
    // end.
    for (uint32_t row = 0; row < rows->count() && still.size() < items.size(); ++row)
        if (items.contains(rows->key(row)))
            still.insert(rows->key(row));
    std::erase_if(items, [&](const auto& known) {
        if (still.contains(known.first))
            return false;
        // Told before the reference is dropped, since the map's may be the last one.
        atk_object_notify_state_change(known.second, ATK_STATE_DEFUNCT, TRUE);
        g_object_unref(known.second);
        return true;
    });
    g_signal_emit_by_name(known_accessible(widget), "visible-data-changed");
}

} // namespace app
