// The one exception of both programs: what failed, and why, outermost first.
//
//   try {
//     registry.open();
//   } catch (...) {
//     throw Error::because("Could not open the project registry");
//   }
//
// Where nothing else happens in the handler, within() says the same in one line:
//
//   within("Could not open the project registry", [&] { registry.open(); });
#pragma once

#include <exception>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace kivo {

class Error : public std::exception {
 public:
  // `code` is a stable snake_case name for those who handle this error by kind.
  explicit Error(std::string message, std::string code = "");

  // An error whose cause is the exception being handled.
  static Error because(std::string message, std::string code = "");

  // The exception being handled, whatever its type.
  static Error current();

  // "cannot write settings: No space left on device", by errno.
  static Error system(std::string message, int number);
  static Error system(std::string message);  // takes errno

  // The whole chain in one line, for logs: "outermost: cause: its cause".
  const char* what() const noexcept override { return text_.c_str(); }

  // The outermost message alone, for people.
  const std::string& message() const { return chain_.front(); }
  const std::vector<std::string>& chain() const { return chain_; }

  // The outermost code that any error of the chain has, else "".
  const std::string& code() const { return code_; }

  // errno where the chain began with a system call, else 0.
  int number() const { return number_; }

 private:
  std::vector<std::string> chain_;
  std::string code_, text_;
  int number_ = 0;
};

template <class Action>
decltype(auto) within(std::string_view message, Action&& action) {
  try {
    return std::forward<Action>(action)();
  } catch (...) {
    throw Error::because(std::string(message));
  }
}

}  // namespace kivo
