#pragma once

#include <boost/describe.hpp>
#include <cstdint>
#include <optional>
#include <string>

#include "common/record.h"

namespace kivo::mcp {

struct Settings {
  bool enabled = false;
  std::uint16_t port = 54332;
  bool online_docs = true;                   // offers to search the documentation
  std::optional<std::string> public_origin;  // an HTTPS proxy of the user's own, for assistants elsewhere

  static constexpr record::Rules rules = {.defaulted = {"online_docs"}};
};
BOOST_DESCRIBE_STRUCT(Settings, (), (enabled, port, online_docs, public_origin))

}  // namespace kivo::mcp
