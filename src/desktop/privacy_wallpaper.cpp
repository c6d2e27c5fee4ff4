/*
 * Swaps the desktop's background in GSettings for a plain colour or a picture, and puts the user's
 * values back afterwards. Changed settings and set_seen() are posted to one thread, where apply()
 * picks replace() or restore(). replace() touches the desktop only once the user's values are in a
 * key file and this process holds its lock; restore() writes them back, deletes the file and lets
 * go of the lock. A file that nobody has locked is a leftover, which rescue_wallpaper() handles in
 * the same way.
 */
#include "desktop/privacy_wallpaper.h"

#include <fcntl.h>
#include <gio/gio.h>
#include <sys/file.h>
#include <unistd.h>

#include <memory>
#include <optional>

#include "base/files/directories.h"
#include "base/files/file_update.h"
#include "desktop/desktop_kind.h"
#include "desktop/settings_schema.h"

namespace app {

namespace {

// Other values of the setting, such as 0, leave the user's background alone.
enum mode_t : uint32_t { plain_color = 1, picture };

// Frees what GLib hands over with the function it demands; a null pointer is never passed to that
// function.
template <class T, auto Free>
using owned_t = std::unique_ptr<T, decltype([](T* object) { Free(object); })>;
using text_t = owned_t<char, g_free>;

string_t saved_path() {
    return user_config_path("wallpaper.conf");
}

// What a desktop shows behind its windows.
class background_t {
public:
    // None where the schema isn't installed.
    static std::optional<background_t> open(const char* schema) {
        // GLib ends the process when settings are opened for a schema that isn't installed, so it
        // is looked up first.
        settings_schema_t found = find_settings_schema(schema);
        if (!found)
            return {};
        return background_t(std::move(found));
    }
    static std::optional<background_t> of_desktop() {
        const char* const schema = schema_of_desktop();
        return schema ? open(schema) : std::nullopt;
    }
    static const char* schema_of_desktop() { // null where it isn't known
        switch (detect_desktop_environment()) {
        case desktop_kind_t::mate:
            return "org.mate.background";
        case desktop_kind_t::gnome:
        case desktop_kind_t::gnome_deprecated:
        case desktop_kind_t::unity:
            return "org.gnome.desktop.background";
        case desktop_kind_t::cinnamon:
            return "org.cinnamon.desktop.background";
        default:
            return nullptr;
        }
    }

    // GLib also ends the process for a key that the schema lacks. As desktops differ in their
    // keys, get() gives an empty text for such a key and set() does nothing, so callers can name
    // the keys of all desktops.
    string_t get(const char* key) const {
        return has(key) ? string_t(text_t(g_settings_get_string(settings_.get(), key)).get()) : string_t();
    }
    void set(const char* key, const string_t& value) const {
        if (has(key))
            g_settings_set_string(settings_.get(), key, value.c_str());
    }
    void set_picture(const string_t& path) const {
        set("picture-filename", path);
        string_t address = path;
        if (!path.is_empty()) {
            address = "file://";
            for (const char c : char_view_t(path))
                address += c == '%' ? "%25" : c == '#' ? "%23" : string_t(char_view_t(&c, 1));
        }
        set("picture-uri", address);
        set("picture-uri-dark", address); // counts while the desktop has its dark style
    }

    // Each key that replace() can change must be in this list, as only these are saved and put
    // back.
    static constexpr const char* keys[] = {"color-shading-type",
                                           "picture-filename",
                                           "picture-uri",
                                           "picture-uri-dark",
                                           "picture-options",
                                           "primary-color",
                                           "secondary-color"};

    // The group is named after the schema, so that restore_saved() finds the right one even if
    // another desktop runs by then.
    string_t to_text() const {
        const owned_t<GKeyFile, g_key_file_free> file(g_key_file_new());
        for (const char* const key : keys) {
            if (has(key))
                g_key_file_set_string(file.get(), id(), key, get(key).c_str());
        }
        return text_t(g_key_file_to_data(file.get(), nullptr, nullptr)).get();
    }

private:
    explicit background_t(settings_schema_t schema)
        : schema_(std::move(schema)), settings_(g_settings_new_full(schema_.get(), nullptr, nullptr)) {}
    const char* id() const { return g_settings_schema_get_id(schema_.get()); }
    bool has(const char* key) const { return g_settings_schema_has_key(schema_.get(), key); }

