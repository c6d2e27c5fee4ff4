#pragma once

#include "base/threads/msg_port.h"
#include "ui/toolkit/long_list.h"

namespace app {

// A few names that the user writes himself. The owner stores them, and shows those that hold:
//
//   | anna@home    |  +
//   | 123456789    |  -
class written_list_t final : public row_t {
public:
    struct calls_t {
        callable_t<void(const string_t& before, const string_t& now)> written; // "" before a new one
        callable_t<void(const string_t& name)> removed;
        callable_t<void()> ended; // the user has done with a row: show() what holds
    };
    written_list_t(const string_t& title, dispatcher_t& ui, calls_t calls); // the title is for screen readers
    ~written_list_t() override;

    void show(const std::vector<string_t>& names); // also while one is being written: then that goes on
    void set_full(bool on);                        // there can't be more

private:
    struct name_t {
        row_key_t key;
        string_t text;
    };
    void show_names();
    void add_name();
    void write_new();
    void edit(uint32_t row);
    void finish(uint32_t row, const string_t& text);
    void remove_names();
    void end();

    const calls_t calls_;
    std::vector<name_t> names_;
    row_key_t last_key_ = 0;
    long_list_t list_;
    button_t add_, remove_;
    msg_port_t port_;
};

} // namespace app
