#pragma once

#include <cstddef>
#include <span>

#include "actor/stack_switch.h"

namespace fiber {

// One strand of code on a thread, with all that must change when the thread goes from one to another: the
// stack with its registers, the C++ runtime's list of exceptions being handled, and what memory and thread
// checkers know. Every context of a thread belongs to that thread.
class context_t {
public:
    static constexpr size_t stack_size = 524288;

    context_t() = default; // the code that runs on the thread's own stack

    // Code on a stack of its own. It begins when first switched to, and ends in exit_to(). Nobody can touch
    // the page below the stack, so a call too deep ends the process instead of overwriting what lies there.
    context_t(void (*code)(void*), void* argument);
    ~context_t();
    context_t(const context_t&) = delete;
    context_t& operator=(const context_t&) = delete;

    void switch_to(context_t& next); // returns when something switches back here
    void exit_to(context_t& next);   // never returns

private:
    struct exceptions_t { // the C++ runtime's __cxa_eh_globals
        void* caught = nullptr;
        unsigned int uncaught = 0;
    };
    static void begin(void* self);
    void leave_to(context_t& next, bool for_good);
    void arrive();

    stack_switch_t place_;
    exceptions_t exceptions_;
    std::span<std::byte> stack_; // empty for the thread's own
    void (*code_)(void*) = nullptr;
    void* argument_ = nullptr;

    // What the checkers want to hear.
    context_t* came_from_ = nullptr;
    const void* bottom_ = nullptr;
    size_t size_ = 0;
    void* fake_stack_ = nullptr;
    [[maybe_unused]] void* tsan_fiber_ = nullptr;
    unsigned int valgrind_id_ = 0;
};

} // namespace fiber
