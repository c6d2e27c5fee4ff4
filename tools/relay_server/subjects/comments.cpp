#include "base/files/file.h"
#include "base/files/file_system.h"
#include "base/text/format.h"
#include "relay_server/subject.h"

namespace relay_server {
namespace {

// What users want to remember of a session, in comments/NUMBER.
class comments_t final : public subject_t {
public:
    explicit comments_t(relay_t& relay) : subject_t(relay) {
        make_dir_or_throw(folder_);
        answers(&comments_t::keep);
    }

private:
    result_t keep(client_t& /*client*/, const tagged_value_request_t& request,
                  tagged_value_response_t& answer) {
        answer.kind = request.kind;
        if (request.kind != tagged_value_request_t::set_comment)
            return vorlix_not_supported;
        file_t file(string_format("%S/%u", folder_, request.second),
                    file_access_t::read_write,
                    file_creation_t::truncate);
        const bool is_whole = file.is_open() && file.write_text(request.text) == request.text.length();
        return is_whole ? vorlix_success : vorlix_internal_error;
    }

    const string_t folder_ = relay_.folder() + "/comments";
};
const subject_t::entry_t<comments_t> entry;

} // namespace
} // namespace relay_server
