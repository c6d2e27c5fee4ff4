#pragma once

#include "base/bytes/protected_blob.h"
#include "net/layered_stream.h"

namespace vorlix {

// A tunnel through a SOCKS 5 proxy (RFC 1928), over a stream that is connected to it. The proxy looks up the
// host's name.
class socks_proxy_stream_t final : public layered_stream_t {
public:
    // With a user and a password it can log in (RFC 1929). result_proxy_login_required and _failed tell what
    // the proxy makes of that; its other refusals are result_not_supported.
    result_t connect(const string_t& host, uint16_t port, const string_t& user,
                     const protected_blob_t& password, deadline_t deadline);

private:
    result_t open_tunnel(const string_t& host, uint16_t port, const string_t& user,
                         const protected_blob_t& password, deadline_t deadline);
    result_t log_in(const string_t& user, const protected_blob_t& password, deadline_t deadline);
    result_t skip_address(deadline_t deadline);
};

} // namespace vorlix
