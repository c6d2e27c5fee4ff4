#include "net/relay_status.h"

#include <gtest/gtest.h>

namespace vorlix {
namespace {

relay_status_t copy_over_the_wire(const relay_status_t& status) {
    byte_fifo_t bytes;
    byte_writer_be_t writer(bytes);
    record_write(writer, status);

    byte_reader_be_t reader(bytes);
    relay_status_t copy;
    copy.note_attempt("of before", result_timeout);
    record_io_t(reader).record(copy);
    EXPECT_FALSE(reader.failed());
    EXPECT_EQ(reader.remaining(), 0u);
    return copy;
}

TEST(relay_status, arrives_as_it_was_sent) {
    relay_status_t status;
    status.state = relay_state_t::connecting;
    status.waits = 2;
    status.note_attempt("connect_proxy_443", result_timeout);
    status.note_attempt("direct_443", {result_category_t::posix, 111});
    status.last_result = vorlix_unknown;
    status.current_method = "direct_443";
    EXPECT_EQ(copy_over_the_wire(status), status);
}

TEST(relay_status, keeps_the_last_result_of_each_method) {
    relay_status_t status;
    EXPECT_TRUE(status.note_attempt("a", result_timeout));
    EXPECT_TRUE(status.note_attempt("b", result_closed));
    EXPECT_FALSE(status.note_attempt("b", result_closed));
    EXPECT_TRUE(status.note_attempt("a", result_success));
    EXPECT_EQ(status.attempts,
              (array_t<relay_status_t::attempt_t>{{"a", result_success}, {"b", result_closed}}));
}

} // namespace
} // namespace vorlix
