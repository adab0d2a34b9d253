// For tests: what an action is refused with, or "" when it goes through.
#pragma once

#include <string>

#include "common/error.h"

namespace kivo {

std::string refusal(auto action) {
  try {
    action();
  } catch (const Error& error) {
    return error.message();
  }
  return "";
}

}  // namespace kivo
