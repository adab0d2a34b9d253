#include "common/error.h"

#include <cerrno>
#include <system_error>

namespace kivo {

Error::Error(std::string message, std::string code)
    : chain_{std::move(message)}, code_(std::move(code)), text_(chain_.front()) {}

Error Error::because(std::string message, std::string code) {
  Error error(std::move(message), std::move(code));
  auto add = [&](std::string cause) {
    error.text_ += ": " + cause;
    error.chain_.push_back(std::move(cause));
  };
  try {
    throw;
  } catch (const Error& cause) {
    for (const std::string& link : cause.chain_) add(link);
    if (error.code_.empty()) error.code_ = cause.code_;
    error.number_ = cause.number_;
  } catch (const std::system_error& cause) {
    add(cause.what());
    if (cause.code().category() == std::generic_category() || cause.code().category() == std::system_category())
      error.number_ = cause.code().value();
  } catch (const std::exception& cause) {
    add(cause.what());
  } catch (...) {
    add("unknown error");
  }
  return error;
}

Error Error::system(std::string message, int number) {
  try {
    throw std::system_error(number, std::generic_category());
  } catch (...) {
    return because(std::move(message));
  }
}

Error Error::system(std::string message) {
  int number = errno;
  return system(std::move(message), number);
}

}  // namespace kivo
