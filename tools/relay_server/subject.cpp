#include "subject.h"

namespace relay_server {

std::vector<subject_t::maker_t>& subject_t::makers() {
    static std::vector<maker_t> all;
    return all;
}

std::vector<std::unique_ptr<subject_t>> subject_t::make_all(relay_t& relay) {
    std::vector<std::unique_ptr<subject_t>> made;
    for (const maker_t make : makers())
        made.push_back(make(relay));
    return made;
}

} // namespace relay_server
