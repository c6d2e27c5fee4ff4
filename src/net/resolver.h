#pragma once

#include "actor/wait.h"
#include "base/errors/result.h"
#include "base/names.h"
#include "base/net/address.h"
#include "base/text/string.h"

namespace vorlix {

using fiber::deadline_t;

// Turns host names into addresses, for a fiber that waits for them while all others go on.
//
// An address of either kind is a success, and the other one stays zero. vorlix_no_dns_entry when there is
// none; result_timeout, or result_quit when the fiber is to end.
result_t dns_resolve(const string_t& host, ipv4_t& ipv4, ipv6_t& ipv6, deadline_t deadline = {});

} // namespace vorlix
