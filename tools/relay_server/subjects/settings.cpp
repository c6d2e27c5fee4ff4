#include <fcntl.h>
#include <unistd.h>

#include "base/bytes/encodings.h"
#include "base/crypto/secrets.h"
#include "base/files/file.h"
#include "relay_server/subject.h"

namespace relay_server {
namespace {

// The texts of shelf_t, and the time. One of the texts is the key by which computers discover each other: the
// relay makes it at its first start.
class settings_t final : public subject_t {
public:
    explicit settings_t(relay_t& relay) : subject_t(relay) {
        answers(&settings_t::give);
        const string_t path = relay_.folder() + "/texts/discovery.key";
        const fd_handle_t file(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
        if (file.is_valid())
            write_fully(file.fd(), bytes_of(blob_to_hex(random_blob(16))));
    }

private:
    result_t give(client_t& /*client*/, const setting_request_t& request, setting_response_t& answer) {
        answer.key = request.key;
        if (request.tag == setting_request_t::tag_t::name)
            return relay_.shelf().read_text(request.name, answer.text);
        if (request.number != setting_request_t::time)
            return vorlix_not_found;
        answer.tag = setting_response_t::tag_t::u64;
        answer.number = relay_.shelf().time_ms();
        return vorlix_success;
    }
};
const subject_t::entry_t<settings_t> entry;

} // namespace
} // namespace relay_server
