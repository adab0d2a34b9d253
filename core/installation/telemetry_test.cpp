/*
 * Checks how paths map to services and how a few counted events come out as samples. The second
 * test reports two responses, a failed start and an exit, then compares the rendered families by
 * index, so it also pins the order of families, samples and labels.
 */
#include "core/installation/telemetry.h"

#include <gtest/gtest.h>

#include <sstream>

namespace kivo::installation {
namespace {

// One line for each sample: suffix, labels in stored order, value. The stream's default of six
// significant digits is enough for 61.005 and prints a whole double such as 1 without a point.
std::string text(const MetricFamily& family) {
  std::ostringstream out;
  for (const auto& sample : family.samples) {
    out << sample.suffix;
    for (const auto& [name, value] : sample.labels) out << ' ' << name << '=' << value;
    out << ' ' << sample.value << '\n';
  }
  return out.str();
}

TEST(Telemetry, KnowsWhoseTrafficAPathIs) {
  const std::pair<const char*, const char*> cases[] = {{"/auth/v1", "other"},
                                                       {"/auth/v1/", "auth"},
                                                       {"/rest/v1/rows", "rest"},
                                                       {"/storage/v1", "other"},
                                                       {"/storage/v1/object", "storage"},
                                                       {"/functions/v1", "other"},
                                                       {"/functions/v1/f", "functions"},
                                                       {"/realtime/", "realtime"},
                                                       {"/realtimes", "other"},
                                                       {"/AUTH/v1/", "other"},
                                                       {"", "other"}};
  for (auto [path, service] : cases) EXPECT_EQ(Telemetry::service(path), service) << path;
}

TEST(Telemetry, CountsWhatHappened) {
  Telemetry telemetry;
  EXPECT_EQ(text(telemetry.families()[0]) + text(telemetry.families()[1]), "");
  telemetry.request("rest", 204, 0.005);
  // 99 belongs to no class and must land in 5xx; 61 seconds lie past the last bound, so only +Inf
  // takes them.
  telemetry.request("rest", 99, 61);
  telemetry.lifecycle("start", false);
  telemetry.unexpected_exit();
  const auto families = telemetry.families();
  EXPECT_EQ(text(families[0]), "_total service=rest status=2xx 1\n_total service=rest status=5xx 1\n");
  EXPECT_NE(text(families[1])
                .find("_sum service=rest 61.005\n_count service=rest 2\n_bucket le=0.005 service=rest 1\n"),
            std::string::npos);
  EXPECT_NE(text(families[1]).find("le=60.0 service=rest 1\n_bucket le=+Inf service=rest 2\n"),
            std::string::npos);
  EXPECT_EQ(text(families[2]), "_total action=start outcome=error 1\n");
  EXPECT_EQ(text(families[3]), "_total 1\n");
}

}  // namespace
}  // namespace kivo::installation
