#include "feature/records.h"

#include "base/text/format.h"

namespace local {

string_t storage_name(const person_t& person, const string_t& fingerprint) {
    constexpr uint32_t enough_digits = 16;
    return person.is_verified && person.id != 0 ? string_format("%u", person.id)
                                                : string_t(fingerprint.view().substr(0, enough_digits));
}

} // namespace local
