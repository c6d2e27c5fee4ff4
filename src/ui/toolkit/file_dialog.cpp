#include "ui/toolkit/file_dialog.h"

#include "base/text/tokenizer.h"
#include "ui/toolkit/gtk_signals.h"

namespace app {

namespace {

GtkWidget* make_dialog(const file_dialog_style_t& style) {
    return gtk_file_chooser_dialog_new(style.title.c_str(),
                                       nullptr,
                                       style.kind == file_dialog_kind_t::open_folder
                                           ? GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER
                                           : GTK_FILE_CHOOSER_ACTION_OPEN,
                                       style.cancel.c_str(),
                                       GTK_RESPONSE_CANCEL,
                                       style.confirm.c_str(),
                                       GTK_RESPONSE_ACCEPT,
                                       nullptr);
}

} // namespace

class file_dialog_t::open_t : public widget_t {
public:
    open_t(const file_dialog_t& owner, const widget_t& over, const string_t& present)
        : widget_t(make_dialog(owner.style_)), chosen_(owner.chosen_) {
        GtkFileChooser* const dialog = GTK_FILE_CHOOSER(gtk());
        if (const string_t& name = owner.style_.filter; !name.is_empty()) {
            const string_t& pattern = owner.style_.pattern;
            GtkFileFilter* const filter = gtk_file_filter_new();
            gtk_file_filter_set_name(filter, name.c_str());
            if (pattern.is_empty())
                gtk_file_filter_add_pixbuf_formats(filter);
            for (tokenizer_t each(pattern, ";", true); each.has_token(); each.next())
                gtk_file_filter_add_pattern(filter, each.token().c_str());
            gtk_file_chooser_add_filter(dialog, filter);
        }
        if (present.is_empty() || !gtk_file_chooser_set_filename(dialog, present.c_str()))
            gtk_file_chooser_set_current_folder(dialog, g_get_home_dir());
        signals_t(this, dialog)
            .connect<&open_t::on_response>("response")
            .connect<&open_t::on_delete>("delete-event");

        GtkWidget* const window = gtk_widget_get_toplevel(over.gtk());
        gtk_window_set_transient_for(GTK_WINDOW(dialog),
                                     GTK_IS_WINDOW(window) ? GTK_WINDOW(window) : nullptr);
        gtk_window_set_modal(GTK_WINDOW(dialog), TRUE);
        gtk_window_present(GTK_WINDOW(dialog));
    }

private:
    bool on_delete(GdkEvent* /*event*/) { return true; } // this answers, too, and the answer hides it
    void on_response(int answer) {
        set_visible(false);
        gchar* const name =
            answer == GTK_RESPONSE_ACCEPT ? gtk_file_chooser_get_filename(GTK_FILE_CHOOSER(gtk())) : nullptr;
        if (!name)
            return;
        const string_t path(name);
        g_free(name);
        call_handler(chosen_, path);
    }

    const callable_t<void(const string_t&)> chosen_;
};

file_dialog_t::file_dialog_t(file_dialog_style_t style, callable_t<void(const string_t&)> chosen)
    : style_(std::move(style)), chosen_(std::move(chosen)) {}
file_dialog_t::~file_dialog_t() = default;

void file_dialog_t::show(const widget_t& over, const string_t& present) {
    open_ = std::make_unique<open_t>(*this, over, present);
}

} // namespace app
