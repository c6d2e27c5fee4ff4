#include "actor/stack_switch.h"

#include <gtest/gtest.h>
#include <valgrind/valgrind.h>

#include <vector>

namespace fiber {
namespace {

template <class Switch>
struct two_stacks_t {
    Switch home, away;
    std::vector<double> seen;

    static void run(void* self) {
        auto& both = *static_cast<two_stacks_t*>(self);
        double sum = 0; // lives in a register that must be kept
        for (int i = 1;; ++i) {
            sum += i * 0.5;
            both.seen.push_back(sum);
            both.away.switch_to(both.home);
        }
    }
};

template <class Switch>
class stack_switch : public testing::Test {};
using switches_t = testing::Types<ucontext_switch_t, stack_switch_t>;
TYPED_TEST_SUITE(stack_switch, switches_t);

// Both kinds are tried on every processor, the portable one too where it isn't used.
TYPED_TEST(stack_switch, keeps_what_each_side_was_doing) {
    alignas(16) static std::byte stack[65536];
    VALGRIND_STACK_REGISTER(stack, stack + sizeof(stack));
    two_stacks_t<TypeParam> both;
    both.away.prepare(stack, both.run, &both);
    double product = 1;
    for (int i = 1; i <= 5; ++i) {
        product *= i * 1.5;
        both.home.switch_to(both.away);
    }
    EXPECT_EQ(both.seen, (std::vector<double>{0.5, 1.5, 3, 5, 7.5}));
    EXPECT_EQ(product, 911.25);
}

} // namespace
} // namespace fiber
