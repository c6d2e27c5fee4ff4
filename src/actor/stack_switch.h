#pragma once

#include <ucontext.h>

#include <cstddef>
#include <span>

namespace fiber {

// The place where the code on one stack goes on, once something switches to it. Its first switch from a stack
// fills it; prepare() makes it start code on a fresh one. That code never returns.
//
// It comes in two kinds. The standard one asks the kernel for the signal mask at every switch, which takes
// longer than all the rest. A service doesn't change its mask, so where we know the processor we only
// exchange the registers that a called function must preserve.
class ucontext_switch_t {
public:
    void prepare(std::span<std::byte> stack, void (*code)(void*), void* argument);
    void switch_to(ucontext_switch_t& next) { swapcontext(&context_, &next.context_); }

private:
    ucontext_t context_;
};

#if defined(__x86_64__) || defined(__aarch64__)

class register_switch_t {
public:
    void prepare(std::span<std::byte> stack, void (*code)(void*), void* argument);
    void switch_to(register_switch_t& next);

private:
    void* top_ = nullptr; // of the stack, where the registers lie
};
using stack_switch_t = register_switch_t;

#else
using stack_switch_t = ucontext_switch_t;
#endif

} // namespace fiber
