#pragma once

#include <optional>

#include "base/containers/string_lists.h"
#include "ui/toolkit/keys.h"
#include "ui/toolkit/widget.h"

namespace app {

// One of several texts, from a list that drops down.
class choice_box_t : public widget_t {
public:
    enum class kind_t { fixed, editable }; // with an entry for other texts
    explicit choice_box_t(const string_array_t& texts = {}, callable_t<void()> chosen = {},
                          kind_t kind = kind_t::fixed);

    void set_texts(const string_array_t& texts); // then none is chosen
    std::optional<uint32_t> chosen() const;      // none while the user writes another text
    void choose(std::optional<uint32_t> index);  // calls no handler
    string_t text() const;
    void set_text(const string_t& text); // of an editable one
    void ask_for(int32_t width);         // whatever texts others have written: longer ones are cut

    void on_choose(callable_t<void()> chosen) { chosen_ = std::move(chosen); }
    void on_enter(callable_t<void()> entered) { entered_ = std::move(entered); } // by Return, in the entry

private:
    void on_size_request(GtkRequisition* needed);
    void on_changed();
    bool on_scroll(GdkEventScroll* event);
    void on_activate();
    bool on_key_press(GdkEventKey* event);
    bool on_key_release(GdkEventKey* event);

    bool is_quiet_ = false;
    uint32_t count_ = 0;
    key_click_t key_;
    callable_t<void()> chosen_;
    callable_t<void()> entered_;
};

} // namespace app
