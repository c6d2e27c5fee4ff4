/*
 * Brings the messages of a port to the fiber that is bound to it, and keeps them in pending while
 * there is none. Both live in a route that calls from other threads share, so it can outlast the
 * port. Binding hands pending over, and unbinding takes undelivered notices back.
 */
#include "actor/port_actor.h"

#include "actor/scheduler.h"

namespace fiber {

port_actor_t::port_actor_t(bool bind_now) : scheduler_(calling_fiber().scheduler()) {
    if (bind_now)
        bind_current_loop();
}

port_actor_t::~port_actor_t() {
    // Comes first, as it moves the port's notices from the fiber's queue into pending, which is
    // cleared below.
    unbind_loop();
    route_->is_closed = true;
    route_->pending.clear();
}

void port_actor_t::route_t::deliver(ref_ptr<msg_t> message) {
    if (is_closed)
        return;
    if (fiber)
        fiber->post(std::move(message));
    else
        pending.push_back(std::move(message));
}

void port_actor_t::send(ref_ptr<msg_t> message) {
    if (scheduler_.on_own_thread())
        return route_->deliver(std::move(message));
    // Holds the route and not the port, which may be gone when the call runs; is_closed then makes
    // deliver() drop the message.
    scheduler_.post_call([route = route_, message = std::move(message)] { route->deliver(message); });
}

void port_actor_t::bind_current_loop() {
    fiber_t& fiber = calling_fiber();
    if (route_->fiber && route_->fiber != &fiber) {
        log_write_l1(log_, "fiber %u binds what belongs to fiber %u", fiber.id(), route_->fiber->id());
        unbind_loop();
    }
    route_->fiber = &fiber;
    fiber.register_actor(*this);
    for (auto& message : std::exchange(route_->pending, {}))
        fiber.post(std::move(message));
}

void port_actor_t::unbind_loop() {
    if (!route_->fiber)
        return;
    route_->fiber->unregister_actor(*this);
    // Overwrites nothing: pending fills only while no fiber is bound, and binding empties it.
    route_->pending = route_->fiber->take_notices(*this);
    route_->fiber = nullptr;
}

void port_actor_t::purge() {
    if (route_->fiber)
        route_->fiber->take_notices(*this);
}

void port_actor_t::check_thread(std::source_location caller) const {
    if (!route_->fiber || fiber_current() != route_->fiber)
        log_write_l1(log_, "%s:%u runs on another fiber than the owner's", caller.file_name(), caller.line());
}

void port_actor_t::detach(fiber_t& fiber) {
    if (route_->fiber == &fiber)
        route_->fiber = nullptr;
}

} // namespace fiber
