// What Debian's pgbench (postgresql-contrib) reports of a database.
#pragma once

#include <string>
#include <vector>

#include "common/files.h"
#include "common/process.h"
#include "tests/program.h"

namespace kivo {

// Runs pgbench to its end and returns what it printed to both outputs. The caller's options come
// first; the connection and, last, the database's name are added here.
inline std::string pgbench(std::uint16_t port, std::vector<std::string> arguments) {
  Pipe output = make_pipe();
  arguments.insert(arguments.end(),
                   {"-h", "127.0.0.1", "-U", "postgres", "-p", std::to_string(port), "postgres"});
  Child load = start({.program = "/usr/bin/pgbench",
                      .arguments = arguments,
                      .environment = {{"PATH", "/usr/bin:/bin"}, {"PGPASSWORD", password}},
                      .descriptors = {{1, output.write.get()}, {2, output.write.get()}}});
  // While we hold a write end too, the read below would never see the end of the output.
  output.write.reset();
  // Reading comes before waiting, since pgbench would block on a full pipe and never end.
  std::string report = files::read(output.read, 1 << 20);
  if (!load.wait().success()) throw Error("pgbench failed: " + report);
  return report;
}

inline double transactions_a_second(std::uint16_t port, std::vector<std::string> arguments) {
  const std::string report = pgbench(port, std::move(arguments));
  // Skips the six characters of "tps = "; stod then stops at the first character that isn't part
  // of the number.
  return std::stod(report.substr(report.find("tps = ") + 6));
}

}  // namespace kivo
