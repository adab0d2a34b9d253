// What the process of one app is told when it starts.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "common/fd.h"
#include "common/print.h"
#include "runtime/compute/app/outbound.h"
#include "runtime/services/guest.h"

namespace kivo::compute {

struct GuestPlan {
  std::string name;
  std::filesystem::path layer, snapshot;
  std::string variables = {};  // of a container, whose files don't hold them
  std::uint32_t memory_mb = 0;
  std::vector<Outbound> ways;

  Fd control;   // gives services::Requests; its end asks to stop
  Fd listener;  // whose connections the app gets
  Fd reports;   // takes services::Reports

  void say(const std::string& text) const { print_line("compute[" + name + "]: " + text); }

  // What the app says, which can't give orders to a terminal.
  void say_for_app(std::string line) const {
    for (char& c : line)
      if ((static_cast<unsigned char>(c) < ' ' && c != '\t') || c == 0x7f) c = '?';
    for (size_t at = 0; (at = line.find('\xc2', at)) != line.npos; ++at)  // the same orders in two bytes
      if (at + 1 < line.size() && static_cast<unsigned char>(line[at + 1]) < 0xa0) line.replace(at, 2, "??");
    say(line);
  }
  void report(services::Report report) const { (void)!::write(reports.get(), &report, 1); }
};

}  // namespace kivo::compute
