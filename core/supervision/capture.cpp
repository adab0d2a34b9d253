#include "core/supervision/capture.h"

#include <sys/statvfs.h>

#include <algorithm>
#include <array>
#include <boost/asio/buffer.hpp>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <set>

#include "common/async/blocking.h"
#include "common/desktop_protocol.h"
#include "common/failures.h"
#include "common/text.h"
#include "common/utf8.h"
#include "core/supervision/failures.h"

namespace kivo::supervision {
namespace asio = boost::asio;
namespace {

constexpr size_t longest_line = 3000;  // with its line feed

constexpr std::string_view app_mark = "compute[";  // before what an app prints

constexpr std::string_view own_mark = "kivo-wasm: ";  // before what the runtime itself says

// Of the runtime itself: others may quote anything.
bool tells_failed_start(std::string_view line) {
  constexpr std::string_view words[] = {" failed",         " did not start",  " did not come up",
                                        "cannot ",         " before it was ", " was not ready",
                                        " keeps crashing", "'s migrations "};
  return line.starts_with(own_mark) && !line.ends_with(" during shutdown") &&
         std::ranges::any_of(words, [&](std::string_view word) { return line.find(word) != line.npos; });
}

// And of its database, whatever came of it.
bool tells_of_database(std::string_view line) {
  constexpr std::string_view starts[] = {"kivo-wasm: postgres ",
                                         "kivo-wasm: postgres: ", "kivo-wasm: restarting postgres failed: "};
  return std::ranges::any_of(starts, [&](std::string_view start) { return line.starts_with(start); });
}

// What the database says, by its level: "FATAL", "could not open file".
struct Said {
  std::string_view level, message;
  bool ends() const { return level == "FATAL" || level == "PANIC"; }
};
std::optional<Said> database_said(std::string_view line) {
  const size_t end = line.find(":  ");
  if (!line.starts_with("postgres: ") || end == line.npos) return std::nullopt;
  const std::string_view before = line.substr(0, end);
  return Said{before.substr(before.rfind(' ') + 1), line.substr(end + 3)};
}

// What the database couldn't write has often gone by now.
bool is_full(const std::filesystem::path& disk) {
  struct statvfs room;
  if (::statvfs(disk.c_str(), &room) != 0) return false;
  return room.f_bavail * room.f_frsize < 32 << 20 || (room.f_files > 0 && room.f_favail < 100);
}

// Why the project may end: the runtime says it, or the database with its last words, where the system's
// reason stands behind all else. Whatever other lines hold, somebody may have chosen.
std::optional<Error> reason_of_end(std::string_view line, const std::filesystem::path& directory) {
  if (line.starts_with(own_mark)) return failure_category(line);
  const auto said = database_said(line);
  if (!said || !said->ends()) return std::nullopt;
  if (said->message.ends_with(": Permission denied")) return named_error("files_closed");
  if (said->message.ends_with(": No space left on device") && is_full(directory))
    return named_error("disk_full");
  return std::nullopt;
}

// What earlier lines have to do with later ones.
struct Heard {
  std::set<std::string> parted;  // functions whose last line was perhaps a piece of a longer one
  std::string message, end;      // what the database said last, and why it ended
};

// That a file contains errors is told behind the last of them.
void hear_database(const std::string& line, Heard& heard) {
  const auto said = database_said(line);
  if (!said || !is_utf8(line)) return;
  const std::string message(said->message);
  if (said->ends()) heard.end = (message.ends_with(" contains errors") ? heard.message + "; " : "") + message;
  heard.message = message;
}

void hear_failed_start(const std::string& line, const Capture& capture, Heard& heard) {
  hear_database(line, heard);
  if (!tells_failed_start(line)) return;
  const bool of_database = tells_of_database(line);
  const std::string whole = of_database && !heard.end.empty() ? line + ": " + heard.end : line;
  capture.last_failure->set_own_words(
      Error(redact_token(capture.secrets.apply(whole, 0, {})), of_database ? database_failed : ""));
}

// In parts, where JSON writes it longer than the log takes.
void record_text(const Capture& capture, const std::string& mark, std::string_view text, const Json& about) {
  constexpr size_t most = 3500;  // which leaves room for the rest of the entry
  if (json::to_text(text).size() <= most)
    return capture.telemetry->logs().record(capture.project, "functions", mark + std::string(text), about);
  size_t half = text.size() / 2;
  for (int i = 0; i < 3 && !starts_character(text, half); ++i) --half;
  record_text(capture, mark, text.substr(0, half), about);
  record_text(capture, mark, text.substr(half), about);
}

void record_function(const std::string& line, const Capture& capture, std::set<std::string>& parted) {
  const size_t end = line.find(']');
  const std::string name = line.substr(app_mark.size(), end - app_mark.size());
  const size_t text = end == line.npos ? 0 : std::min(end + 3, line.size());  // a secret may be its name, too
  const bool goes_on = line.size() - text >= desktop::shortest_piece;
  const Redaction::Continued continued = {.from_before = parted.erase(name) > 0, .behind = goes_on};
  if (goes_on) parted.insert(name);
  const auto version = capture.function_versions.find(name);
  const std::string told = redact_token(capture.secrets.apply(line, text, continued));
  record_text(capture, told.substr(0, text), std::string_view(told).substr(std::min(text, told.size())),
              {{"source", "compute"},
               {"untrusted", true},
               {"function", end == line.npos ? Json() : Json(name)},
               {"version", version == capture.function_versions.end() ? Json() : Json(version->second)}});
}

void record_line(const std::string& line, const Capture& capture, Heard& heard) {
  if (!capture.last_failure->serves) hear_failed_start(line, capture, heard);
  installation::Logs& logs = capture.telemetry->logs();
  if (line.starts_with(app_mark)) record_function(line, capture, heard.parted);
  if (auto failure = reason_of_end(line, capture.directory)) {
    logs.record(capture.project, "runtime", failure->message(),
                {{"source", "runtime_stderr"}, {"sanitized", true}});
    const auto known = capture.last_failure->get();
    if (!known || !names_cause(*known) || names_cause(*failure)) capture.last_failure->set(*failure);
  }
}

// Parts what comes into lines.
class Lines {
 public:
  explicit Lines(const Capture& capture) : capture_(capture) {}

