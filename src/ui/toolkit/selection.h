#pragma once

#include <cstdint>
#include <vector>

namespace app {

class selectable_t;

// What is selected among tiles or rows: one by a click, more by clicks with the Control key.
class selection_t {
public:
    void clear();
    const std::vector<selectable_t*>& members() const { return members_; } // in the order of their selection

private:
    friend class selectable_t;
    std::vector<selectable_t*> members_;
};

// A tile or row. The selection outlives it.
class selectable_t {
public:
    explicit selectable_t(selection_t& selection) : selection_(selection) {}
    virtual ~selectable_t() { std::erase(selection_.members_, this); }
    selectable_t(const selectable_t&) = delete;
    selectable_t& operator=(const selectable_t&) = delete;

    bool is_selected() const { return is_selected_; }
    void select(bool on, bool no_others);
    void select_by_mouse(uint32_t button, bool with_control); // when the button goes up

protected:
    virtual void on_selected(bool on) = 0; // it shows that

private:
    selection_t& selection_;
    bool is_selected_ = false;
};

} // namespace app
