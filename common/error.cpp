/*
 * Builds errors that carry a chain of messages, its text in one line, a code and a number.
 * current() throws the exception in flight again to learn its type, and because() puts a new
 * message ahead of what current() returns. Both must run inside a handler, since a bare throw with
 * no exception in flight ends the program.
 */
#include "common/error.h"

#include <boost/system/system_error.hpp>
#include <cerrno>
#include <system_error>

#if __has_feature(thread_sanitizer)
// Libraries count an object's holders where the sanitizer doesn't see it.
extern "C" const char* __tsan_default_suppressions() {
  return "race:std::__exception_ptr::exception_ptr::_M_release\nrace:libglib-2.0\nrace:libgio-2.0\n";
}
#endif

namespace kivo {

// The text copies from the chain because the message has already been moved there; this needs
// chain_ declared before text_.
Error::Error(std::string message, std::string code)
    : chain_{std::move(message)}, code_(std::move(code)), text_(chain_.front()) {}

Error Error::current() {
  // Handlers go from special to general: std::exception ahead of the others would catch them and
  // lose their codes and numbers.
  try {
    throw;
  } catch (const Error& error) {
    return error;
  } catch (const std::system_error& other) {
    Error error(other.what());
    if (other.code().category() == std::generic_category() ||
        other.code().category() == std::system_category())
      error.number_ = other.code().value();
    return error;
  } catch (const boost::system::system_error& other) {  // its what() tells where in Boost it was thrown
    Error error(other.code().message());
    if (other.code().category() == boost::system::system_category()) error.number_ = other.code().value();
    return error;
  } catch (const std::exception& other) {
    return Error(other.what());
  } catch (...) {
    return Error("unknown error");
  }
}

Error Error::because(std::string message, std::string code) {
  Error cause = current();
  // An empty code takes over the cause's, so it survives further wrapping.
  Error error(std::move(message), code.empty() ? cause.code_ : std::move(code));
  error.text_ += ": " + cause.text_;
  error.chain_.insert(error.chain_.end(), cause.chain_.begin(), cause.chain_.end());
  error.number_ = cause.number_;
  return error;
}

Error Error::system(std::string message, int number) {
  Error error(std::move(message) + ": " + std::generic_category().message(number));
  error.number_ = number;
  return error;
}

Error Error::system(std::string message) {
  // Read first, since the string work that follows may change errno.
  int number = errno;
  return system(std::move(message), number);
}

}  // namespace kivo