  void take(std::string_view rest) {
    while (!rest.empty()) {
      const size_t end = rest.find('\n');
      const std::string_view piece = rest.substr(0, end == rest.npos ? end : end + 1);
      rest.remove_prefix(piece.size());
      too_long_ = too_long_ || line_.size() + piece.size() > longest_line;
      if (!too_long_) line_ += piece;
      if (piece.back() == '\n') end_line();
    }
  }

  void end_line() {
    if (!too_long_ && !line_.empty()) record_line(std::string(trim_end(line_)), capture_, heard_);
    line_.clear();
    too_long_ = false;
  }

 private:
  const Capture& capture_;
  std::string line_;
  bool too_long_ = false;  // such a line is dropped whole
  Heard heard_;
};

}  // namespace

// Looking for secrets takes its time, and a project says as much as it likes.
Task<> capture_runtime_stderr(Fd output, Capture capture) {
  asio::posix::stream_descriptor stream(co_await asio::this_coro::executor, output.release());
  std::array<char, 8192> buffer;
  Lines lines(capture);
  while (true) {
    boost::system::error_code error;
    const size_t size = co_await stream.async_read_some(asio::buffer(buffer),
                                                        asio::redirect_error(asio::use_awaitable, error));
    if (error && error != asio::error::eof) co_return;
    co_await blocking([&] { error ? lines.end_line() : lines.take({buffer.data(), size}); });
    if (error) co_return;
  }
}

}  // namespace kivo::supervision
