#include "core/supervision/capture.h"

#include <algorithm>
#include <array>
#include <boost/asio/buffer.hpp>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>

#include "common/utf8.h"
#include "core/supervision/failures.h"

namespace kivo::supervision {
namespace asio = boost::asio;
namespace {

constexpr size_t longest_line = 3000;  // with its line feed

// From `begin` on: a secret may be the name of a function, too.
std::string redact(std::string line, size_t begin, const std::vector<std::string>& secrets) {
  constexpr std::string_view mark = "[redacted]";
  for (const std::string& secret : secrets)
    for (size_t at = line.find(secret, begin); at != line.npos; at = line.find(secret, at + mark.size()))
      line.replace(at, secret.size(), mark);
  return redact_token(line);
}

constexpr std::string_view app_mark = "compute[";  // before what an app prints

// What goes wrong for an app, or for a client of the database, ends no runtime, and may quote anything. Only
// a full disk is everybody's trouble.
bool explains_end(std::string_view line, bool serves) {
  if (line.starts_with(app_mark)) return false;
  const bool from_database = line.starts_with("postgres: ") || line.starts_with('\t');
  return !serves || !from_database || line.find("No space left on device") != line.npos;
}

// Of the runtime itself: others may quote anything.
bool tells_failed_start(std::string_view line) {
  constexpr std::string_view words[] = {" failed", " did not start", "cannot ", " before it was ready",
                                        " was not ready"};
  return line.starts_with("kivo-wasm: ") && !line.ends_with(" during shutdown") &&
         std::ranges::any_of(words, [&](std::string_view word) { return line.find(word) != line.npos; });
}

void record_line(const std::string& line, const Capture& capture) {
  if (tells_failed_start(line) && !capture.last_failure->serves)
    capture.last_failure->set_own_words(redact(line, 0, capture.secrets));
  installation::Logs& logs = capture.telemetry->logs();
  if (line.starts_with(app_mark)) {
    const size_t end = line.find(']');
    const Json function =
        end == line.npos ? Json() : Json(line.substr(app_mark.size(), end - app_mark.size()));
    logs.record(capture.project, "functions", redact(line, end == line.npos ? 0 : end, capture.secrets),
                {{"source", "compute"}, {"untrusted", true}, {"function", function}, {"version", nullptr}});
  }
  if (auto failure = failure_category(line)) {
    logs.record(capture.project, "runtime", *failure, {{"source", "runtime_stderr"}, {"sanitized", true}});
    if (!explains_end(line, capture.last_failure->serves)) return;
    const auto known = capture.last_failure->get();
    if (!known || !names_cause(*known) || names_cause(*failure)) capture.last_failure->set(*failure);
  }
}

}  // namespace

Task<> capture_runtime_stderr(Fd output, Capture capture) {
  asio::posix::stream_descriptor stream(co_await asio::this_coro::executor, output.release());
  std::array<char, 8192> buffer;
  std::string line;
  bool too_long = false;  // such a line is dropped whole
  while (true) {
    boost::system::error_code error;
    const size_t size = co_await stream.async_read_some(asio::buffer(buffer),
                                                        asio::redirect_error(asio::use_awaitable, error));
    if (error == asio::error::eof && !line.empty() && !too_long) record_line(line, capture);
    if (error) co_return;

    std::string_view rest(buffer.data(), size);
    while (!rest.empty()) {
      const size_t end = rest.find('\n');
      const std::string_view piece = rest.substr(0, end == rest.npos ? end : end + 1);
      rest.remove_prefix(piece.size());
      too_long = too_long || line.size() + piece.size() > longest_line;
      if (!too_long) line += piece;
      if (piece.back() != '\n') break;
      if (!too_long) record_line(std::string(trim_end(line)), capture);
      line.clear();
      too_long = false;
    }
  }
}

}  // namespace kivo::supervision
