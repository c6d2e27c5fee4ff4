#pragma once

#include <vector>

#include "actor/fiber.h"
#include "actor/message.h"

namespace fiber {

// The base of objects that handle their messages on a fiber of their own, and send messages to other fibers
// that ask for them. Made by make_ref: the worker lives at least as long as its fiber.
class fiber_worker_t : public ref_object_t {
public:
    explicit fiber_worker_t(bool is_enabled = true) : is_enabled_(is_enabled) {}

    void start(); // from a fiber, with which the worker's ends; nothing happens when it isn't enabled
    void stop();  // asks the fiber to end, and doesn't wait for that
    ref_ptr<fiber_t> fiber() const { return fiber_; } // empty before the start

    void add_receiver(const ref_ptr<fiber_t>& fiber); // once, however often it is added
    void remove_receiver(const ref_ptr<fiber_t>& fiber);
    void send(const ref_ptr<msg_t>& message) const; // to all receivers

protected:
    virtual void on_start() {}       // in start(), before there is a fiber
    virtual void on_fiber_begin() {} // on the worker's fiber, as is handle()
    virtual void handle(ref_ptr<msg_t> message) = 0;
    virtual void on_stop() {}    // in stop(), before the fiber is asked
    virtual void after_stop() {} // and after that

private:
    const bool is_enabled_;
    ref_ptr<fiber_t> fiber_;
    std::vector<ref_ptr<fiber_t>> receivers_;
};

} // namespace fiber
