#pragma once

#include <gtk/gtk.h>

#include <string>
#include <vector>

// For tests only.
namespace app {

// What a screen reader tells of whatever can have the focus in a window: "role 'name' for label checked". Its
// program has to load the bridge first: g_object_set(gtk_settings_get_default(), "gtk-modules", "gail",
// nullptr). The call is for the windows' thread.
inline void list_spoken(AtkObject* object, std::vector<std::string>& all) {
    AtkStateSet* const states = atk_object_ref_state_set(object);
    const AtkRole role = atk_object_get_role(object);
    const bool is_visible = atk_state_set_contains_state(states, ATK_STATE_VISIBLE);
    if (!is_visible)
        return g_object_unref(states);
    if (role == ATK_ROLE_COMBO_BOX ||
        (role != ATK_ROLE_SCROLL_PANE && atk_state_set_contains_state(states, ATK_STATE_FOCUSABLE))) {
        const char* const name = atk_object_get_name(object);
        std::string line = atk_role_get_name(role);
        line += name ? " '" + std::string(name) + "'" : "";
        AtkRelationSet* const relations = atk_object_ref_relation_set(object);
        if (AtkRelation* const label =
                atk_relation_set_get_relation_by_type(relations, ATK_RELATION_LABELLED_BY)) {
            GPtrArray* const targets = atk_relation_get_target(label);
            line += " for " + std::string(atk_object_get_name(ATK_OBJECT(targets->pdata[0])));
        }
        g_object_unref(relations);
        if (atk_state_set_contains_state(states, ATK_STATE_CHECKED))
            line += " checked";
        all.push_back(line);
    }
    g_object_unref(states);
    const int first = role == ATK_ROLE_COMBO_BOX ? 1 : 0; // before it comes the list that drops down
    for (int i = first; i < atk_object_get_n_accessible_children(object); ++i) {
        AtkObject* const child = atk_object_ref_accessible_child(object, i);
        list_spoken(child, all);
        g_object_unref(child);
    }
}
inline std::vector<std::string> spoken(GtkWidget* widget) {
    std::vector<std::string> all;
    list_spoken(gtk_widget_get_accessible(widget), all);
    return all;
}

// The first with this name. It is the caller's, who gives it back.
inline AtkObject* find_spoken(AtkObject* in, const std::string& name) {
    for (int i = 0; i < atk_object_get_n_accessible_children(in); ++i) {
        AtkObject* const child = atk_object_ref_accessible_child(in, i);
        const char* const its_name = atk_object_get_name(child);
        if (its_name && its_name == name)
            return child;
        AtkObject* const found = find_spoken(child, name);
        g_object_unref(child);
        if (found)
            return found;
    }
    return nullptr;
}

// What announce() tells screen readers meanwhile, a line each. For the windows' thread.
struct announcements_t {
    announcements_t() {
        const GSignalEmissionHook hear = [](GSignalInvocationHint* /*hint*/,
                                            guint /*count*/,
                                            const GValue* values,
                                            gpointer self) -> gboolean {
            AtkObject* const object = ATK_OBJECT(g_value_get_object(values));
            if (atk_object_get_role(object) == ATK_ROLE_NOTIFICATION)
                static_cast<announcements_t*>(self)->texts += std::string(atk_object_get_name(object)) + "\n";
            return TRUE;
        };
        g_type_class_ref(ATK_TYPE_OBJECT);
        signal_ = g_signal_lookup("state-change", ATK_TYPE_OBJECT);
        hook_ = g_signal_add_emission_hook(signal_, 0, hear, this, nullptr);
    }
    ~announcements_t() { g_signal_remove_emission_hook(signal_, hook_); }
    announcements_t(const announcements_t&) = delete;
    announcements_t& operator=(const announcements_t&) = delete;

    std::string texts;

private:
    guint signal_;
    gulong hook_;
};

// What they call the widget that has the keyboard. For the windows' thread.
inline std::string spoken_focus() {
    std::string name;
    GList* const windows = gtk_window_list_toplevels();
    for (const GList* each = windows; each; each = each->next) {
        GtkWindow* const window = GTK_WINDOW(each->data);
        GtkWidget* const focus = gtk_window_is_active(window) ? gtk_window_get_focus(window) : nullptr;
        const char* const found = focus ? atk_object_get_name(gtk_widget_get_accessible(focus)) : nullptr;
        name += found ? found : "";
    }
    g_list_free(windows);
    return name;
}

} // namespace app
