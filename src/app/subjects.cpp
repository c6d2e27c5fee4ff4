#include "app/subjects.h"

namespace app {

std::span<const service_subject_maker_t> service_subjects() {
    return {}; // none yet
}

} // namespace app
