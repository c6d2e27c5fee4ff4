#pragma once

namespace app {

// A screen reader presses for the user, and no key or click tells that: what is called while this is there,
// he has asked for. See is_asked_for().
class asked_for_t {
public:
    asked_for_t() { is_there = true; }
    ~asked_for_t() { is_there = false; }
    asked_for_t(const asked_for_t&) = delete;
    asked_for_t& operator=(const asked_for_t&) = delete;

    static inline bool is_there = false;
};

} // namespace app
