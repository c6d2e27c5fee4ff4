#include "session/service_end.h"

#include "base/text/format.h"
#include "base/text/utf8.h"

namespace app {

namespace {

constexpr size_t longest_name = 256; // in bytes: windows lay it out, and each line of a chat's log has it
constexpr uint32_t largest_picture = 256 << 10; // in bytes: windows decode it

} // namespace

local::person_t service_end_t::person(uint32_t id, const string_t& address, const string_t& name,
                                      const blob_t& picture) const {
    local::person_t person{.id = id,
                           .address = utf8_cut(address, longest_name),
                           .name = utf8_cut(name, longest_name),
                           .picture = picture.size() <= largest_picture ? picture : blob_t()};
    const vorlix::remote_t& other = session_.remote();
    if (other.id != 0) {
        person.is_verified = true;
        person.id = other.id;
        person.address = other.alias.is_empty() ? string_format("%u", other.id) : other.alias;
    }
    return person;
}

} // namespace app
