#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "base/bytes/blob.h"

namespace base {

// A password, token or private certificate. Copies share the bytes, which are wiped when the last one lets
// go. It has no text form, so that it can't get into the log.
class protected_blob_t {
public:
    protected_blob_t() = default;
    explicit protected_blob_t(
        std::span<const uint8_t> secret) // a copy: whoever brings the bytes wipes theirs
        : secret_(std::make_shared<secret_t>(secret)) {}

    bool is_set() const { return secret_ != nullptr; }
    std::span<const uint8_t> bytes() const {
        return secret_ ? secret_->block.bytes() : std::span<const uint8_t>();
    }

private:
    struct secret_t {
        explicit secret_t(std::span<const uint8_t> bytes) : block(bytes) {}
        ~secret_t() { block.wipe(); }
        blob_t block;
    };
    std::shared_ptr<secret_t> secret_;
};

} // namespace base
