#include "input/keyboard_layout.h"

#include <X11/XKBlib.h>

#include <cstdlib>

#include "base/text/tokenizer.h"
#include "input/input_devices.h"

namespace app {

static constexpr char_view_t layout_names = // of the numbers from 1 on
    "ar ar_102 ar_102_azerty ar_us_ibm_238_l as_inscript az_cyrillic az_latin ba be belgian_comma "
    "belgian_fr belgian_period bg bg_latin bg_phonetic bg_phonetic_traditional bg_typewriter bn "
    "bn_inscript bn_inscript_legacy bo_prc bs_cyrillic canadian_ml_standard cs cs_programmers cs_qwerty "
    "da de de_ibm de_swiss deva_inscript dv_phonetic el el_220 el_220_latin el_319 el_319_latin "
    "el_latin el_polytonic en_dvorak en_dvorak_lh en_dvorak_rh en_uk en_uk_ext en_us en_us_intl es "
    "es_variation et fa fi fi_sami fo fr fr_canada fr_canada_legacy fr_swiss ga gd gu ha he "
    "hi_traditional hr hu hu_101 hy_eastern hy_western ig is it it_142 iu_latin iu_naqittaut ja ka "
    "ka_ergonomic ka_qwerty kk kl km kn ko ky_cyrillic latin_america lb lo lt lt_ibm lt_standard lv "
    "lv_qwerty mi mk_fyrom mk_fyrom_standard ml mn_cyrillic mn_script mr mt_47 mt_48 ne nl no no_sami "
    "no_sami_ext or pa pl_programmers pl ps pt pt_br_abnt pt_br_abnt2 ro_legacy ro_programmers "
    "ro_standard ru ru_typewriter sah si si_wij_9 sk sk_qwerty sl sq sr_cyrillic sr_latin st sv sv_sami "
    "sv_sami_ext syc syc_phonetic ta te tg th_kedmanee th_kedmanee_nsl th_pattachote th_pattachote_nsl "
    "tk tn tr_f tr_q tt tv_typewriter ug ug_legacy uk uk_ext ur uz_cyrillic vi wen_ext wen_legacy "
    "wen_standard wo yo zh zh_cl zh_cl_hk zh_cl_mo zh_sg ";

struct layout_numbers_t {
    char_view_t layout;
    char_view_t variants; // each with its number; "*" is any
};

static constexpr layout_numbers_t layout_numbers[] = {
    {"us", ":45 intl:46 dvorak-l:41 dvorak-r:42 dvorak-classic:40 "},
    {"gb", ":43 extd:44 intl:46 dvorak:40 "},
    {"af", ":1 ara:1 ps:111 azerty:3 azerty_digits:4 digits:2 "},
    {"al", "*:126 "},
    {"am", "eastern:67 western:68 "},
    {"az", ":7 cyrillic:6 "},
    {"by", ":9 legacy:9 "},
    {"be", ":10 nodeadkeys:10 sundeadkeys:10 "},
    {"in", "ben:18 ben_probhat:19 guj:60 kan:82 mal:96 ori:107 "},
    {"ba", ":22 "},
    {"bg", ":13 phonetic:15 bas_phonetic:16 "},
    {"ca", ":23 fr-dvorak:55 fr-legacy:56 ike:74 "},
    {"cn", ":160 tib:21 "},
    {"hr", ":64 unicode:64 "},
    {"cz", ":24 qwerty:26 qwerty_bksl:26 dvorak-ucw:25 "},
    {"dk", ":27 nodeadkeys:27 mac:27 mac_nodeadkeys:27 "},
    {"nl", ":103 sundeadkeys:103 std:103 "},
    {"ee", ":49 nodeadkeys:49 "},
    {"ir", "pes_keypad:50 "},
    {"fo", "*:53 "},
    {"fi", ":51 nodeadkeys:51 smi:52 "},
    {"fr", ":54 nodeadkeys:54 sundeadkeys:54 geo:76 "},
    {"gh", "hausa:61 "},
    {"ge", ":76 ergonomic:77 "},
    {"de", ":28 deadacute:28 deadgraveacute:28 nodeadkeys:28 sundeadkeys:28 "},
    {"gr", ":33 nodeadkeys:33 simple:34 extended:36 polytonic:39 "},
    {"hu",
     ":65 standard:65 nodeadkeys:65 101_qwertz_comma_dead:66 101_qwertz_comma_nodead:66 "
     "101_qwertz_dot_dead:66 101_qwertz_dot_nodead:66 101_qwerty_comma_dead:66 "},
    {"is", ":70 Sundeadkeys:70 nodeadkeys:70 "},
    {"it", ":71 nodeadkeys:71 geo:76 "},
    {"jp", ":75 "},
    {"kz", ":79 "},
    {"lt", ":88 std:90 "},
    {"mao", "*:93 "},
    {"mk", "*:94 "},
    {"mn", "*:97 "},
    {"no", ":104 nodeadkeys:104 smi:105 smi_nodeadkeys:105 "},
    {"pl", ":110 "},
    {"pt", ":112 "},
    {"ro", ":115 std:117 "},
    {"ru", ":118 typewriter:119 sah:120 bak:8 "},
    {"rs", ":127 latin:128 "},
    {"si", ":125 "},
    {"sk", ":123 qwerty:124 "},
    {"es", ":47 nodeadkeys:47 deadtilde:47 sundeadkeys:47 "},
    {"se", ":130 nodeadkeys:130 smi:131 "},
    {"ch", ":30 legacy:30 de_nodeadkeys:30 de_sundeadkeys:30 fr:57 fr_nodeadkeys:57 fr_sundeadkeys:57 "},
    {"sy", ":133 syc:133 syc_phonetic:134 "},
    {"tj", ":137 "},
    {"lk", ":135 tam_unicode:135 "},
    {"th", ":138 tis:138 pat:140 "},
    {"tr", ":145 f:144 "},
    {"ua", ":150 "},
    {"vn", "*:154 "},
    {"kr", ":83 "},
    {"ie", ":58 "},
    {"np", "*:102 "},
    {"ng", "igbo:69 yoruba:159 "},
    {"tm", ":142 "},
};

uint32_t xkb_to_keyboard_layout(const xkb_layout_names_t& names) {
    for (const auto& [layout, variants] : layout_numbers) {
        if (names.layout != layout)
            continue;
        const string_t wanted = (variants[0] == '*' ? "*" : names.variant) + ":";
        for (tokenizer_t entries(string_t(variants), " ", true); entries.has_token(); entries.next()) {
            if (entries.token().starts_with(wanted))
                return static_cast<uint32_t>(std::atoi(entries.token().c_str() + wanted.length()));
        }
    }
    return 0;
}

string_t keyboard_layout_name(uint32_t number) {
    tokenizer_t names(string_t(layout_names), " ", true);
    for (uint32_t i = 1; i < number && names.has_token(); ++i)
        names.next();
    return number && names.has_token() ? names.token() : "unknown";
}

std::vector<xkb_layout_names_t> parse_symbols_name(const string_t& name) {
    std::vector<xkb_layout_names_t> layouts;
    bool are_layouts = false; // what stands between "pc" and the keys that all layouts share
    for (tokenizer_t pieces(name, "+", true); pieces.has_token(); pieces.next()) {
        const string_t piece = pieces.token();
        if (piece.starts_with("group") || piece.starts_with("inet") || piece.starts_with("pc")) {
            are_layouts = piece.starts_with("pc");
        } else if (are_layouts) { // "de", "ru:2", "de(nodeadkeys)", "de(nodeadkeys):2"
            tokenizer_t parts(piece, "():", true);
            xkb_layout_names_t& added = layouts.emplace_back();
            added.layout = parts.token();
            if (piece.find("(") != string_t::not_found && parts.next())
                added.variant = parts.token();
        }
    }
    return layouts;
}

keyboard_layout_watch_t::keyboard_layout_watch_t(x_dispatcher_t& x11, keyboard_t keyboard,
                                                 listener_t listener)
    : x11_(x11), keyboard_(keyboard), listener_(std::move(listener)) {
    x11_.send([this] {
        x11_.add_handler(select_xkb_events(x11_), {this, [this](XEvent&) { read(); }});
        read();
    });
}

keyboard_layout_watch_t::~keyboard_layout_watch_t() {
    x11_.remove_handler(select_xkb_events(x11_), this);
}

void keyboard_layout_watch_t::read() {
    Display* const display = x11_.display();
    const unsigned device = keyboard_ == keyboard_t::user ? XkbUseCoreKbd : injected_keyboard(x11_);
    XkbStateRec state{};
    XkbGetState(display, XkbUseCoreKbd, &state);

    uint32_t number = 0;
    if (XkbDescPtr description = XkbAllocKeyboard()) {
        description->dpy = display;
        description->device_spec = static_cast<unsigned short>(device);
        if (XkbGetNames(display, XkbSymbolsNameMask, description) == Success && description->names->symbols) {
            char* const name = XGetAtomName(display, description->names->symbols);
            const auto layouts = parse_symbols_name(name);
            XFree(name);
            if (state.group < layouts.size())
                number = xkb_to_keyboard_layout(layouts[state.group]);
        }
        XkbFreeKeyboard(description, 0, True);
    }
    if (number == number_)
        return;
    number_ = number;
    log_write_l6(log_, "the keyboard layout is %S", keyboard_layout_name(number));
    listener_(number);
}

} // namespace app
