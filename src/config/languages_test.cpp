// What can be wrong with a translation for whoever doesn't know the language.

#include <gtest/gtest.h>
#include <iconv.h>

#include <map>
#include <regex>
#include <set>
#include <sstream>

#include "base/text/utf8.h"
#include "config/resources.h"
#include "config/test_code.h"
#include "config/translations.h"

namespace base {
namespace {

using texts_t = std::vector<std::pair<std::string, std::string>>;

texts_t texts_of(const char* language) {
    texts_t texts;
    std::istringstream lines{std::string(embedded_resource(string_format("translations/%s.txt", language)))};
    for (std::string line; std::getline(lines, line);) {
        const size_t equals = line.find('=');
        EXPECT_NE(equals, std::string::npos) << language << ": " << line;
        texts.emplace_back(line.substr(0, equals),
                           equals == std::string::npos ? "" : line.substr(equals + 1));
    }
    return texts;
}

std::vector<std::string> found(const std::string& text, const std::regex& expression) {
    return {std::sregex_token_iterator(text.begin(), text.end(), expression), {}};
}

// Placeholders go by their place.
const std::regex mark(R"(%[-0-9.]*[a-zA-Z%]|\\n)");
const std::regex word("[A-Za-z]+");

std::set<std::string> words(const std::string& text) {
    const auto all = found(std::regex_replace(text, mark, " "), word);
    return {all.begin(), all.end()};
}

constexpr uint32_t latin = 1, greek = 2, cyrillic = 4, chinese = 8, kana = 16, hangul = 32;
uint32_t script(char32_t c) {
    const auto is_in = [c](char32_t first, char32_t last) { return c >= first && c <= last; };
    return is_in('A', 'Z') || is_in('a', 'z') || is_in(0xC0, 0x24F) ? latin
           : is_in(0x370, 0x3FF)                                    ? greek
           : is_in(0x400, 0x52F)                                    ? cyrillic
           : is_in(0x4E00, 0x9FFF)                                  ? chinese
           : is_in(0x3041, 0x30FF) && c != U'・'                    ? kana
           : is_in(0x1100, 0x11FF) || is_in(0xAC00, 0xD7AF)         ? hangul
                                                                    : 0;
}
uint32_t scripts_of(const std::string& language) {
    const std::map<std::string, uint32_t> others = {{"el", greek},
                                                    {"bg", cyrillic},
                                                    {"ru", cyrillic},
                                                    {"uk", cyrillic},
                                                    {"zh", chinese},
                                                    {"zh-cl", chinese},
                                                    {"ja", chinese | kana},
                                                    {"ko", hangul}};
    const auto other = others.find(language);
    return other == others.end() ? latin : other->second;
}

// Names stay as they are, whatever the script.
std::string letters_of_others(const std::string& text, const std::string& english, uint32_t scripts) {
    std::string others;
    for (size_t at = 0; at < text.size();) {
        const size_t start = at;
        const uint32_t its = script(utf8_decode(text, at));
        if (its && !(its & (scripts | latin)))
            others += text.substr(start, at - start);
    }
    if (!(scripts & latin)) {
        std::set<std::string> names = words(english);
        names.insert({"ID", "OS", "Windows"}); // where the English text has "IDs" and the like
        for (const std::string& latin_word : words(text)) {
            if (latin_word.size() > 1 && !names.contains(latin_word))
                others += latin_word + " ";
        }
    }
    return others;
}

bool fits_into(const char* encoding, std::string text) {
    iconv_t converter = iconv_open(encoding, "UTF-8");
    std::string converted(text.size() * 2, 0);
    char *from = text.data(), *to = converted.data();
    size_t from_size = text.size(), to_size = converted.size();
    const bool is_done = iconv(converter, &from, &from_size, &to, &to_size) != static_cast<size_t>(-1);
    iconv_close(converter);
    return is_done;
}

class translated_texts : public testing::TestWithParam<language_t> {};

TEST_P(translated_texts, say_what_the_english_texts_say) {
    const std::string language = GetParam().code;
    const texts_t all = texts_of("en");
    std::map<std::string, std::string> english(all.begin(), all.end());
    EXPECT_EQ(english.size(), all.size());
    std::set<std::string> known;
    for (const auto& [key, text] : texts_of(language.c_str())) {
        SCOPED_TRACE(language + ", " + key + ": " + text);
        EXPECT_TRUE(known.insert(key).second) << "stands there twice";
        ASSERT_TRUE(english.contains(key)) << "is unknown";
        const std::string& original = english[key];
        EXPECT_EQ(found(text, mark), found(original, mark));
        if (language == "en")
            continue;
        EXPECT_EQ(text.empty(), original.empty());
        EXPECT_FALSE(text.starts_with(' ') || text.ends_with(' '));
        EXPECT_TRUE(text != original || words(original).size() <= 4) << "is English";
        EXPECT_EQ(letters_of_others(text, original, scripts_of(language)), "");
        // Which tells the two apart
        EXPECT_TRUE(language != "zh" || fits_into("GB2312", text));
        EXPECT_TRUE(language != "zh-cl" || fits_into("BIG5", text));
    }
    std::string missing;
    if (!known.empty()) {
        for (const auto& [key, text] : all)
            missing += known.contains(key) || text.empty() ? "" : " " + key;
    }
    if (!missing.empty())
        std::printf("These texts of %s are English until somebody translates them:%s\n",
                    language.c_str(),
                    missing.c_str());
}

// A text that no window shows is work for 28 translators. Its key may be put together at run time.
TEST(english_texts, are_used) {
    const std::set<std::string> unused = {
        "kl.abook.dlg.delete",
        "kl.dlg.remote_function_not_supported.msg",
    };
    const std::regex key(R"re("(kl\.[^"%]+)(%|"))re");
    std::set<std::string> used, beginnings;
    const std::string code = program_code();
    for (std::sregex_iterator at(code.begin(), code.end(), key), end; at != end; ++at)
        ((*at)[2] == "%" ? beginnings : used).insert((*at)[1]);
    for (const auto& [name, text] : texts_of("en")) {
        const bool is_put_together = std::ranges::any_of(
            beginnings, [&name = name](const std::string& beginning) { return name.starts_with(beginning); });
        EXPECT_TRUE(used.contains(name) || is_put_together || unused.contains(name))
            << "No window shows " << name << ": " << text;
    }
}

INSTANTIATE_TEST_SUITE_P(languages, translated_texts,
                         testing::ValuesIn(languages().begin(), languages().end()), [](const auto& language) {
                             std::string name = language.param.code;
                             std::erase(name, '-');
                             return name;
                         });

} // namespace
} // namespace base
