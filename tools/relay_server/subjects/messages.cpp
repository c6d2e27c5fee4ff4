#include <fstream>
#include <map>

#include "base/files/file.h"
#include "base/files/file_system.h"
#include "base/text/escape.h"
#include "base/text/format.h"
#include "base/text/parse.h"
#include "relay_server/subject.h"

namespace relay_server {
namespace {

constexpr uint64_t longest_picture = 50000; // which still goes into a frame

// Messages for users, in messages/CHANNEL, with a line for each field:
//
//   text=Title\nWhat there is to say        background=#FFFFFF
//   attributes=id=1,title_color=#000001,text_color=#000001
//   kind=0  picture=FILE  link=URL  flags=2  report=7  countdown=5  delay=60  width=300  height=200
//   revision=1  lifetime=60
//
// What users have done with them stands in the file "events", and that they have agreed to tell more.
class messages_t final : public subject_t {
public:
    explicit messages_t(relay_t& relay) : subject_t(relay) {
        make_dir_or_throw(folder_);
        answers(&messages_t::give);
        answers(&messages_t::note);
        answers(&messages_t::note_consents);
    }

private:
    result_t give(client_t& /*client*/, const account_request_t& request, account_response_t& answer) {
        std::ifstream file(string_format("%S/%u", folder_, request.channel).c_str());
        if (!file.is_open())
            return vorlix_not_found;
        std::map<std::string, std::string> fields;
        for (std::string line; std::getline(file, line);) {
            const size_t end = std::min(line.find('='), line.size());
            fields[line.substr(0, end)] = view_from(char_view_t(line), end + 1);
        }
        const auto number = [&](const char* name, auto& value) {
            uint64_t read = 0;
            if (string_parse_uint64(fields[name], read))
                value = static_cast<std::remove_reference_t<decltype(value)>>(read);
        };
        number("lifetime", answer.lifetime);
        number("revision", answer.revision);
        answer.attributes = fields["attributes"];
        const string_t id = "id=" + request.message_id;
        const bool is_known = !request.message_id.is_empty() && request.number == answer.revision &&
                              ("," + answer.attributes + ",").find("," + id + ",") != string_t::not_found;
        if (is_known)
            return vorlix_not_modified;

        answer.flags = account_response_t::has_first_time | account_response_t::has_second_time |
                       account_response_t::has_place | account_response_t::has_attributes;
        number("kind", answer.kind);
        answer.text = config_unescape(fields["text"]);
        number("background", answer.text_number);
        answer.link = fields["link"];
        number("flags", answer.first_time);
        number("report", answer.second_time);
        number("countdown", answer.place[0]);
        number("delay", answer.place[1]);
        number("width", answer.numbers[0]);
        number("height", answer.numbers[1]);
        add_picture(fields["picture"], answer);
        return vorlix_success;
    }

    void add_picture(const std::string& name, account_response_t& answer) const {
        file_t file(relay_.shelf().file_path(name), file_access_t::read);
        if (name.empty() || !file.is_open())
            return;
        if (file.size() > longest_picture) {
            answer.flags |= account_response_t::has_picture_name;
            answer.picture_name = name;
            return;
        }
        answer.picture = blob_alloc(static_cast<uint32_t>(file.size()));
        file.read_exact({answer.picture.writable(), answer.picture.size()});
    }

    // Nobody waits for an answer.
    std::optional<result_t> note(client_t& client, const client_event_packet_t& event,
                                 account_response_t& /*answer*/) {
        std::ofstream((relay_.folder() + "/events").c_str(), std::ios::app)
            << client.id << " " << event.kind << " " << event.text.c_str() << "\n";
        return std::nullopt;
    }

    std::optional<result_t> note_consents(client_t& client, const telemetry_report_t& report,
                                          telemetry_order_t& /*answer*/) {
        std::ofstream((relay_.folder() + "/events").c_str(), std::ios::app)
            << client.id << " telemetry, consents: " << report.consents.count() << "\n";
        return std::nullopt;
    }

    const string_t folder_ = relay_.folder() + "/messages";
};
const subject_t::entry_t<messages_t> entry;

} // namespace
} // namespace relay_server
