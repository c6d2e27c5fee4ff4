#pragma once

#include "net/packet_stream.h"
#include "net/tcp_socket.h"
#include "net/tls_stream.h"
#include "relay/packet_client.h"

namespace vorlix {

// How a line between two computers begins, over a socket that is connected. One end is the TLS server, and
// also offers the versions. The flags are those of the hello: the client's own, or what the server hears.
// What comes out is bound to no fiber, and the other end has shown a certificate. The helper is that of
// tls_stream_t::start().
result_t open_line(ref_ptr<tcp_socket_t> socket, const tls_credentials_t& credentials, bool is_server,
                   uint16_t& flags, ref_ptr<packet_stream_t>& stream, dispatcher_t* helper = nullptr);

// Whether large packets get through, too, both ways. Some lines only carry the small ones of the beginning.
// The other end has chosen this line as well, so it answers. The stream is bound to no fiber, before and
// after.
result_t try_large_packets(const ref_ptr<packet_stream_t>& stream);

// For the stream's new fiber.
packet_line_t make_line(const ref_ptr<packet_stream_t>& stream);

blob_t peer_fingerprint(const packet_stream_t& stream);
string_t cipher_text(const packet_stream_t& stream);

} // namespace vorlix
