/*
 * Joins the desktop's clipboard, reached through GTK and X11, with the listeners of this process.
 * A change of owner starts a short wait, after which the owner is asked step by step for its
 * forms, the origin and one content, which the listeners then get. The other way, put() makes an
 * offer, and the bytes go out when a program asks for them. Both ways share held_, the id of what
 * the clipboard is known to hold, so that a copy isn't offered again where it already is. A newer
 * change or offer drops the read in progress.
 */
#include "ui/toolkit/desktop_clipboard.h"

#include <gdk/gdkx.h>
#include <gtk/gtk.h>

#include <algorithm>
#include <cstring>

#include "base/errors/call_logged.h"
#include "base/text/utf8.h"

namespace app {

namespace {

constexpr uint32_t quiet_ms = 25;     // programs often copy in several steps
constexpr uint32_t patience_ms = 500; // then what comes from elsewhere needn't wait for it any more
constexpr size_t max_reads = 16;      // so many programs may hang

constexpr const char* origin_form = "application/x-kelvane-origin";
constexpr const char* file_form = "text/uri-list";
constexpr const char* copied_files_form = "x-special/gnome-copied-files"; // some file managers know only that
constexpr const char* file_forms[] = {file_form, copied_files_form};
constexpr const char* picture_form = "image/png";
constexpr const char* text_forms[] = {"UTF8_STRING", "text/plain;charset=utf-8", "STRING"};

GtkClipboard* clipboard() {
    return gtk_clipboard_get(GDK_SELECTION_CLIPBOARD);
}

std::vector<std::string> form_names(std::span<const uint8_t> atoms) {
    std::vector<std::string> names;
    // Xlib hands over 32-bit items as an array of long, so on 64-bit Linux 24 bytes are three
    // atoms, not six. A rest shorter than one long is left out, and memcpy doesn't need the bytes
    // to be aligned.
    for (; atoms.size() >= sizeof(long); atoms = atoms.subspan(sizeof(long))) {
        unsigned long number = 0;
        std::memcpy(&number, atoms.data(), sizeof(number));
        if (char* const name = gdk_atom_name(gdk_x11_xatom_to_atom(number))) {
            names.emplace_back(name);
            g_free(name);
        }
    }
    return names;
}

// Somebody may have taken the clipboard from an older offer of ours. GTK hasn't seen that event yet, and
// would take it for the loss of the new one.
void forget_older_losses() {
    // GDK answers null when the owner is no window of this process. Then the waiting event tells
    // of a real loss, and has to stay in the queue for GTK.
    if (!gdk_selection_owner_get(GDK_SELECTION_CLIPBOARD)) // this one is lost, too
        return;
    const auto is_loss = [](Display*, XEvent* event, XPointer selection) -> Bool {
        return event->type == SelectionClear &&
               event->xselectionclear.selection == *reinterpret_cast<const Atom*>(selection);
    };
    Atom selection = gdk_x11_atom_to_xatom(GDK_SELECTION_CLIPBOARD);
    XEvent event;
    // The call itself takes a matching event out of the queue, doesn't wait for more, and leaves
    // the others in their order; so the body is empty.
    while (XCheckIfEvent(GDK_DISPLAY_XDISPLAY(gdk_display_get_default()),
                         &event,
                         is_loss,
                         reinterpret_cast<XPointer>(&selection))) {
    }
}

bool has_files(std::span<const uint8_t> uris) {
    const char_view_t text = text_of(uris);
    return text.starts_with("file://") || text.find("\nfile://") != char_view_t::npos;
}

// "copy", then the same without a line's end behind the last one.
std::string copied_files_text(char_view_t uris) {
    std::string text = "copy\n" + std::string(uris);
    std::erase(text, '\r');
    while (text.ends_with('\n'))
        text.pop_back();
    return text;
}

std::string utf8_from_latin1(char_view_t text) {
    std::string result;
    // A Latin-1 byte is its own code point: 0xE9 becomes U+00E9, two bytes in UTF-8. Without the
    // cast a signed char would be negative here.
    for (const char c : text)
        utf8_append(result, static_cast<uint8_t>(c));
    return result;
}

} // namespace

bool desktop_clipboard_t::is_available() {
    return gdk_display_get_default() != nullptr;
}

desktop_clipboard_t::~desktop_clipboard_t() {
    if (signal_)
        g_signal_handler_disconnect(clipboard(), signal_);
}

void desktop_clipboard_t::add(listener_t& listener) {
    listeners_.push_back(&listener);
    if (signal_)
        return;
    const auto changed = +[](GtkClipboard*, GdkEvent*, gpointer self) {
        static const log_source_t log("clipboard");
        call_logged(log, [&] { static_cast<desktop_clipboard_t*>(self)->on_owner_change(); });
    };
    signal_ = g_signal_connect(clipboard(), "owner-change", G_CALLBACK(changed), this);
}

void desktop_clipboard_t::remove(listener_t& listener) {
    std::erase(listeners_, &listener);
    if (!listeners_.empty() || !signal_)
        return;
    // The zero keeps the destructor from disconnecting a second time, and lets the next add()
    // connect again.
    g_signal_handler_disconnect(clipboard(), std::exchange(signal_, 0));
    drop_read();
    is_awaited_ = false;
    held_ = {}; // from now on nobody looks
}

// --- What is copied here

// GTK may not know yet that somebody else has taken it.
bool desktop_clipboard_t::has_offer() const {
    return !offered_.expired() && gdk_selection_owner_get(GDK_SELECTION_CLIPBOARD);
}

void desktop_clipboard_t::on_owner_change() {
    // Our own put() changes the owner, too. Going on here would erase the held_ it has set and
    // read our own offer back.
    if (has_offer())
        return;
    drop_read();
    ++changes_;
    held_ = {};
    is_awaited_ = true;
    // Goes through a copy of the list, since a listener may add or remove one while it is called.
    for (listener_t* const listener : std::vector(listeners_))
        listener->on_change();
    quiet_.start(quiet_ms);
}

void desktop_clipboard_t::drop_read() { // an answer to an older change doesn't count, however late it comes
    quiet_.stop();
    patience_.stop();
    if (!reads_.empty())
        reads_.back()->drop();
}

void desktop_clipboard_t::read() {
    quiet_.stop();
    // When this runs out, tell() reports an empty copy, but the read isn't dropped: if its answer
    // comes later, the listeners are told again, unless another change or offer has come between.
    patience_.start(patience_ms);
    // Dropped reads stay in the list until they are over. If 16 are left, the oldest goes, so the
    // list never grows beyond that.
    std::erase_if(reads_, [](const auto& read) { return read->is_over(); });
    if (reads_.size() == max_reads)
        reads_.erase(reads_.begin());
    reads_.push_back(std::make_unique<selection_read_t>(peer::clipboard_payload_t::max_size));
    origin_.clear();
    reads_.back()->ask("TARGETS", [this](const blob_t& atoms) {
        const std::vector<std::string> forms = form_names(atoms);
        if (std::ranges::find(forms, origin_form) == forms.end())
            return read_content(forms);
        reads_.back()->ask(origin_form, [this, forms](const blob_t& origin) {
            origin_ = text_of(origin);
            read_content(forms);
        });
    });
}

// Tries one form at a time, files first, since a file manager may offer their names as a text as
// well. If a list turns out to hold no files, this calls itself with that form taken out, at most
// once for each of the two, and then comes to text and picture.
void desktop_clipboard_t::read_content(const std::vector<std::string>& forms) {
    const auto has = [&](const char* form) { return std::ranges::find(forms, form) != forms.end(); };
    const auto form = std::ranges::find_if(file_forms, has);
    if (form != std::end(file_forms)) {
        auto others = forms;
        std::erase(others, *form);
        return reads_.back()->ask(*form, [this, others](const blob_t& uris) {
            if (has_files(uris))
                tell(copied_t(copied_t::files, uris, origin_));
            else
                read_content(others);
        });
    }
    const auto text = std::ranges::find_if(text_forms, has);
    if (text != std::end(text_forms))
        return reads_.back()->ask(*text, [this, is_latin1 = *text == text_forms[2]](const blob_t& found) {
            blob_t plain = found;
            while (text_of(plain).ends_with('\0')) // some programs count it
                plain.truncate(plain.size() - 1);
            if (plain.is_empty())
                return tell({});
            if (is_latin1)
                plain = blob_t(bytes_of(utf8_from_latin1(text_of(plain))));
            tell(copied_t(copied_t::text, plain, origin_));
        });
    if (!has(picture_form))
        return tell({});
    reads_.back()->ask(picture_form, [this](const blob_t& found) {
        tell(found.is_set() ? copied_t(copied_t::picture, found, origin_) : copied_t());
    });
}

void desktop_clipboard_t::tell(const copied_t& copied) {
    patience_.stop();
    // Set before the listeners are called, so that a put() of the same copy from one of them
    // returns at once.
    held_ = copied.id;
    notify(copied);
}

void desktop_clipboard_t::notify(const copied_t& copied) {
    is_awaited_ = false;
    for (listener_t* const listener : std::vector(listeners_))
        listener->on_copied(copied);
}

// --- What comes from elsewhere

void desktop_clipboard_t::put(const copied_t& copied) {
    if (copied.id == held_)
        return;
    using offered_t = std::shared_ptr<const copied_t>;
    GtkTargetList* const list = gtk_target_list_new(nullptr, 0);
    enum { content, origin, copied_files };
    const auto add = [&](const char* form, guint number) {
        gtk_target_list_add(list, gdk_atom_intern_static_string(form), 0, number);
    };
    if (copied.kind == copied_t::picture) {
        add(picture_form, content);
    } else if (copied.kind == copied_t::files) {
        add(file_form, content);
        add(copied_files_form, copied_files);
    } else {
        gtk_target_list_add_text_targets(list, content);
    }
    add(origin_form, origin);
    gint count = 0;
    GtkTargetEntry* const targets = gtk_target_table_new_from_list(list, &count);

    const auto give = [](GtkClipboard*, GtkSelectionData* answer, guint form, gpointer data) {
        const copied_t& given = **static_cast<offered_t*>(data);
        const char_view_t bytes = text_of(given.bytes);
        const auto set = [&](char_view_t text) {
            gtk_selection_data_set(answer,
                                   gtk_selection_data_get_target(answer),
                                   8,
                                   reinterpret_cast<const guchar*>(text.data()),
                                   static_cast<gint>(text.size()));
        };
        if (form == origin)
            set(given.origin);
        else if (form == copied_files)
            set(copied_files_text(bytes));
        else if (given.kind == copied_t::text)
            gtk_selection_data_set_text(answer, bytes.data(), static_cast<gint>(bytes.size()));
        else
            set(bytes);
    };
    const auto forget = [](GtkClipboard*, gpointer data) { delete static_cast<offered_t*>(data); };

    // GTK keeps this pointer and gives it back to forget, which deletes it; only then does
    // offered_ expire. If the offer fails, GTK ignores the callbacks, and the unique_ptr still
    // owns it.
    auto offered = std::make_unique<offered_t>(std::make_shared<copied_t>(copied));
    const std::weak_ptr<const copied_t> known = *offered;
    if (gtk_clipboard_set_with_data(
            clipboard(), targets, static_cast<guint>(count), give, forget, offered.get())) {
        offered.release();
        forget_older_losses();
        gtk_clipboard_set_can_store(clipboard(), nullptr, 0); // it outlives this process
        offered_ = known;
        held_ = copied.id;
        ++changes_;
        drop_read();
        for (listener_t* const listener : std::vector(listeners_))
            listener->on_put(copied);
    }
    gtk_target_table_free(targets, count);
    gtk_target_list_unref(list);
    // notify() rather than tell(), which would overwrite held_ with the id of an empty copy.
    if (is_awaited_) // what was copied here is gone before anybody has read it
        notify({});
}

// Whoever sees this computer in two windows brings each copy by both, and goes on in one when he closes the
// other.
void desktop_clipboard_t::clear(const copied_t::id_t& id) {
    // remove() resets held_ while the offer may live on, so the offer's own id is looked at as
    // well.
    const bool is_there = held_ == id || (has_offer() && offered_.lock()->id == id);
    const auto has_brought = [&](const listener_t* session) { return session->has_brought(id); };
    if (is_there && std::ranges::none_of(listeners_, has_brought))
        put(copied_t(copied_t::text, blob_alloc(0)));
}

} // namespace app
