#pragma once

#include "base/names.h"
#include "base/threads/dispatcher.h"
#include "base/threads/test_support.h"

// For tests only.
namespace app {

// The thread of the windows is the test's own, which looks after its calls while it waits.
class test_ui_t final : public dispatcher_t {
public:
    test_ui_t() { open(); }
    ~test_ui_t() override { close(); }

    using dispatcher_t::run_queued;
    template <class Condition>
    bool comes_true(Condition condition) {
        return eventually([&] {
            run_queued();
            return condition();
        });
    }

private:
    bool is_current() const override { return true; }
    void wake(bool /*was_empty*/) override {}
};

} // namespace app
