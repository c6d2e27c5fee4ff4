#include "net/stream.h"

namespace vorlix {

result_t stream_t::reconnect(deadline_t) {
    return result_not_implemented;
}

} // namespace vorlix
