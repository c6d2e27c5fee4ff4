#include "ui/settings/about_page.h"

#include "base/files/directories.h"
#include "base/system/version.h"
#include "desktop/open.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr color_t brand_red = rgb(251, 64, 55);
constexpr int32_t width = 550;
constexpr uint32_t group_size = 4, revision_size = 8;

std::unique_ptr<text_link_t> web_link(const char* text, const char* address) {
    return link(tr(text), [address] { open_link(translations().translate_key_hashed(address)); });
}

// "Fingerprint:", and below it the number in groups.
string_t fingerprint_text(const string_t& fingerprint) {
    string_t text = tr("kl.about.security.fingerprint");
    if (text.ends_with("%s"))
        text = text.view().substr(0, text.length() - 2);
    for (uint32_t i = 0; i < fingerprint.length(); ++i) {
        if (i % group_size == 0)
            text.append(i == 0 ? '\n' : ' ');
        text.append(fingerprint.view()[i]);
    }
    return text;
}

} // namespace

about_page_t::about_page_t(const settings_place_t& place) : settings_page_t(place) {
    const version_t& version = program_version();
    auto numbers = column({.spacing = 10}, label(tr("kl.about.ver.prog") + " " + version.to_string()));
    if (version.revision && *version.revision)
        numbers->add(label(tr("kl.about.ver.commit") + " " +
                           string_t(char_view_t(version.revision).substr(0, revision_size))));
    numbers->add(aligned(0, 0, web_link("kl.about.ver.privacy", "kl.about.ver.privacy.href")));

    add(aligned(0,
                0,
                row({.spacing = 10, .border = 15, .size = {width, -1}, .panel = {.background = brand_red}},
                    image({"logo", 48}),
                    label("Kelvane", {.font = "DejaVu Sans bold 22", .color = white}))),
        section(tr("kl.about.ver.title"), std::move(numbers)),
        section(tr("kl.about.support.title"),
                aligned(0, 0, web_link("kl.about.support.web", "kl.about.support.web.href")),
                aligned(0, 0, link(tr("kl.about.support.send"), [] { open_path(user_config_path("")); })),
                aligned(0, 0, link(tr("kl.about.support.connection_trace"), [] {
                            open_path(system_config_path("connection_trace.txt"));
                        }))));
    if (const string_t fingerprint = place.settings.read_text("kl.vorlix.fpr"); !fingerprint.is_empty())
        add(section(tr("kl.about.security.title"),
                    label(fingerprint_text(fingerprint), {.font = "DejaVu Sans Light 10", .wraps = true})));
    add(section(tr("kl.about.ver.message"), aligned(0, 0, link(tr("kl.about.ver.components"), [this] {
                                                        this->place().main_window->show_page(
                                                            main_page_kind_t::licences);
                                                    }))));
}

} // namespace app
