#pragma once

#include <memory>

#include "base/threads/msg_port.h"
#include "channels/files/file_system.h"

namespace app {

// The answers to one call of a file_system_t, from any thread. They come where the port leads, unless the
// caller has dropped the call.
template <class... Args>
class file_answer_t {
public:
    using then_t = callable_t<void(Args...)>;

    file_answer_t(std::shared_ptr<msg_port_t> port, const std::shared_ptr<then_t>& then)
        : port_(std::move(port)), then_(then) {}

    bool is_wanted() const { return !then_.expired(); }
    template <class... Given>
    void operator()(const Given&... given) const {
        port_->post([then = then_, given...] {
            if (const auto wanted = then.lock())
                (*wanted)(given...);
        });
    }

private:
    std::shared_ptr<msg_port_t> port_;
    std::weak_ptr<then_t> then_;
};

} // namespace app
