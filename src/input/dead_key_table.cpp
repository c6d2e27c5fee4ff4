#include "input/dead_key_table.h"

#include <xkbcommon/xkbcommon-keysyms.h>

#include <algorithm>
#include <string_view>

#include "input/keysyms.h"

namespace app {

struct dead_key_node_t {
    uint32_t after; // the dead key before it; 0 for the first of a sequence
    uint32_t keysym;
    char32_t alone;              // when nothing continues it
    char32_t twice;              // 0 where the same key again doesn't end it
    std::u32string_view letters; // each with what it becomes behind it
};

static constexpr dead_key_node_t nodes[] = {
    {0, XKB_KEY_dead_abovedot, U'˙', U'˙', U" ˙˙˙EĖIİZŻeėiızż"},
    {0, XKB_KEY_dead_abovering, U'˚', U'˚', U" ˚AÅUŮaåuů"},
    {0,
     XKB_KEY_dead_acute,
     U'\'',
     U'´',
     U" ''´´´ΑΆΕΈΗΉΙΊΟΌΥΎΩΏαάεέηήιίοόυύωώAÁCĆEÉIÍLĹNŃOÓRŔSŚUÚYÝZŹaácćeéiílĺnńoórŕsśuúyýzź"},
    {0, XKB_KEY_dead_breve, U'˘', U'˘', U" ˘AĂGĞaăgğ"},
    {0, XKB_KEY_dead_caron, U'ˇ', U'ˇ', U" ˇˇˇCČDĎEĚLĽNŇRŘSŠTŤZŽcčdďeělľnňrřsštťzž"},
    {0, XKB_KEY_dead_cedilla, U'¸', U'¸', U" ¸,¸¸¸CÇGĢKĶLĻNŅRŖSŞcçgģkķlļnņrŗsş-¬"},
    {0, XKB_KEY_dead_circumflex, U'^', U'^', U" ^-¯^^_¯AÂEÊIÎOÔUÛaâeêiîoôuû.·/|0°1¹2²3³"},
    {0, XKB_KEY_dead_diaeresis, U'¨', U'¨', U"\"¨¨¨ΙΪΥΫιϊυϋAÄEËIÏOÖUÜYŸaäeëiïoöuüyÿ \""},
    {0, XKB_KEY_dead_doubleacute, U'˝', U'˝', U" ˝OŐUŰoőuű"},
    {0, XKB_KEY_dead_grave, U'`', U'`', U" ```AÀEÈIÌOÒUÙaàeèiìoòuù"},
    {0, XKB_KEY_dead_macron, U'¯', U'¯', U"¯¯AĀEĒIĪOŌUŪaāeēiīoōuū"},
    {0, XKB_KEY_dead_ogonek, U'˛', U'˛', U" ˛˛˛AĄEĘIĮUŲaąeęiįuų"},
    {0, XKB_KEY_dead_tilde, U'~', U'~', U" ~~~AÃIĨNÑOÕUŨaãiĩnñoõuũ"},
    {XKB_KEY_dead_acute, XKB_KEY_dead_diaeresis, U'΅', 0, U" ΅ιΐυΰ"},
    {XKB_KEY_dead_diaeresis, XKB_KEY_dead_acute, U'΅', 0, U" ΅ιΐυΰ"},
    {0, XKB_KEY_Greek_accentdieresis, U'ΐ', 0, U"ιΐυΰ"},
};

bool dead_key_table_t::is_accent(char32_t character) {
    return character && std::ranges::find(nodes, character, &dead_key_node_t::twice) != std::end(nodes);
}

dead_key_table_t::result_t dead_key_table_t::lookup(uint32_t keysym, uint32_t& character) {
    const dead_key_node_t* const before = pending_;
    for (const dead_key_node_t& node : nodes) {
        const bool continues = before ? node.after == before->keysym && !before->after : !node.after;
        if (node.keysym == keysym && continues) {
            pending_ = &node;
            return dead_key_more;
        }
    }
    if (!before)
        return dead_key_none;

    pending_ = nullptr;
    if (keysym == before->keysym && before->twice) {
        character = before->twice;
        return dead_key_composed;
    }
    const char32_t letter = keysym_character(keysym);
    for (size_t i = 0; letter && i < before->letters.size(); i += 2) {
        if (before->letters[i] == letter) {
            character = before->letters[i + 1];
            return dead_key_composed;
        }
    }
    character = before->alone;
    return dead_key_broken;
}

} // namespace app
