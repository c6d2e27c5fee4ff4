#pragma once

#include <set>

#include "base/threads/msg_port.h"
#include "desktop/picture.h"
#include "ipc/lasting_sender.h"
#include "roster/items.h"
#include "roster/nearby_records.h"

namespace app {

// A computer of the local network, as it describes itself.
struct neighbour_t {
    roster_item_t item;  // its ID and alias; the name is its user's
    string_t computer;   // its host name
    uint32_t system = 0; // for os_name()
    picture_t picture;   // of the user, at most 56 pixels a side; there may be none
};

// Who is nearby, for windows, on their thread:
//
//   watch_ = neighbours.watch([this] { show(neighbours.list()); });
//
// The call comes after each change, for as long as the watch lives. The first one doesn't wait for a search:
// what others have found before is there at once.
class neighbours_t {
public:
    // A process has one.
    neighbours_t(lasting_sender_t& service, dispatcher_t& ui);
    ~neighbours_t(); // after all watches

    class watch_t {
    public:
        ~watch_t();
        watch_t(const watch_t&) = delete;
        watch_t& operator=(const watch_t&) = delete;

    private:
        friend class neighbours_t;
        watch_t(neighbours_t& neighbours, callable_t<void()> call);
        neighbours_t& neighbours_;
        const callable_t<void()> call_;
    };
    [[nodiscard]] std::unique_ptr<watch_t> watch(callable_t<void()> changed);

    bool is_on() const { return is_on_; } // this computer searches; else the list is empty
    const std::vector<neighbour_t>& list() const { return list_; } // whoever has news comes last

private:
    struct news_t {
        ref_ptr<ipc::neighbour_news_t> record;
        std::vector<neighbour_t> found;
    };
    void ask(bool is_wanted) const;
    void on_news(const news_t& news);

    lasting_sender_t& service_;
    bool is_on_ = false;
    std::vector<neighbour_t> list_;
    std::set<watch_t*> watches_;
    msg_port_t port_;
};

} // namespace app