    settings_schema_t schema_;
    owned_t<GSettings, g_object_unref> settings_;
};

// None while another process holds it, or where there is none.
fd_handle_t lock_saved() {
    // Without O_CREAT a missing file gives an invalid handle. O_CLOEXEC matters for the lock: a
    // program started meanwhile would inherit the handle and keep the lock after this process has
    // gone.
    fd_handle_t file(open(saved_path().c_str(), O_RDWR | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC));
    // The lock belongs to this one opening of the file, so a second attempt fails within the same
    // process too. That is why rescue_wallpaper() leaves a replacement alone that is still in use.
    if (file.is_valid() && flock(file.fd(), LOCK_EX | LOCK_NB) != 0)
        return fd_handle_t();
    return file;
}

// With the lock.
void restore_saved() {
    string_t text;
    const owned_t<GKeyFile, g_key_file_free> file(g_key_file_new());
    if (file_read_text(saved_path(), text) == io_ok &&
        g_key_file_load_from_data(file.get(), text.c_str(), text.length(), G_KEY_FILE_NONE, nullptr)) {
        const text_t schema(g_key_file_get_start_group(file.get()));
        const auto background = schema ? background_t::open(schema.get()) : std::nullopt;
        for (const char* const key : background_t::keys) {
            // Null where the schema is gone or the file lacks the key; such a key keeps its
            // present value.
            const text_t value(background ? g_key_file_get_string(file.get(), schema.get(), key, nullptr)
                                          : nullptr);
            if (value)
                background->set(key, value.get());
        }
        g_settings_sync(); // a process that ends at once would take them along
    }
    // Deleted even if it couldn't be read, and while the lock is still held, so that no other
    // process can take it for a leftover and restore it again.
    unlink(saved_path().c_str());
}

} // namespace

void rescue_wallpaper() {
    if (const fd_handle_t saved = lock_saved(); saved.is_valid())
        restore_saved();
}

privacy_wallpaper_t::privacy_wallpaper_t(config_store_t& settings, dispatcher_t& ui)
    : ui_(ui), mode_(settings, layer_id_t::none, "kl.privacy.wallpaper.mode",
                     [this] {
                         ui_.post({this, &privacy_wallpaper_t::apply});
                     }),
      color_(settings, layer_id_t::none, "kl.privacy.wallpaper.color",
             [this] {
                 ui_.post({this, &privacy_wallpaper_t::apply});
             }),
      path_(settings, layer_id_t::none, "kl.privacy.wallpaper.path", [this] {
          ui_.post({this, &privacy_wallpaper_t::apply});
      }) {
    ui_.open();
    // Queued before a caller can use set_seen(), so a leftover is put back before the first
    // replacement.
    ui_.post(rescue_wallpaper);
}

privacy_wallpaper_t::~privacy_wallpaper_t() {
    // Waits until the user has his background again, since restore() needs the members that are
    // about to go.
    ui_.send({this, &privacy_wallpaper_t::restore});
    ui_.close();
}

// An empty path stands for the user's own picture.
bool privacy_wallpaper_t::is_wanted() const {
    return mode_.get() == plain_color || (mode_.get() == picture && !path_.get().is_empty());
}

// Reads none of the desktop's own settings, so it can answer on the caller's thread.
bool privacy_wallpaper_t::will_change() const {
    return is_wanted() && background_t::schema_of_desktop();
}

void privacy_wallpaper_t::set_seen(bool on) {
    // is_seen_ is changed and read only on that thread and needs no lock.
    ui_.post([this, on] {
        is_seen_ = on;
        apply();
    });
}

// Runs after every change, so both ways must bear repetition: replace() saves only the first time,
// and restore() returns at once if nothing is saved.
void privacy_wallpaper_t::apply() {
    if (is_seen_ && is_wanted())
        replace();
    else
        restore();
}

void privacy_wallpaper_t::replace() {
    const auto background = background_t::of_desktop();
    if (!background)
        return log_write_l6(log_, "this desktop's background isn't known");
    // Only before the first change: later, after a new colour for instance, the desktop holds our
    // values, which must not be saved as the user's.
    if (!saved_.is_valid()) {
        // What a killed process has left there is still what the user had.
        const fs_error_t error = file_update(saved_path(), 0600, [&](const string_t& before) {
            return before.is_empty() ? background->to_text() : before;
        });
        if (error == io_ok)
            saved_ = lock_saved();
        // Also reached if another process holds the lock; the desktop hasn't been touched yet.
        if (!saved_.is_valid())
            return log_write_l4(log_, "the user's own can't be saved, and stays");
    }
    if (mode_.get() == plain_color) {
        // "#336699FF" becomes "#336699".
        const string_t color = color_.get().to_string().substr(0, 7); // without its opacity
        background->set("color-shading-type", "solid");
        background->set_picture({});
        background->set("primary-color", color);
        background->set("secondary-color", color);
    } else {
        background->set_picture(path_.get());
        if (background->get("picture-options") == "none") // the user has a plain colour
            background->set("picture-options", "zoom");
    }
    g_settings_sync();
}

void privacy_wallpaper_t::restore() {
    // Nothing was replaced, so whatever the user has chosen meanwhile stays.
    if (!saved_.is_valid())
        return;
    restore_saved();
    // Gives up the lock, which restore_saved() needed until now.
    saved_.close();
}

} // namespace app
