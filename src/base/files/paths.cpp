/*
 * Handles paths as plain texts and expands shell words with the C library's wordexp. Joining,
 * cleaning and cutting don't ask the file system whether a path exists; only the expansion looks
 * there, for wildcards.
 */
#include "base/files/paths.h"

#include <wordexp.h>

#include "base/containers/string_lists.h"

namespace base {

namespace {

string_t expand_word(const string_t& word) {
    std::string escaped;
    for (const char letter : word.view()) { // an apostrophe is one, as in "Anna's"
        // "Anna's" is passed on as "Anna\'s", since a lone apostrophe would be an open quote and
        // an error. A word that starts with a quote keeps its quoting.
        if (letter == '\'' && !word.starts_with("\"") && !word.starts_with("'"))
            escaped += '\\';
        escaped += letter;
    }
    wordexp_t found;
    const int error = wordexp(escaped.c_str(), &found, WRDE_NOCMD);
    string_t expanded = word;
    if (error == 0) {
        expanded.clear();
        for (size_t i = 0; i < found.we_wordc; ++i)
            expanded.append_separated(found.we_wordv[i], " ");
    }
    // When memory runs out, wordexp may leave part of the result allocated.
    if (error == 0 || error == WRDE_NOSPACE)
        wordfree(&found);
    return expanded;
}

} // namespace

string_t path_join(const string_t& base, char_view_t sub, char_view_t name) {
    string_t path = base;
    for (const char_view_t part : {sub, name}) {
        if (!part.empty())
            path += "/" + string_t(part);
    }
    return path;
}

string_t path_append(const string_t& path, char_view_t component) {
    return (path.ends_with("/") ? path : path + "/") + component;
}

string_t path_clean(char_view_t path) {
    string_t cleaned = view_trim(path, "\n\r \"");
    cleaned.replace_char('\\', '/');
    const size_t last = cleaned.view().find_last_not_of('/');
    // Nothing but slashes, or nothing at all: "///" becomes "/", and "" stays "".
    if (last == char_view_t::npos)
        return cleaned.is_empty() ? "" : "/";
    return cleaned.view().substr(0, last + 1);
}

string_t path_file_name(char_view_t path) {
    return path.substr(path.find_last_of("/\\") + 1); // npos + 1 is the start
}

string_t shell_expand_words(char_view_t text) {
    string_array_t words;
    string_split(text, words, ' ', true);
    for (string_t& word : words) {
        // An empty word comes from blanks side by side; left empty, it makes the join put them all
        // back.
        if (!word.is_empty())
            word = expand_word(word);
    }
    return string_join(words, " ");
}

} // namespace base
