// Local things in the hosted platform's words, for programs that were written for it.
#pragma once

#include "core/records/project.h"

namespace kivo::records {

const char* platform_status(State state);  // "ACTIVE_HEALTHY"

}  // namespace kivo::records
