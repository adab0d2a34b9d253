#pragma once

#include <string>
#include <vector>

#include "core/gateway/telemetry.h"

namespace kivo::admin {

// OpenMetrics text 1.0.0, end mark included.
std::string open_metrics(const std::vector<gateway::MetricFamily>& families);

}  // namespace kivo::admin
