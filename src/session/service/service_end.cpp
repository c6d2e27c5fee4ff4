#include "session/service/service_end.h"

#include "base/text/display_text.h"
#include "base/text/format.h"

namespace app {

namespace {

constexpr uint32_t largest_picture = 256 << 10; // in bytes: windows decode it

// Also where nobody would see it.
string_t name_or_none(const string_t& claimed) {
    const string_t name = harmless_line(view_trim(claimed));
    return name.is_empty() ? string_t("-") : name;
}

} // namespace

local::person_t service_end_t::person(uint32_t id, const string_t& address, const string_t& name,
                                      const blob_t& picture) const {
    local::person_t person{.id = id,
                           .address = name_or_none(address),
                           .name = name_or_none(name),
                           .picture = picture.size() <= largest_picture ? picture : blob_t()};
    const vorlix::remote_t& other = session_.remote();
    if (other.id != 0) {
        person.is_verified = true;
        person.id = other.id;
        // An alias that doesn't look like what it is would pass for another one.
        const bool is_plain = !other.alias.is_empty() && harmless_line(other.alias) == other.alias;
        person.address = is_plain ? other.alias : string_format("%u", other.id);
    }
    return person;
}

} // namespace app
