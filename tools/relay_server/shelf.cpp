#include "shelf.h"

#include <fstream>
#include <sstream>

#include "base/files/file_system.h"
#include "base/system/clocks.h"

namespace relay_server {

namespace {

constexpr size_t longest_text = 60000; // which still goes into a frame

bool is_plain_name(char_view_t name) { // no way out of the folder
    return !name.empty() && name[0] != '.' && name.find_first_of(char_view_t("/\0", 2)) == name.npos;
}

} // namespace

shelf_t::shelf_t(string_t folder) : folder_(std::move(folder)) {
    make_dir_or_throw(folder_ + "/files");
    make_dir_or_throw(folder_ + "/texts");
}

string_t shelf_t::file_path(char_view_t name) const {
    return is_plain_name(name) ? folder_ + "/files/" + name : string_t();
}

result_t shelf_t::read_text(char_view_t name, string_t& text) const {
    if (!is_plain_name(name))
        return vorlix_not_found;
    std::ifstream file((folder_ + "/texts/" + name).c_str());
    std::string content(longest_text, '\0');
    if (!file.is_open())
        return vorlix_not_found;
    file.read(content.data(), static_cast<std::streamsize>(content.size()));
    content.resize(file.gcount());
    if (content.ends_with('\n') && content.find('\n') == content.size() - 1)
        content.pop_back();
    text = std::move(content);
    return vorlix_success;
}

bool shelf_t::read_version(peer_query_response_t& offer) const {
    std::ifstream file((folder_ + "/version").c_str());
    char dot = 0;
    std::string name;
    file >> offer.version.major >> dot >> offer.version.minor >> dot >> offer.version.patch >> offer.build >>
        name;
    offer.file = std::move(name);
    return !file.fail();
}

uint64_t shelf_t::time_ms() const {
    int64_t lead = 0;
    std::ifstream((folder_ + "/clock").c_str()) >> lead;
    return wall_clock_us() / 1000 + static_cast<uint64_t>(lead * 1000);
}

} // namespace relay_server
