#include "net/record_port.h"

#include "base/bytes/reader.h"

namespace vorlix {

void record_port_t::start() {
    stop();
    fiber_ = ref_ptr(&fiber::calling_fiber());
    fiber_->add_handler(*this);
    bind_current_loop();
}

void record_port_t::stop() {
    if (!fiber_)
        return;
    fiber_->remove_handler(*this);
    unbind_loop();
    fiber_ = nullptr;
}

// A class may raise more than the registry catches, and here that would end the fiber.
ref_ptr<packet_t> record_port_t::read_record(std::span<const uint8_t> bytes) const {
    try {
        byte_reader_be_t reader(bytes);
        return records_.read(reader);
    } catch (const exception_t& exception) {
        log_write_l4(log_, "a record can't be read: %S", exception.message());
        return nullptr;
    }
}

} // namespace vorlix
