#pragma once

#include "base/bytes/protected_blob.h"
#include "net/layered_stream.h"

namespace vorlix {

// A tunnel through a SOCKS 5 proxy (RFC 1928), over a stream that is connected to it. The proxy looks up the
// host's name.
class socks_proxy_stream_t final : public layered_stream_t {
public:
    // With a user and a password it offers a login, but can't go through with it: where the proxy insists on
    // one, the result is result_not_implemented. Other refusals are result_not_supported.
    result_t connect(const string_t& host, uint16_t port, const string_t& user,
                     const protected_blob_t& password, deadline_t deadline);

private:
    result_t open_tunnel(const string_t& host, uint16_t port, bool offers_login, deadline_t deadline);
    result_t skip_address(deadline_t deadline);
};

} // namespace vorlix
