#include "actor/context.h"

#include <cxxabi.h>
#include <sys/mman.h>
#include <unistd.h>
#include <valgrind/valgrind.h>

#include <cstdlib>
#include <mutex>
#include <utility>
#include <vector>

#include "base/errors/exception.h"
#include "base/names.h"

#if defined(__has_feature) // clang's way to tell what GCC tells by __SANITIZE_...
#if __has_feature(address_sanitizer)
#define __SANITIZE_ADDRESS__
#elif __has_feature(thread_sanitizer)
#define __SANITIZE_THREAD__
#endif
#endif
#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#define ASAN_ONLY(call) call
#else
#define ASAN_ONLY(call)
#endif
#if defined(__SANITIZE_THREAD__)
#include <sanitizer/tsan_interface.h>
#define TSAN_ONLY(call) call
#else
#define TSAN_ONLY(call)
#endif

namespace fiber {

namespace {

// Stacks come and go with every connection, so some are kept for the next ones.
class stack_pool_t {
public:
    std::span<std::byte> take() {
        {
            const std::lock_guard guard(mutex_);
            if (!free_.empty()) {
                std::byte* const stack = free_.back();
                free_.pop_back();
                return {stack, context_t::stack_size};
            }
        }
        const size_t size = guard_size_ + context_t::stack_size;
        constexpr int flags = MAP_PRIVATE | MAP_ANONYMOUS | MAP_STACK | MAP_NORESERVE;
        void* const memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, flags, -1, 0);
        if (memory == MAP_FAILED)
            throw out_of_memory_exception_t();
        if (mprotect(memory, guard_size_, PROT_NONE) != 0) {
            munmap(memory, size);
            throw out_of_memory_exception_t();
        }
        return {static_cast<std::byte*>(memory) + guard_size_, context_t::stack_size};
    }

    void give_back(std::span<std::byte> stack) {
        const std::lock_guard guard(mutex_);
        if (free_.size() < max_free)
            free_.push_back(stack.data());
        else
            munmap(stack.data() - guard_size_, guard_size_ + stack.size());
    }

private:
    static constexpr size_t max_free = 64;

    const size_t guard_size_ = static_cast<size_t>(sysconf(_SC_PAGESIZE));
    std::mutex mutex_;
    std::vector<std::byte*> free_;
};

stack_pool_t& stack_pool() {
    static auto* const pool = new stack_pool_t; // a fiber may end until the very end of the process
    return *pool;
}

} // namespace

context_t::context_t(void (*code)(void*), void* argument)
    : stack_(stack_pool().take()), code_(code), argument_(argument), bottom_(stack_.data()),
      size_(stack_.size()) {
    place_.prepare(stack_, begin, this);
    valgrind_id_ = VALGRIND_STACK_REGISTER(stack_.data(), stack_.data() + stack_.size());
    TSAN_ONLY(tsan_fiber_ = __tsan_create_fiber(0));
}

context_t::~context_t() {
    if (stack_.empty())
        return;
    TSAN_ONLY(__tsan_destroy_fiber(tsan_fiber_));
    VALGRIND_STACK_DEREGISTER(valgrind_id_);
    ASAN_ONLY(__asan_unpoison_memory_region(stack_.data(), stack_.size())); // frames that never returned
    stack_pool().give_back(stack_);
}

void context_t::begin(void* self) {
    auto& context = *static_cast<context_t*>(self);
    context.arrive();
    context.code_(context.argument_);
    std::abort();
}

void context_t::switch_to(context_t& next) {
    leave_to(next, false);
    arrive();
}

void context_t::exit_to(context_t& next) {
    leave_to(next, true);
}

void context_t::leave_to(context_t& next, bool for_good) {
    auto& exceptions = *reinterpret_cast<exceptions_t*>(abi::__cxa_get_globals());
    exceptions_ = std::exchange(exceptions, next.exceptions_);
    next.came_from_ = this;

    ASAN_ONLY(__sanitizer_start_switch_fiber(for_good ? nullptr : &fake_stack_, next.bottom_, next.size_));
    TSAN_ONLY(tsan_fiber_ = __tsan_get_current_fiber());
    TSAN_ONLY(__tsan_switch_to_fiber(next.tsan_fiber_, 0));
    static_cast<void>(for_good);
    place_.switch_to(next.place_);
}

void context_t::arrive() {
    ASAN_ONLY(__sanitizer_finish_switch_fiber(fake_stack_, &came_from_->bottom_, &came_from_->size_));
}

} // namespace fiber
