/*
 * Answers requests for static files and streams open files as response bodies. serve_file() turns
 * the request path into a checked relative name, has open_below() resolve and open it, and hands
 * the descriptor to a FileBody, which reads on as the sender asks for more. Opening by name and
 * reading are awaited through blocking(). The size that fstat() gave at the start is the length
 * the body keeps to.
 */
#include "common/http/files.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cstdio>

#include "common/async/blocking.h"
#include "common/error.h"
#include "common/fd.h"
#include "common/http/url.h"
#include "common/text.h"

namespace kivo::http {

namespace {

constexpr std::size_t piece_size = 256 * 1024;

// Reads the file by pieces, while they are sent.
class FileBody : public Body::Source {
 public:
  FileBody(Fd file, std::uint64_t size) : file_(std::move(file)), size_(size) {}

  // The view points into piece_, which the next call overwrites, so a piece must be used up before
  // more is asked for.
  Task<std::string_view> read() override {
    // Stays within the size fixed at the start even if the file grows. With full reads, 600000
    // bytes come as 262144, 262144 and 75712; then an empty view marks the end.
    piece_.resize(std::min<std::uint64_t>(piece_size, size_ - position_));
    if (piece_.empty()) co_return "";
    std::size_t count = co_await blocking([this] {
      ssize_t count = ::pread(file_.get(), piece_.data(), piece_.size(), position_);
      if (count < 0) throw Error::system("Cannot read a file that is being sent");
      // size() has promised more bytes, so an early end can't pass for the normal one.
      if (count == 0) throw Error("A file became shorter while it was being sent");
      return static_cast<std::size_t>(count);
    });
    // pread() may give less than asked for; the next call goes on from there.
    position_ += count;
    co_return std::string_view(piece_).substr(0, count);
  }
  std::optional<std::uint64_t> size() const override { return size_; }

 private:
  Fd file_;
  std::uint64_t size_, position_ = 0;
  std::string piece_;
};

struct Found {
  Fd file;
  struct stat status;
};

// The regular file below `root`, whose links don't lead out of it.
std::optional<Found> open_below(const std::filesystem::path& root, const std::string& relative) {
  std::error_code error;
  auto home = std::filesystem::canonical(root, error);
  if (error) return std::nullopt;
  // A `relative` that begins with a slash replaces `home` altogether, which the comparison below
  // catches.
  auto path = std::filesystem::canonical(home / relative, error);
  // Compares whole path components, not letters: with /srv/www as home, /srv/www/a passes and
  // /srv/www2/a doesn't.
  if (error || std::mismatch(home.begin(), home.end(), path.begin(), path.end()).first != home.end())
    return std::nullopt;
  // O_NONBLOCK keeps open() from waiting for the writer of a FIFO, which S_ISREG then turns away.
  // O_NOFOLLOW refuses a link that has taken the last place since the path was resolved.
  Found found{Fd(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK)), {}};
  if (!found.file || ::fstat(found.file.get(), &found.status) != 0 || !S_ISREG(found.status.st_mode))
    return std::nullopt;
  return found;
}

}  // namespace

// Sends from offset 0 wherever the descriptor stands, since pread() ignores its position.
Body file_body(Fd file) {
  struct stat about;
  if (::fstat(file.get(), &about) != 0) throw Error::system("Cannot read a file that is to be sent");
  return Body(std::make_shared<FileBody>(std::move(file), static_cast<std::uint64_t>(about.st_size)));
}

std::string_view media_type(std::string_view name) {
  constexpr std::pair<std::string_view, std::string_view> types[] = {
      {".html", "text/html; charset=utf-8"},
      {".js", "text/javascript; charset=utf-8"},
      {".mjs", "text/javascript; charset=utf-8"},
      {".css", "text/css; charset=utf-8"},
      {".json", "application/json"},
      {".map", "application/json"},
      {".webmanifest", "application/manifest+json"},
      {".wasm", "application/wasm"},
      {".svg", "image/svg+xml"},
      {".png", "image/png"},
      {".jpg", "image/jpeg"},
      {".jpeg", "image/jpeg"},
      {".gif", "image/gif"},
      {".webp", "image/webp"},
      {".avif", "image/avif"},
      {".ico", "image/x-icon"},
      {".woff2", "font/woff2"},
      {".woff", "font/woff"},
      {".ttf", "font/ttf"},
      {".txt", "text/plain; charset=utf-8"},
      {".md", "text/markdown; charset=utf-8"},
      {".xml", "application/xml"},
      {".pdf", "application/pdf"},
      {".zip", "application/zip"},
  };
  // Without a dot, rfind() gives npos, min() makes that the size, and the empty extension matches
  // no entry.
  std::string_view extension = name.substr(std::min(name.rfind('.'), name.size()));
  for (auto [known, type] : types) {
    if (same_name(extension, known)) return type;
  }
  return "application/octet-stream";
}

// `request` must outlive the task: its headers are read after the wait for the file.
Task<Response> serve_file(const Request& request, std::filesystem::path root, std::string_view path) {
  if (request.method != "GET" && request.method != "HEAD") {
    Response response = reply(405);
    response.headers.add("allow", "GET,HEAD");
    co_return response;
  }
  while (path.starts_with('/')) path.remove_prefix(1);
  auto decoded = percent_decode(path);
  // Checked after decoding, so that dots written as %2e count too. A zero byte would cut the name
  // short at c_str().
  bool sound =
      decoded && !decoded->empty() && decoded->find('\0') == decoded->npos && !has_dot_segment(*decoded);
  if (!sound) co_return reply(404);
  auto found = co_await blocking([&] { return open_below(root, *decoded); });
  if (!found) co_return reply(404);

  Response response;
  const struct stat& status = found->status;
  std::array<char, 64> tag;
  // Nanoseconds are padded to eight hex digits, so they can't be confused with the seconds before
  // them: 4096 bytes changed at 1 s and 5 ns give "1000-100000005".
  std::snprintf(tag.data(), tag.size(), "\"%llx-%llx%08lx\"", static_cast<unsigned long long>(status.st_size),
                static_cast<unsigned long long>(status.st_mtim.tv_sec),
                static_cast<unsigned long>(status.st_mtim.tv_nsec));
  response.headers.add("etag", tag.data());
  response.headers.add("cache-control", "no-cache");
  if (request.headers.has_token("if-none-match", tag.data()) || request.headers.get("if-none-match") == "*") {
    response.status = 304;
    co_return response;
  }
  response.headers.add("content-type", media_type(*decoded));
  // Only the descriptor moves out of `found`, so `status`, a reference into it, still holds.
  response.body = Body(std::make_shared<FileBody>(std::move(found->file), status.st_size));
  co_return response;
}

}  // namespace kivo::http
