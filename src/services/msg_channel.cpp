#include "services/msg_channel.h"

#include <algorithm>

#include "base/bytes/encodings.h"
#include "base/containers/string_lists.h"
#include "base/text/utf8.h"
#include "config/setting.h"

namespace app {

namespace {

string_t to_hex(const string_t& text) {
    return blob_to_hex(blob_t(bytes_of(text)));
}

string_t without_damage(char_view_t text) { // as windows need it
    std::string characters;
    for (size_t position = 0; position < text.size();)
        utf8_append(characters, utf8_decode(text, position));
    return characters;
}

// No more than the largest tile has room for.
string_t shortened(char_view_t text) {
    constexpr uint32_t most_characters = 1000, most_lines = 30;
    constexpr std::u32string_view line_ends = U"\n\r\v\f\u0085\u2028\u2029";
    uint32_t characters = 0, lines = 1;
    for (size_t position = 0; position < text.size();) {
        const size_t before = position;
        lines += line_ends.find(utf8_decode(text, position)) != line_ends.npos;
        if (++characters > most_characters || lines > most_lines)
            return without_damage(text.substr(0, before)) + "...";
    }
    return without_damage(text);
}

template <class... T>
void append(string_t& line, const T&... fields) {
    (line.append(fields + string_t(",")), ...);
}
template <class... T>
void append_numbers(string_t& line, T... numbers) {
    (line.append(string_format("%u,", uint64_t{numbers})), ...);
}

// Takes the fields of the text form, one after the other.
class fields_t {
public:
    explicit fields_t(char_view_t line) { string_split(line, all_, ',', true); }

    string_t text() {
        if (next_ == all_.count())
            throw exception_t("unexpected end of data");
        return all_.at(next_++);
    }
    string_t hex_text() { return text_of(blob_from_hex(text())); }
    template <class T>
    void number(T& value) {
        const string_t field = text();
        const bool is_wrong = sizeof(T) == sizeof(uint64_t) && field.starts_with("#");
        if (!field.is_empty() && (is_wrong || !setting_type_t<T>::parse(field, value)))
            throw strconv_exception_t(field, setting_type_t<T>::name);
    }
    template <class... T>
    void numbers(T&... values) {
        (number(values), ...);
    }

private:
    string_array_t all_;
    uint32_t next_ = 0;
};

} // namespace

bool msg_channel_t::is_complete() const {
    const bool has_texts = !title.is_empty() && !text.is_empty() && title_color != 0 && text_color != 0;
    switch (kind) {
    case kind_t::text:
        return has_texts && background != 0;
    case kind_t::picture:
        return picture.is_set();
    case kind_t::picture_with_text:
        return has_texts && picture.is_set();
    }
    return false;
}

bool msg_channel_t::is_expired(uint64_t now_us) const {
    return now_us >= expiry || expiry - now_us > 2 * msg_lifetime_us(UINT32_MAX); // none lives that long
}

string_t msg_channel_t::to_text() const {
    string_t line = string_format("%u,", channel);
    append(line, id, name);
    append_numbers(line, revision, static_cast<uint32_t>(kind));
    if (kind != kind_t::picture) {
        append(line, to_hex(title), to_hex(text));
        append_numbers(line, title_color, text_color);
    }
    if (kind == kind_t::text)
        append_numbers(line, background);
    append(line, to_hex(link));
    append_numbers(line, expiry, flags, report_flags, countdown, delay, width, height);
    append(line, tag);
    return line + to_hex(attributes);
}

msg_channel_t msg_channel_t::from_text(char_view_t text) {
    fields_t fields(text);
    msg_channel_t read;
    uint32_t kind = 0;
    fields.number(read.channel);
    read.id = fields.text();
    read.name = fields.text();
    fields.numbers(read.revision, kind);
    read.kind = kind_t{kind};
    if (read.kind == kind_t::text || read.kind == kind_t::picture_with_text) {
        read.title = fields.hex_text();
        read.text = fields.hex_text();
        fields.numbers(read.title_color, read.text_color);
    }
    if (read.kind == kind_t::text)
        fields.number(read.background);
    read.link = fields.hex_text();
    fields.numbers(read.expiry, read.flags, read.report_flags);
    fields.numbers(read.countdown, read.delay, read.width, read.height);
    read.tag = fields.text();
    read.attributes = fields.hex_text();
    return read;
}

msg_channel_t msg_channel_t::from_answer(uint32_t channel, const vorlix::account_response_t& answer,
                                         uint64_t now_us) {
    msg_channel_t made;
    made.channel = channel;
    made.revision = answer.revision;
    made.kind = kind_t{static_cast<uint32_t>(answer.kind)};
    const uint32_t title_end = std::min(answer.text.find("\n"), answer.text.length());
    made.title = shortened(answer.text.view().substr(0, title_end));
    made.text = shortened(view_from(answer.text.view(), title_end + 1));
    made.background = answer.text_number;
    made.link = without_damage(answer.link);
    made.flags = answer.first_time;
    made.report_flags = answer.second_time;
    made.countdown = answer.place[0];
    made.delay = answer.place[1];
    made.width = answer.numbers[0];
    made.height = answer.numbers[1];
    made.expiry = now_us + msg_lifetime_us(answer.lifetime);

    string_array_t pairs;
    string_split(answer.attributes, pairs, ',', false);
    for (const string_t& pair : pairs) {
        const size_t key_end = std::min(pair.view().find('='), pair.view().size());
        const char_view_t key = pair.view().substr(0, key_end);
        const char_view_t value = view_from(pair.view(), key_end + 1);
        if (key == "id")
            made.id = value;
        else if (key == "name")
            made.name = value;
        else if (key == "tag")
            made.tag = value;
        else if (uint32_t* const color = key == "title_color"  ? &made.title_color
                                         : key == "text_color" ? &made.text_color
                                                               : nullptr)
            (void)string_parse_uint32(value, *color);
        else
            made.attributes.append_separated(pair, ",");
    }
    for (const string_t* const word : {&made.id, &made.name, &made.tag}) { // they are stored as they stand
        if (word->view().find_first_of(",;") != char_view_t::npos)
            throw invalid_argument_exception_t(*word);
    }
    return made;
}

uint64_t msg_lifetime_us(uint32_t seconds) {
    constexpr uint32_t usual = 4 * 3600, longest = 7 * 24 * 3600;
    return uint64_t{1'000'000} * (seconds == 0 ? usual : std::min(seconds, longest));
}

} // namespace app
