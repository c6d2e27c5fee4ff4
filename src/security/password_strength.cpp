#include "security/password_strength.h"

#include <algorithm>

#include "base/bytes/blob.h"
#include "base/text/ascii.h"
#include "base/text/measures.h"

namespace app {

namespace {

constexpr double least_score = 20, safe_score = 30;
constexpr size_t least_size = 8, safe_size = 10;

// What everybody tries first, as long as the score lets it pass.
constexpr char_view_t common[] = {
    "password1", "password12",    "password123", "passw0rd",   "p@ssw0rd",   "p@ssword",   "pa55word",
    "qwerty123", "qwerty1234",    "qwertyuiop",  "1q2w3e4r",   "1q2w3e4r5t", "1qaz2wsx",   "zaq12wsx",
    "q1w2e3r4",  "q1w2e3r4t5",    "asdfghjkl",   "abcd1234",   "abc12345",   "a1b2c3d4",   "admin123",
    "admin1234", "administrator", "letmein1",    "letmein123", "welcome1",   "welcome123", "iloveyou",
    "iloveyou1", "sunshine",      "sunshine1",   "princess",   "princess1",  "football",   "football1",
    "baseball",  "baseball1",     "superman",    "superman1",  "trustno1",   "starwars",   "whatever",
    "michelle",  "jennifer",      "computer",    "internet",   "samsung1",   "changeme",   "changeme1",
    "master123", "monkey123",     "dragon123",   "shadow123",  "charlie1",   "test1234",   "testtest",
    "user1234",  "root1234",      "secret123",   "hello123",   "summer2024", "winter2024", "spring2024",
};

} // namespace

password_strength_t password_strength(char_view_t password) {
    const std::span<const uint8_t> bytes = bytes_of(password);
    const double score = double(mean_abs_delta(bytes)) * byte_entropy(bytes);
    const string_t lower = ascii_to_lower(password);
    if (password.size() < least_size || score < least_score ||
        std::ranges::find(common, char_view_t(lower)) != std::end(common))
        return password_strength_t::weak;
    return password.size() >= safe_size && score > safe_score ? password_strength_t::safe
                                                              : password_strength_t::medium;
}

} // namespace app
