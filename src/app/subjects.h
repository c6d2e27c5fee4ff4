#pragma once

#include <span>

#include "feature/service_subject.h"

namespace app {

// The subjects that the service has beside its sessions. A new one is a row in subjects.cpp.
std::span<const service_subject_maker_t> service_subjects();

} // namespace app
