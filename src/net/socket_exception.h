#pragma once

#include <utility>

#include "base/errors/exception.h"
#include "base/errors/result.h"
#include "base/names.h"

namespace vorlix {

// Misuse of a connection, such as a packet that is too long for it. What the other end does is a result.
class socket_exception_t : public exception_t {
public:
    explicit socket_exception_t(string_t text, result_t result = {})
        : exception_t(std::move(text)), result_(result) {}

    result_t result() const { return result_; }

private:
    result_t result_;
};

} // namespace vorlix
