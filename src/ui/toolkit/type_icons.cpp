/*
 * Finds the desktop's picture for a type of file and keeps it for the next call. The public
 * functions choose a type and pass it to icon_of(), which asks the theme through find(), falls
 * back to plain text and then to a drawing, and fades hidden entries. The store has no lock, so
 * calls must not overlap.
 */
#include "ui/toolkit/type_icons.h"

#include <gtk/gtk.h>

#include <cstring>
#include <map>
#include <tuple>

#include "ui/toolkit/drawing.h"
#include "ui/toolkit/scale.h"

namespace app {

namespace {

constexpr const char* folder_type = "inode/directory";
constexpr const char* text_type = "text/plain";

// The side is in real pixels. Gives an unset picture where the theme has nothing or the file can't
// be loaded.
picture_t find(const char* type, int32_t side) {
    GIcon* const icon = g_content_type_get_icon(type);
    GtkIconInfo* const info =
        gtk_icon_theme_lookup_by_gicon(gtk_icon_theme_get_default(), icon, side, GTK_ICON_LOOKUP_USE_BUILTIN);
    g_object_unref(icon);
    if (!info)
        return {};
    // GTK's built-in ones have no file.
    const char* const file = gtk_icon_info_get_filename(info);
    GdkPixbuf* const built_in = gtk_icon_info_get_builtin_pixbuf(info);
    // The picture takes over one reference. A loaded pixbuf comes with its own, but the built-in
    // one belongs to info and needs another. File name and pixbuf are valid only until info is
    // freed.
    const picture_t picture(file       ? gdk_pixbuf_new_from_file_at_size(file, side, side, nullptr)
                            : built_in ? GDK_PIXBUF(g_object_ref(built_in))
                                       : nullptr);
    gtk_icon_info_free(info);
    return picture;
}

picture_t half_transparent(const picture_t& picture) {
    const auto [width, height] = picture.size();
    GdkPixbuf* const pixbuf = gdk_pixbuf_new(GDK_COLORSPACE_RGB, TRUE, 8, width, height);
    // A new pixbuf holds arbitrary bytes, so it is cleared before anything is blended in.
    gdk_pixbuf_fill(pixbuf, 0);
    gdk_pixbuf_composite(picture.pixbuf(), pixbuf, 0, 0, width, height, 0, 0, 1, 1, GDK_INTERP_NEAREST, 127);
    return picture_t(pixbuf);
}

// A look-up takes a tenth of a millisecond, and each row of a folder asks again and again.
picture_t icon_of(const char* type, bool is_hidden, int32_t size) {
    static std::map<std::tuple<std::string, bool, int32_t>, picture_t> known;
    const auto [place, is_new] = known.try_emplace({type, is_hidden, size});
    picture_t& picture = place->second;
    if (!is_new)
        return picture;
    picture = find(type, scaled(size));
    if (!picture.is_set())
        picture = find(text_type, scaled(size));
    if (!picture.is_set())
        picture = to_picture({std::strcmp(type, folder_type) ? "file" : "folder", size});
    // Comes last, so that it applies to a fallback, too, and the stored picture is finished.
    if (is_hidden)
        picture = half_transparent(picture);
    return picture;
}

} // namespace

picture_t file_type_icon(const peer::file_info_t& entry, int32_t size) {
    if (entry.is_folder())
        return icon_of(folder_type, entry.is_hidden(), size);
    const std::string name(entry.name());
    // Without data GLib judges by the name alone, so no file is read.
    gchar* const guessed = g_content_type_guess(name.c_str(), nullptr, 0, nullptr);
    const std::string type = guessed ? guessed : "";
    g_free(guessed);
    // A backup such as "notes.txt~" counts as trash. "user-trash" is the name of an icon rather
    // than a type, but GLib derives icon names from what it gets.
    return icon_of(type.empty() || type == "application/octet-stream" ? text_type
                   : type == "application/x-trash"                    ? "user-trash"
                                                                      : type.c_str(),
                   entry.is_hidden(),
                   size);
}

picture_t folder_icon(int32_t size) {
    return icon_of(folder_type, false, size);
}

picture_t text_file_icon(int32_t size) {
    return icon_of(text_type, false, size);
}

} // namespace app
