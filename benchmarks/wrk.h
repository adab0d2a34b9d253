// What the load generator wrk reports. Needs Debian's wrk.
#pragma once

#include <string>
#include <vector>

#include "common/error.h"
#include "common/files.h"
#include "common/process.h"

namespace kivo {

struct Load {
  double requests_a_second, median_milliseconds;
};

// As many requests as the connections can carry, one after the other on each. Throws unless all succeed.
inline Load load(const std::string& url, int connections, int seconds,
                 const std::vector<std::string>& headers = {}) {
  // wrk refuses more threads than connections, so fewer than 4 connections get one thread.
  // --latency makes it print the line with 50% that is read below.
  std::vector<std::string> arguments = {"-t" + std::to_string(connections < 4 ? 1 : 4),
                                        "-c" + std::to_string(connections), "-d" + std::to_string(seconds),
                                        "--latency", url};
  for (const std::string& header : headers) arguments.insert(arguments.end(), {"-H", header});
  Pipe output = make_pipe();
  Child wrk = start(
      {.program = "/usr/bin/wrk", .arguments = arguments, .descriptors = {{1, output.write.get()}, {2, 2}}});
  // While this process holds the write end, too, the pipe would never come to its end.
  output.write.reset();
  const std::string report = files::read(output.read, 1 << 20);
  // Points into the report, just behind the label, and so is valid as long as the report is.
  auto after = [&](const std::string& label) {
    const size_t at = report.find(label);
    if (at == report.npos) throw Error("wrk failed: " + report);
    return report.c_str() + at + label.size();
  };
  // Waits after reading, since wrk could block on a full pipe. Failed requests don't change its
  // exit status, so the report is searched for them.
  if (!wrk.wait().success() || report.find("Non-2xx") != report.npos ||
      report.find("Socket errors") != report.npos)
    throw Error("wrk failed: " + report);
  char* unit = nullptr;
  // strtod skips the spaces and stops at the unit: 635.00us becomes 635 * 0.001 = 0.635, and 1.20s
  // becomes 1200.
  const double median = std::strtod(after(" 50%"), &unit);
  const double milliseconds = *unit == 'u' ? 0.001 : *unit == 'm' ? 1 : 1000;
  return {std::strtod(after("Requests/sec:"), nullptr), median * milliseconds};
}

}  // namespace kivo
