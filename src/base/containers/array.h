#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <utility>
#include <vector>

#include "base/errors/exception.h"

namespace base {

// A growable array whose misuse raises: a position beyond the end, reading from an empty one, combining it
// with itself. What raises leaves it as it was.
template <class T>
class array_t {
public:
    using value_type = T;
    using iterator = typename std::vector<T>::iterator;
    using const_iterator = typename std::vector<T>::const_iterator;

    array_t() = default;
    array_t(std::initializer_list<T> values) : items_(values) {}

    uint32_t count() const { return static_cast<uint32_t>(items_.size()); }
    bool is_empty() const { return items_.empty(); }
    iterator begin() { return items_.begin(); }
    iterator end() { return items_.end(); }
    const_iterator begin() const { return items_.begin(); }
    const_iterator end() const { return items_.end(); }
    T* data() { return items_.data(); }
    const T* data() const { return items_.data(); }
    operator std::span<const T>() const { return items_; }

    T& push(T value) { return items_.emplace_back(std::move(value)); }
    T& insert(uint32_t position, T value) { // position may be the count
        if (position > count())
            throw invalid_argument_exception_t("index");
        return *items_.insert(items_.begin() + position, std::move(value));
    }
    void append_all(const array_t& other) {
        if (&other == this)
            throw invalid_argument_exception_t("other");
        items_.insert(items_.end(), other.begin(), other.end());
    }

    T& at(uint32_t position) {
        if (position >= count())
            throw invalid_argument_exception_t("index");
        return items_[position];
    }
    const T& at(uint32_t position) const { return const_cast<array_t*>(this)->at(position); }
    T& first() {
        if (is_empty())
            throw invalid_state_exception_t("Get first on empty container.");
        return items_.front();
    }
    const T& first() const { return const_cast<array_t*>(this)->first(); }
    T& last() {
        if (is_empty())
            throw invalid_state_exception_t("Get last on empty container.");
        return items_.back();
    }
    const T& last() const { return const_cast<array_t*>(this)->last(); }

    void erase(uint32_t position) {
        if (position >= count())
            throw invalid_state_exception_t("The iterator doesn't point to a valid element.");
        items_.erase(items_.begin() + position);
    }
    bool remove(const T& value) { // the first equal one; false where there is none
        const auto found = std::find(begin(), end(), value);
        if (found == end())
            return false;
        items_.erase(found);
        return true;
    }
    bool contains(const T& value) const { return std::find(begin(), end(), value) != end(); }
    void resize(uint32_t count) { items_.resize(count); }
    void reserve(uint32_t count) { items_.reserve(count); }
    void clear() { items_.clear(); }
    void swap(array_t& other) noexcept { items_.swap(other.items_); }

    friend bool operator==(const array_t&, const array_t&) = default;

private:
    std::vector<T> items_;
};

} // namespace base
