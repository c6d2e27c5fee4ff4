#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <list>
#include <utility>

#include "base/errors/exception.h"

namespace base {

// A linked list whose misuse raises: a position beyond the end, reading from an empty list, erasing the end,
// combining a list with itself. What raises leaves the list as it was. Elements never move in memory.
template <class T>
class list_t {
public:
    using value_type = T;
    using iterator = typename std::list<T>::iterator;
    using const_iterator = typename std::list<T>::const_iterator;

    list_t() = default;
    list_t(std::initializer_list<T> values) : items_(values) {}

    uint32_t count() const { return static_cast<uint32_t>(items_.size()); }
    bool is_empty() const { return items_.empty(); }
    iterator begin() { return items_.begin(); }
    iterator end() { return items_.end(); }
    const_iterator begin() const { return items_.begin(); }
    const_iterator end() const { return items_.end(); }

    T& append(T value) { return items_.emplace_back(std::move(value)); }
    T& insert(uint32_t position, T value) { // position may be the count
        if (position > count())
            throw invalid_argument_exception_t("index");
        return *items_.insert(walk_to(position), std::move(value));
    }
    void append_all(const list_t& other) {
        if (&other == this)
            throw invalid_argument_exception_t("other");
        items_.insert(items_.end(), other.begin(), other.end());
    }

    T& at(uint32_t position) {
        if (position >= count())
            throw invalid_argument_exception_t("index");
        return *walk_to(position);
    }
    const T& at(uint32_t position) const { return const_cast<list_t*>(this)->at(position); }
    T& first() {
        if (is_empty())
            throw invalid_state_exception_t("Get first on empty container.");
        return items_.front();
    }
    const T& first() const { return const_cast<list_t*>(this)->first(); }
    T& last() {
        if (is_empty())
            throw invalid_state_exception_t("Get last on empty container.");
        return items_.back();
    }
    const T& last() const { return const_cast<list_t*>(this)->last(); }

    iterator erase(const_iterator position) {
        if (position == items_.end())
            throw invalid_state_exception_t("The iterator doesn't point to a valid element.");
        return items_.erase(position);
    }
    bool remove(const T& value) { // the first equal one; false where there is none
        const auto found = find(value);
        if (found == end())
            return false;
        items_.erase(found);
        return true;
    }
    void clear() { items_.clear(); }
    void swap(list_t& other) noexcept { items_.swap(other.items_); }

    iterator find(const T& value) { return std::find(begin(), end(), value); }
    const_iterator find(const T& value) const { return std::find(begin(), end(), value); }
    bool contains(const T& value) const { return find(value) != end(); }

    friend bool operator==(const list_t&, const list_t&) = default;

private:
    iterator walk_to(uint32_t position) {
        return position <= count() / 2 ? std::next(items_.begin(), position)
                                       : std::prev(items_.end(), count() - position);
    }

    std::list<T> items_;
};

} // namespace base
