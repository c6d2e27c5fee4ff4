#pragma once

#include <memory>
#include <vector>

#include "channels/clipboard.h"
#include "ui/toolkit/selection_read.h"
#include "ui/toolkit/timer.h"

namespace app {

// The desktop's clipboard, for the sessions of this process: what others copy, and what our own windows do.
// It has one object of the kind, and looks at the clipboard only while a session listens.
//
//     a change  --25 ms of quiet-->  which forms?  ->  from which computer?  ->  files?  ->  text, picture
//
// What comes from another computer is offered with that one's fingerprint, in a form of our own. So other
// processes of ours, such as a backend beside a viewer's window, don't send it back there.
class desktop_clipboard_t final : public local_clipboard_t {
public:
    static bool is_available(); // where GTK runs

    desktop_clipboard_t() = default;
    ~desktop_clipboard_t();

    void add(listener_t& listener) override;
    void remove(listener_t& listener) override;
    void put(const copied_t& copied) override;
    void clear(const copied_t::id_t& id) override;
    uint32_t changes() const override { return changes_; }

private:
    bool has_offer() const; // the clipboard holds what put() has brought
    void on_owner_change();
    void read();
    void read_content(const std::vector<std::string>& forms);
    void drop_read();
    void tell(const copied_t& copied);
    void notify(const copied_t& copied);

    const log_source_t log_{"desktop's clipboard"};
    std::vector<listener_t*> listeners_;
    unsigned long signal_ = 0;
    uint32_t changes_ = 0;
    std::weak_ptr<const copied_t> offered_;                // by put(), for as long as the clipboard holds it
    copied_t::id_t held_;                                  // what it holds, as far as that is known
    string_t origin_;                                      // of what is being read
    bool is_awaited_ = false;                              // listeners know of a change, but not what it is
    std::vector<std::unique_ptr<selection_read_t>> reads_; // the last one is wanted, if it isn't over
    ui_timer_t quiet_{{this, &desktop_clipboard_t::read}};
    ui_timer_t patience_{[this] { tell({}); }};
};

} // namespace app
