/*
 * Makes controls and sudden news known to screen readers through ATK. Each control's box is of an
 * own GType whose get_accessible hook builds the ATK object on the first request and keeps it on
 * the box. That object's callbacks find the control through a pointer stored on the box, so they
 * answer from its present state, and forget_control must cut that pointer before the control dies.
 * State changes go the other way, from tell_spoken_state to an object that exists already.
 * Announcements need no control: they hang objects of their own below the window's accessible and
 * signal that these are showing.
 */
#include "ui/toolkit/spoken.h"

#include <gtk/gtk.h>

#include <string>

#include "base/errors/call_logged.h"
#include "ui/toolkit/accessible_type.h"
#include "ui/toolkit/asked_for.h"
#include "ui/toolkit/control.h"
#include "ui/toolkit/field_name.h"
#include "ui/toolkit/valid_text.h"

// GTK's accessibility module, gail, is loaded only where somebody uses a screen reader. So its classes are
// found and extended when the first control is asked about.
namespace app {

namespace {

// Null once forget_control has run or the widget is gone. The ATK callbacks test for that, since a
// reader may hold an accessible for longer than the control lives.
control_t* control_of(GtkWidget* box) {
    return box ? static_cast<control_t*>(g_object_get_data(G_OBJECT(box), "control")) : nullptr;
}
control_t* control_of(gpointer accessible) {
    return control_of(gtk_accessible_get_widget(GTK_ACCESSIBLE(accessible)));
}

// The enumerator's value is the index, so the table must keep the order of spoken_role_t: link is
// 4 and gives ATK_ROLE_LINK. A new role needs its entry at the same position.
AtkRole atk_role(spoken_role_t role) {
    constexpr AtkRole roles[] = {ATK_ROLE_PUSH_BUTTON,
                                 ATK_ROLE_TOGGLE_BUTTON,
                                 ATK_ROLE_CHECK_BOX,
                                 ATK_ROLE_RADIO_BUTTON,
                                 ATK_ROLE_LINK,
                                 ATK_ROLE_PAGE_TAB};
    return roles[static_cast<int>(role)];
}
AtkStateType on_state(spoken_role_t role) {
    return role == spoken_role_t::tab ? ATK_STATE_SELECTED : ATK_STATE_CHECKED;
}

// What the extended class did before, for the overrides that call up. One variable is enough,
// because get_accessible makes the type only once.
AtkObjectClass* parent_class;

// A name set on the object itself wins, then the texts in the box, then the tooltip. With none of
// them the name is an empty string, not null.
const gchar* get_name(AtkObject* accessible) {
    GtkWidget* const box = gtk_accessible_get_widget(GTK_ACCESSIBLE(accessible));
    if (accessible->name || !box)
        return accessible->name;
    std::string texts;
    gtk_container_foreach(GTK_CONTAINER(box), add_texts, &texts);
    gchar* const tooltip = texts.empty() ? gtk_widget_get_tooltip_text(box) : nullptr;
    gchar* const name = tooltip ? tooltip : g_strdup(texts.c_str());
    // Setting the data again frees the string before it, so a returned name holds until the next
    // one is worked out or the accessible goes.
    g_object_set_data_full(G_OBJECT(accessible), "name", name, g_free); // as long as the caller may read it
    return name;
}

// The set from the parent class is already the caller's own reference, so it can be extended and
// passed on as it is.
AtkStateSet* ref_state_set(AtkObject* accessible) {
    AtkStateSet* const states = parent_class->ref_state_set(accessible);
    const control_t* const control = control_of(accessible);
    if (control && control->is_on())
        atk_state_set_add_state(states, on_state(control->role()));
    return states;
}

// Its text is its name already. Readers would take a control around a text of the same name for a mere frame,
// and say nothing.
int count_children(AtkObject* accessible) {
    const int count = parent_class->get_n_children(accessible);
    // ref_child hands over a reference, which has to be given back, but only after the role has
    // been read.
    AtkObject* const only = count == 1 ? parent_class->ref_child(accessible, 0) : nullptr;
    const bool is_text = only && atk_object_get_role(only) == ATK_ROLE_LABEL;
    if (only)
        g_object_unref(only);
    return is_text ? 0 : count;
}

int count_actions(AtkAction* action) {
    return control_of(action) ? 1 : 0;
}
const gchar* action_name(AtkAction* /*action*/, gint /*index*/) {
    return "click";
}
// Whoever asks waits for the answer, and the click may open something that waits for him.
gboolean act(AtkAction* action, gint /*index*/) {
    // Tested here so that the reader gets an honest FALSE, and once more in the idle call, because
    // the control may be disabled or forgotten in between.
    const control_t* const control = control_of(action);
    if (!control || !control->is_enabled())
        return FALSE;
    const GSourceFunc click = [](gpointer box) -> gboolean {
        static const log_source_t log("widget");
        if (control_t* const clicked = control_of(GTK_WIDGET(box)); clicked && clicked->is_enabled())
            call_logged(log, [&] {
                // An idle call has no key or button event of its own, so this mark is what lets
                // is_asked_for() say yes during the click.
                const asked_for_t by_reader;
                clicked->click();
            });
        return G_SOURCE_REMOVE;
    };
    // The source holds a reference to the box, not to the control. So the box is still there to be
    // asked when the click runs, even if its control has been forgotten.
    g_idle_add_full(G_PRIORITY_DEFAULT, click, g_object_ref(control->gtk()), g_object_unref);
    // Says that the click is queued, not that it has happened.
    return TRUE;
}

GType make_control_type(GType parent) {
    const GClassInitFunc fill_class = [](gpointer type, gpointer /*data*/) {
        // Has to be kept before any override runs, as ref_state_set and count_children call
        // through it.
        parent_class = ATK_OBJECT_CLASS(g_type_class_peek_parent(type));
        ATK_OBJECT_CLASS(type)->get_name = get_name;
        ATK_OBJECT_CLASS(type)->ref_state_set = ref_state_set;
        ATK_OBJECT_CLASS(type)->get_n_children = count_children;
    };
    const GInterfaceInitFunc fill_actions = [](gpointer type, gpointer /*data*/) {
        static_cast<AtkActionIface*>(type)->get_n_actions = count_actions;
        static_cast<AtkActionIface*>(type)->get_name = action_name;
        static_cast<AtkActionIface*>(type)->do_action = act;
    };
    return make_accessible_type(
        parent, "KelvaneControlAccessible", fill_class, ATK_TYPE_ACTION, fill_actions);
}

// Returns a borrowed pointer, as GTK expects of this hook: the box owns the object.
AtkObject* get_accessible(GtkWidget* box) {
    constexpr const char* key = "accessible";
    if (void* const made = g_object_get_data(G_OBJECT(box), key))
        return ATK_OBJECT(made);
    AtkObjectFactory* const factory =
        atk_registry_get_factory(atk_get_default_registry(), GTK_TYPE_EVENT_BOX);
    const GType parent = atk_object_factory_get_accessible_type(factory);
    AtkObject* made = nullptr;
    // Without gail, the registry's default factory makes objects that do nothing and don't derive
    // from GtkAccessible. The overrides need a GtkAccessible to get from the object to its box, so
    // they can extend only gail's class.
    if (g_type_is_a(parent, GTK_TYPE_ACCESSIBLE)) {
        // A type name can be registered only once, so the parent found first serves for all boxes.
        static const GType type = make_control_type(parent);
        made = ATK_OBJECT(g_object_new(type, nullptr));
        // Ties the object to its box. Before this, control_of has no widget to start from.
        atk_object_initialize(made, box);
        if (const control_t* const control = control_of(box))
            atk_object_set_role(made, atk_role(control->role()));
    } else {
        made = atk_object_factory_create_accessible(factory, G_OBJECT(box)); // nobody listens
    }
    g_object_set_data_full(G_OBJECT(box), key, made, g_object_unref);
    return made;
}

// The subclass adds no fields, so it takes its sizes from GtkEventBox at run time and replaces a
// single hook.
GType box_type() {
    static const GType type = [] {
        GTypeQuery about;
        g_type_query(GTK_TYPE_EVENT_BOX, &about);
        const GClassInitFunc fill_class = [](gpointer made, gpointer /*data*/) {
            GTK_WIDGET_CLASS(made)->get_accessible = get_accessible;
        };
        return g_type_register_static_simple(GTK_TYPE_EVENT_BOX,
                                             "KelvaneControl",
                                             about.class_size,
                                             fill_class,
                                             about.instance_size,
                                             nullptr,
                                             static_cast<GTypeFlags>(0));
    }();
    return type;
}

// An object without a widget: a notification, or the text in it, which readers look for there.
GType news_type() {
    static const GType type = [] {
        const GClassInitFunc fill_class = [](gpointer made, gpointer /*data*/) {
            AtkObjectClass* const news = ATK_OBJECT_CLASS(made);
            // There is no widget to derive states from, so they are fixed.
            news->ref_state_set = [](AtkObject* /*object*/) {
                AtkStateSet* const states = atk_state_set_new();
                atk_state_set_add_state(states, ATK_STATE_VISIBLE);
                atk_state_set_add_state(states, ATK_STATE_SHOWING);
                return states;
            };
            news->get_n_children = [](AtkObject* object) {
                return g_object_get_data(G_OBJECT(object), "text") ? 1 : 0;
            };
            // The caller gets a reference of its own. Any index but 0, or a missing text, gives
            // null.
            news->ref_child = [](AtkObject* object, gint index) {
                void* const text = g_object_get_data(G_OBJECT(object), "text");
                return index == 0 && text ? ATK_OBJECT(g_object_ref(text)) : nullptr;
            };
        };
        return g_type_register_static_simple(ATK_TYPE_OBJECT,
                                             "KelvaneNews",
                                             sizeof(AtkObjectClass),
                                             fill_class,
                                             sizeof(AtkObject),
                                             nullptr,
                                             static_cast<GTypeFlags>(0));
    }();
    return type;
}

AtkObject* make_news(AtkRole role, AtkObject* parent, const std::string& text) {
    AtkObject* const made = ATK_OBJECT(g_object_new(news_type(), nullptr));
    atk_object_set_role(made, role);
    atk_object_set_name(made, text.c_str());
    atk_object_set_parent(made, parent);
    return made;
}

} // namespace

void announce(const widget_t& where, const string_t& text) {
    constexpr uint32_t reading_s = 60; // they ask for the text once they get to it
    const std::string valid(valid_text(text).view());
    AtkObject* const window = gtk_widget_get_accessible(gtk_widget_get_toplevel(where.gtk()));
    AtkObject* const news = make_news(ATK_ROLE_NOTIFICATION, window, valid);
    // The text must be in place before the state change below, since a reader may look for it as
    // soon as it hears of that.
    g_object_set_data_full(G_OBJECT(news), "text", make_news(ATK_ROLE_LABEL, news, valid), g_object_unref);
    atk_object_notify_state_change(news, ATK_STATE_SHOWING, TRUE);
    const GSourceFunc forget = [](gpointer /*news*/) -> gboolean { return G_SOURCE_REMOVE; };
    g_timeout_add_seconds_full(G_PRIORITY_LOW, reading_s, forget, news, g_object_unref);
}

void announce(const widget_t& news) {
    std::string texts;
    add_texts(news.gtk(), &texts);
    announce(news, string_t(texts));
}

// The box only borrows the control. Like every new widget it comes with a floating reference,
// which the container it is put into takes over.
GtkWidget* make_spoken_box(control_t& control) {
    GtkWidget* const box = GTK_WIDGET(g_object_new(box_type(), nullptr));
    g_object_set_data(G_OBJECT(box), "control", &control);
    return box;
}

// From here on the box offers no action, reports no on state, and a click still queued does
// nothing.
void forget_control(GtkWidget* box) {
    g_object_set_data(G_OBJECT(box), "control", nullptr);
}

// Looks for the stored accessible instead of asking GTK for one, which would create it: where no
// reader has asked, nothing is sent. Once there is one, the control must still be known, so this
// may not follow forget_control.
void tell_spoken_state(GtkWidget* box, bool is_on) {
    const control_t* const control = control_of(box);
    if (void* const accessible = g_object_get_data(G_OBJECT(box), "accessible"))
        atk_object_notify_state_change(ATK_OBJECT(accessible), on_state(control->role()), is_on);
}

} // namespace app
