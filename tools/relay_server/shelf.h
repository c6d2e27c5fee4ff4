#pragma once

#include "base/names.h"
#include "relay/packets/services.h"

namespace relay_server {

using namespace vorlix;

// What lies in the server's folder for computers to fetch:
//
//   files/NAME
//   texts/NAME    without the line's end, if it is one line
//   version       the newest version of the program, its build and its file: "6.2.1 1234 kelvane-1234"
//   clock         so many seconds after this computer's own is the time that it tells
//
// All is read anew each time, so it can change while the server runs.
class shelf_t {
public:
    explicit shelf_t(string_t folder);

    string_t file_path(char_view_t name) const; // "" for what can't be a file's name
    result_t read_text(char_view_t name, string_t& text) const;
    bool read_version(peer_query_response_t& offer) const;
    uint64_t time_ms() const;

private:
    const string_t folder_;
};

} // namespace relay_server
