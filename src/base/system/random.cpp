/*
 * Draws quick numbers from a generator seeded once per thread, and unguessable ones from the
 * system.
 */
#include "base/system/random.h"

#include <unistd.h>

#include <cerrno>
#include <random>

#include "base/errors/exception.h"

namespace base {

namespace {

std::mt19937& generator() {
    // One for each thread, so no lock is needed.
    static thread_local std::mt19937 numbers{std::random_device()()};
    return numbers;
}

} // namespace

uint32_t random_below(uint32_t n) {
    // For 0, n - 1 would wrap round to the highest number.
    return n == 0 ? 0 : std::uniform_int_distribution<uint32_t>(0, n - 1)(generator());
}

uint32_t random_between(uint32_t low, uint32_t high) {
    // The difference is unsigned, so low must not exceed high.
    return low + random_below(high - low);
}

uint64_t random_u64() {
    uint64_t number;
    if (getentropy(&number, sizeof(number)) != 0)
        throw unix_exception_t(errno, "The random generator");
    return number;
}

} // namespace base
