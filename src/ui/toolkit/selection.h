#pragma once

#include <cstdint>
#include <vector>

#include "ui/toolkit/layout.h"

namespace app {

class selectable_t;
class selection_area_t;

// What is selected among tiles or rows that are widgets: one by a click, more by clicks with the Control key,
// or up to one by Shift.
class selection_t {
public:
    void clear();
    const std::vector<selectable_t*>& members() const { return members_; } // in the order of their selection

    // By keys, in the order in which they stand on the screen: see selection_area_t.
    enum class step_t { previous, next, first, last };
    void go(step_t step, bool up_to = false);
    void select_all();

private:
    friend class selectable_t;
    friend class selection_area_t;
    std::vector<selectable_t*> on_screen() const;
    void select_up_to(selectable_t* row);

    std::vector<selectable_t*> all_;
    std::vector<selectable_t*> members_;
    selectable_t* cursor_ = nullptr;
    selectable_t* anchor_ = nullptr; // from which Shift selects
    selection_area_t* area_ = nullptr;
};

// A tile or row, beside widget_t. The selection outlives it.
class selectable_t {
public:
    explicit selectable_t(selection_t& selection);
    virtual ~selectable_t();
    selectable_t(const selectable_t&) = delete;
    selectable_t& operator=(const selectable_t&) = delete;

    bool is_selected() const { return is_selected_; }
    void select(bool on, bool no_others);
    void select_by_mouse(uint32_t button, bool with_control,
                         bool with_shift = false); // when the button goes up

protected:
    virtual void on_selected(bool on) = 0; // it shows that

private:
    selection_t& selection_;
    bool is_selected_ = false;
};

// Where such rows stand. It takes the focus for them: arrow keys, Home and End select, with Shift several,
// and Control+A all. What it scrolls in follows.
class selection_area_t : public container_t {
public:
    selection_area_t(selection_t& selection, child_t content);
    ~selection_area_t() override;
    void grab_focus() override;
    void on_open(callable_t<void()> opened) { opened_ = std::move(opened); }   // Return
    void on_menu(callable_t<void()> asked) { menu_asked_ = std::move(asked); } // the key for it
    void on_delete(callable_t<void()> asked) { delete_asked_ = std::move(asked); }

private:
    bool on_button_press(GdkEventButton* event);
    bool on_key_press(GdkEventKey* event);
    bool on_popup_menu();
    bool on_focus(GdkEventFocus* event);
    bool on_expose(GdkEventExpose* event);

    selection_t& selection_;
    bool is_focused_ = false;
    callable_t<void()> opened_;
    callable_t<void()> menu_asked_;
    callable_t<void()> delete_asked_;
};

} // namespace app
