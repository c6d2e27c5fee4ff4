#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "base/threads/msg_port.h"
#include "ipc/lasting_sender.h"

namespace app {

// How an object hears its process's service on the thread where it lives, and as long as it lives:
//
//   books_t::books_t(lasting_sender_t& service, dispatcher_t& ui) : service_(service, ui) {
//       service_.hear<ipc::books_t>(this, &books_t::on_books);
//       service_.on_service({this, &books_t::ask});     // now, if there is one, and after each change
//   }
//   void books_t::ask() { service_.send(question_); }
//
// It stands behind the members that its calls use, but in front of settings and timers that post through it.
class service_port_t {
public:
    service_port_t(lasting_sender_t& service, dispatcher_t& thread) : service_(service), port_(thread) {
        port_.open();
    }
    ~service_port_t() {
        service_.forget(this);
        for (const uint8_t type : types_)
            service_.remove_handler(type);
        port_.close();
    }

    // The records of one class, which nobody else in the process hears. The call is given as for callable_t.
    template <class Record, class... Call>
    void hear(Call&&... call) {
        const callable_t<void(const ref_ptr<Record>&)> handle(std::forward<Call>(call)...);
        types_.push_back(Record::packet_info.type);
        service_.add_handler(record_handler<Record>([this, handle](const ref_ptr<Record>& record) {
            port_.post([handle, record] { handle(record); });
        }));
    }
    void on_service(callable_t<void()> call) {
        service_.on_service(this, [this, call] { port_.post(call); });
    }

    void send(const packet_t& record) const { service_.send(record); }
    void post(callable_t<void()> call) { port_.post(std::move(call)); }

private:
    lasting_sender_t& service_;
    std::vector<uint8_t> types_;
    msg_port_t port_;
};

} // namespace app
