#pragma once

#include <cstdint>
#include <utility>

#include "base/containers/ref_ptr.h"
#include "base/names.h"

namespace fiber {

// What fibers post to each other. A class of messages is one line, in any namespace:
//
//   FIBER_MSG(resolve_msg_t, (result_t, result), (uint32_t, ipv4));
//   FIBER_NOTICE(packet_msg_t, (blob_t, bytes), (bool, is_requested));      its first member is its sender
//
//   owner->post(make_ref<resolve_msg_t>(result_success, address));
//   if (const auto* answer = msg_cast<resolve_msg_t>(*message))
//       connect(answer->ipv4);
//   if (msg_cast<packet_msg_t>(*message, stream)) ...                       only if this stream sent it
//
// One message may be posted to several fibers, on several threads, so its members never change.
struct msg_t : ref_object_t {
    static uint32_t type_id(); // a number for each class, good for this process only
    virtual const char* type_name() const { return "[unknown]"; }
    virtual bool is_a(uint32_t id) const { return id == type_id(); } // of this class, or derived from it
};

// What can send notices: a port, a timer, a fiber. Receivers tell their objects apart by it.
class sender_t {};

uint32_t msg_type_id_next();

template <class Message>
const Message* msg_cast(const msg_t& message) { // null when it is something else
    return message.is_a(Message::type_id()) ? static_cast<const Message*>(&message) : nullptr;
}
template <class Notice>
const Notice* msg_cast(const msg_t& message, const sender_t& sender) {
    const auto* notice = msg_cast<Notice>(message);
    return notice && notice->sender == &sender ? notice : nullptr;
}

#define FIBER_MSG(name, ...) FIBER_MSG_CLASS(name, ::fiber::msg_t, (), (__VA_ARGS__), __VA_ARGS__)
#define FIBER_NOTICE(name, ...)                                                                              \
    FIBER_MSG_CLASS(name,                                                                                    \
                    ::fiber::base_msg_t,                                                                     \
                    (sender_),                                                                               \
                    ((const ::fiber::sender_t*, sender)__VA_OPT__(, ) __VA_ARGS__),                          \
                    __VA_ARGS__)

// `all` are the members that the constructor takes, its base's among them.
#define FIBER_MSG_CLASS(name, base, base_arguments, all, ...)                                                \
    struct name : base {                                                                                     \
        FIBER_EACH(FIBER_MEMBER, FIBER_NOTHING, __VA_ARGS__)                                                 \
        explicit name(FIBER_EACH(FIBER_PARAMETER, FIBER_COMMA, FIBER_STRIP all))                             \
            : base base_arguments __VA_OPT__(, ) FIBER_EACH(FIBER_INITIALIZER, FIBER_COMMA, __VA_ARGS__) {}  \
        static uint32_t type_id() {                                                                          \
            static const uint32_t own_type = ::fiber::msg_type_id_next();                                    \
            return own_type;                                                                                 \
        }                                                                                                    \
        const char* type_name() const override { return #name; }                                             \
        bool is_a(uint32_t type) const override { return type == type_id() || base::is_a(type); }            \
    }
#define FIBER_MEMBER(type, name) type const name;
#define FIBER_PARAMETER(type, name) type name##_
#define FIBER_INITIALIZER(type, name) name(std::move(name##_))
#define FIBER_COMMA() ,
#define FIBER_NOTHING()
#define FIBER_STRIP(...) __VA_ARGS__

// FIBER_EACH(f, sep, (a, b), (c, d)) is `f(a, b) sep() f(c, d)`, for up to eight members.
#define FIBER_EACH(f, sep, ...)                                                                              \
    __VA_OPT__(FIBER_EACH_OF(__VA_ARGS__, 8, 7, 6, 5, 4, 3, 2, 1)(f, sep, __VA_ARGS__))
#define FIBER_EACH_OF(a, b, c, d, e, f, g, h, count, ...) FIBER_EACH_##count
#define FIBER_EACH_1(f, sep, member) f member
#define FIBER_EACH_2(f, sep, member, ...) f member sep() FIBER_EACH_1(f, sep, __VA_ARGS__)
#define FIBER_EACH_3(f, sep, member, ...) f member sep() FIBER_EACH_2(f, sep, __VA_ARGS__)
#define FIBER_EACH_4(f, sep, member, ...) f member sep() FIBER_EACH_3(f, sep, __VA_ARGS__)
#define FIBER_EACH_5(f, sep, member, ...) f member sep() FIBER_EACH_4(f, sep, __VA_ARGS__)
#define FIBER_EACH_6(f, sep, member, ...) f member sep() FIBER_EACH_5(f, sep, __VA_ARGS__)
#define FIBER_EACH_7(f, sep, member, ...) f member sep() FIBER_EACH_6(f, sep, __VA_ARGS__)
#define FIBER_EACH_8(f, sep, member, ...) f member sep() FIBER_EACH_7(f, sep, __VA_ARGS__)

FIBER_MSG(base_msg_t, (const sender_t*, sender)); // the base of all notices

} // namespace fiber
