#pragma once

#include <string>
#include <vector>

#include "core/installation/telemetry.h"

namespace kivo::admin {

// OpenMetrics text 1.0.0, end mark included.
std::string open_metrics(const std::vector<installation::MetricFamily>& families);

}  // namespace kivo::admin
