#include "feature/local_identity.h"

#include "base/files/directories.h"
#include "base/system/user.h"
#include "config/user_picture.h"
#include "desktop/picture.h"

namespace app {

namespace {

constexpr uint32_t own_choice = 2;
constexpr uint32_t of_account = 1;
constexpr extent_t most_pixels{200, 200}; // windows show half of it

picture_t find_picture(uint32_t choice) {
    if (choice == own_choice)
        return load_picture(user_config_path("user.png"));
    if (choice != of_account)
        return {};
    try {
        return load_picture(find_user_picture());
    } catch (const exception_t&) { // he has none
        return {};
    }
}

} // namespace

string_t local_identity_name(const config_store_t& settings) {
    if (settings.read_uint32("kl.privacy.name.show") == own_choice) {
        if (const auto name = settings.read("kl.privacy.name"))
            return name->text;
    }
    return user_name_lookup();
}

blob_t local_identity_picture(const config_store_t& settings) {
    const picture_t picture =
        find_picture(settings.read_uint32("kl.privacy.image.show").value_or(of_account));
    return picture.is_set() ? picture.fitted(most_pixels).to_png() : blob_t();
}

local::person_t local_identity(const config_store_t& settings) {
    local::person_t person;
    person.id = settings.read_uint32("kl.vorlix.id").value_or(0);
    person.address = settings.read_text("kl.vorlix.alias");
    if (person.address.is_empty() && person.id != 0)
        person.address = string_format("%u", person.id);
    person.name = local_identity_name(settings);
    person.picture = local_identity_picture(settings);
    return person;
}

} // namespace app
