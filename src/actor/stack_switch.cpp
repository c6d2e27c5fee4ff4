#include "actor/stack_switch.h"

#include <cstdint>
#include <new>

namespace fiber {

namespace {

void start(uint32_t code_high, uint32_t code_low, uint32_t argument_high, uint32_t argument_low) {
    const auto joined = [](uint32_t high, uint32_t low) {
        return static_cast<uintptr_t>(uint64_t{high} << 32 | low);
    };
    reinterpret_cast<void (*)(void*)>(joined(code_high, code_low))(
        reinterpret_cast<void*>(joined(argument_high, argument_low)));
}

} // namespace

void ucontext_switch_t::prepare(std::span<std::byte> stack, void (*code)(void*), void* argument) {
    getcontext(&context_);
    context_.uc_stack = {.ss_sp = stack.data(), .ss_flags = 0, .ss_size = stack.size()};
    context_.uc_link = nullptr;
    const uint64_t where = reinterpret_cast<uintptr_t>(code), what = reinterpret_cast<uintptr_t>(argument);
    makecontext(&context_,
                reinterpret_cast<void (*)()>(start),
                4, // makecontext passes nothing wider than an int
                static_cast<uint32_t>(where >> 32),
                static_cast<uint32_t>(where),
                static_cast<uint32_t>(what >> 32),
                static_cast<uint32_t>(what));
}

// The preserved registers lie at the top of a stack that was left, in the order of saved_t. A fresh stack
// begins in fiber_start_stack, which tells unwinders and debuggers that nothing called it.
#if defined(__x86_64__)

struct saved_t {
    uint32_t mxcsr = 0x1f80, x87_control = 0x37f; // as at the start of a process
    void *r15 = nullptr, *r14 = nullptr, *code = nullptr, *argument = nullptr, *rbx = nullptr, *rbp = nullptr;
    void (*go_on)() = nullptr;
};

asm(R"(
    .text
    .globl fiber_switch_stack, fiber_start_stack
    .hidden fiber_switch_stack, fiber_start_stack
fiber_switch_stack:
    .cfi_startproc
    subq $56, %rsp
    .cfi_adjust_cfa_offset 56
    stmxcsr (%rsp)
    fnstcw 4(%rsp)
    movq %r15, 8(%rsp)
    movq %r14, 16(%rsp)
    movq %r13, 24(%rsp)
    movq %r12, 32(%rsp)
    movq %rbx, 40(%rsp)
    movq %rbp, 48(%rsp)
    movq %rsp, (%rdi)
    movq %rsi, %rsp
    ldmxcsr (%rsp)
    fldcw 4(%rsp)
    movq 8(%rsp), %r15
    movq 16(%rsp), %r14
    movq 24(%rsp), %r13
    movq 32(%rsp), %r12
    movq 40(%rsp), %rbx
    movq 48(%rsp), %rbp
    addq $56, %rsp
    .cfi_adjust_cfa_offset -56
    popq %rcx
    .cfi_adjust_cfa_offset -8
    jmpq *%rcx
    .cfi_endproc

fiber_start_stack:
    .cfi_startproc
    .cfi_undefined rip
    movq %r12, %rdi
    callq *%r13
    ud2
    .cfi_endproc
)");

#elif defined(__aarch64__)

struct saved_t {
    void *code = nullptr, *argument = nullptr; // x19, x20
    void* x21_to_x29[9] = {};
    void (*go_on)() = nullptr;
    double d8_to_d15[8] = {};
};

asm(R"(
    .text
    .globl fiber_switch_stack, fiber_start_stack
    .hidden fiber_switch_stack, fiber_start_stack
fiber_switch_stack:
    .cfi_startproc
    sub sp, sp, #160
    .cfi_adjust_cfa_offset 160
    stp x19, x20, [sp]
    stp x21, x22, [sp, #16]
    stp x23, x24, [sp, #32]
    stp x25, x26, [sp, #48]
    stp x27, x28, [sp, #64]
    stp x29, x30, [sp, #80]
    stp d8, d9, [sp, #96]
    stp d10, d11, [sp, #112]
    stp d12, d13, [sp, #128]
    stp d14, d15, [sp, #144]
    mov x9, sp
    str x9, [x0]
    mov sp, x1
    ldp x19, x20, [sp]
    ldp x21, x22, [sp, #16]
    ldp x23, x24, [sp, #32]
    ldp x25, x26, [sp, #48]
    ldp x27, x28, [sp, #64]
    ldp x29, x30, [sp, #80]
    ldp d8, d9, [sp, #96]
    ldp d10, d11, [sp, #112]
    ldp d12, d13, [sp, #128]
    ldp d14, d15, [sp, #144]
    add sp, sp, #160
    .cfi_adjust_cfa_offset -160
    ret
    .cfi_endproc

fiber_start_stack:
    .cfi_startproc
    .cfi_undefined x30
    mov x0, x20
    blr x19
    brk #0
    .cfi_endproc
)");

#endif

#if defined(__x86_64__) || defined(__aarch64__)

extern "C" void fiber_switch_stack(void** left, void* entered);
extern "C" void fiber_start_stack();

void register_switch_t::prepare(std::span<std::byte> stack, void (*code)(void*), void* argument) {
    auto* const saved = new (stack.data() + stack.size() - sizeof(saved_t)) saved_t;
    saved->code = reinterpret_cast<void*>(code);
    saved->argument = argument;
    saved->go_on = fiber_start_stack;
    top_ = saved;
}

void register_switch_t::switch_to(register_switch_t& next) {
    fiber_switch_stack(&top_, next.top_);
}

#endif

} // namespace fiber
