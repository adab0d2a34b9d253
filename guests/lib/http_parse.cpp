/*
 * Parses heads and cuts bodies out of bytes that the caller has buffered, without waiting for more
 * itself. The caller first finds the end of the head with head_size(), gives exactly that much to
 * read_head(), and then lets BodyReader::begin() choose from the headers how the body is
 * delimited. After that it calls next() repeatedly, dropping from its buffer as many bytes as each
 * call reports. Only BodyReader keeps state between calls.
 */
#include "guests/lib/http_parse.h"

#include <algorithm>

#include "guests/lib/text.h"

namespace kivo::guests {
namespace {

constexpr size_t most_headers = 100, longest_chunk_line = 100;

// Without spaces and control characters.
bool is_visible(std::string_view text) {
  return std::none_of(text.begin(), text.end(),
                      [](unsigned char byte) { return byte <= ' ' || byte == 0x7f; });
}

// Reads "Name: value" lines up to the empty one.
int read_headers(std::string_view lines, Headers& headers) {
  // The lines must end with the empty one, as they do when head_size() measured the head. Lines
  // are counted, not distinct names, so repeating one header 101 times gives 431 too.
  size_t count = 0;
  while (lines != "\r\n") {
    const size_t end = lines.find("\r\n");
    if (end == lines.npos) return 400;
    std::string_view value = lines.substr(0, end), name = cut(value, ':');
    // A name as long as the line means that there was no colon. Blanks in the name are refused as
    // well, and with them "Name : value" and continued lines that start with a blank.
    if (name.empty() || name.size() == end || !is_visible(name)) return 400;
    // The length is given because the literal begins with a zero byte, which would otherwise end
    // it.
    if (value.find_first_of(std::string_view("\0\r\n", 3)) != value.npos) return 400;
    if (++count > most_headers) return 431;
    headers.add(std::string(name), std::string(trim_blanks(value)));
    lines.remove_prefix(end + 2);
  }
  return 0;
}

}  // namespace

const std::string* Headers::find(std::string_view name) const {
  for (const auto& [known, value] : fields_)
    if (same_letters(known, name)) return &value;
  return nullptr;
}

std::string Headers::get(std::string_view name) const {
  const std::string* value = find(name);
  return value ? *value : std::string();
}

void Headers::add(std::string name, std::string value) {
  for (auto& [known, before] : fields_)
    if (same_letters(known, name)) {
      // Joining keeps a repeated header visible to whoever checks it: "gzip" and "chunked" on two
      // lines become "gzip, chunked", which begin() refuses with 501.
      before += ", " + value;
      return;
    }
  fields_.emplace_back(std::move(name), std::move(value));
}

void Headers::set(std::string name, std::string value) {
  std::erase_if(fields_, [&](const auto& field) { return same_letters(field.first, name); });
  fields_.emplace_back(std::move(name), std::move(value));
}

bool has_word(std::string_view list, std::string_view word) {
  while (!list.empty())
    if (same_letters(trim_blanks(cut(list, ',')), word)) return true;
  return false;
}

size_t head_size(std::string_view received, size_t known) {
  // Up to three bytes of the four that end a head may have been there before, so the search steps
  // back by three: with 10 known bytes it starts at 7. Below 3 the subtraction would wrap around.
  const size_t end = received.find("\r\n\r\n", known < 3 ? 0 : known - 3);
  return end == received.npos ? 0 : end + 4;
}

std::string RequestHead::client() const {
  const std::string from = headers.get("x-forwarded-for");
  // Takes the last entry, the one added nearest to us: "a, b" gives "b". Without a comma, npos + 1
  // wraps to 0 and the whole text is taken.
  return std::string(trim_blanks(std::string_view(from).substr(from.rfind(',') + 1)));
}

// Needs a head that head_size() found complete, since the first line end is used unchecked. For
// "GET /a?b=1 HTTP/1.1" the path is "/a" and the query "b=1", neither of them decoded.
int read_head(std::string_view head, RequestHead& request) {
  const size_t end = head.find("\r\n");
  std::string_view line = head.substr(0, end);
  const std::string_view method = cut(line, ' '), target = cut(line, ' ');
  if (method.empty() || !target.starts_with('/') || !line.starts_with("HTTP/1.")) return 400;
  if (!is_visible(method) || !is_visible(target)) return 400;
  request.old = line == "HTTP/1.0";
  request.method = method;
  std::string_view query = target;
  request.path = cut(query, '?');
  request.query = query;
  return read_headers(head.substr(end + 2), request.headers);
}

bool read_head(std::string_view head, ResponseHead& response) {
  const size_t end = head.find("\r\n");
  std::string_view line = head.substr(0, end);
  if (!cut(line, ' ').starts_with("HTTP/1.")) return false;
  const auto status = whole_number(cut(line, ' '), 999);
  if (!status || *status < 100) return false;
  response.status = int(*status);
  return !read_headers(head.substr(end + 2), response.headers);
}

int BodyReader::begin(const Headers& headers, bool until_close) {
  *this = BodyReader();
  const std::string *coding = headers.find("transfer-encoding"), *length = headers.find("content-length");
  // With both headers, two readers could disagree about where the body ends and the next request
  // begins.
  if (coding && length) return 400;
  if (coding) {
    if (!same_letters(*coding, "chunked")) return 501;
    chunked_ = true;
  } else if (length) {
    const auto size = whole_number(*length);
    if (!size) return 400;
    size_ = left_ = *size;
  } else {
    until_close_ = until_close;
    if (until_close) left_ = INT64_MAX;
  }
  // Without any length and without until_close nothing is left, so the body is complete at once,
  // as with a length of 0.
  complete_ = !chunked_ && !left_;
  return 0;
}

// The part is a view into `received`, valid only as long as those bytes stay. For
// "5\r\nhello\r\n0\r\n\r\n" the first call gives "hello" and uses 8 bytes, and the second uses the
// other 7 and completes the body.
long BodyReader::next(std::string_view received, std::string_view& part) {
  part = {};
  if (complete_) return 0;
  size_t line = 0;  // before the part
  if (chunked_ && !left_) {
    // "SIZE\r\n" and, behind every chunk but the first, a line end before that.
    const size_t start = first_ ? 0 : 2;
    if (received.size() < start) return 0;
    if (start && received.substr(0, 2) != "\r\n") return -1;
    const size_t end = received.find("\r\n", start);
    // Returning 0 changes no state, so the next call reads the same line again from its start,
    // with more bytes behind it.
    if (end == received.npos) return received.size() > longest_chunk_line ? -1 : 0;
    const std::string_view size = received.substr(start, end - start);
    const size_t digits = std::min(size.find_first_not_of("0123456789abcdefABCDEF"), size.size());
    const bool ends_there = digits == size.size() || size[digits] == ';' || size[digits] == ' ';
    // Twelve hex digits are at most 48 bits, which can't overflow `left_`.
    if (!digits || digits > 12 || !ends_there || size.find('\n') != size.npos) return -1;
    for (char digit : size.substr(0, digits))
      left_ = left_ * 16 + (digit <= '9' ? digit - '0' : (digit | 32) - 'a' + 10);
    line = end + 2;
    // Both `left_` and `first_` are untouched here, so an incomplete ending is simply tried again.
    // Trailing headers in place of the empty line are refused.
    if (!left_) {  // the last: an empty line follows
      if (received.size() < line + 2) return 0;
      if (received.substr(line, 2) != "\r\n") return -1;
      complete_ = true;
      return long(line + 2);
    }
    first_ = false;
  }
  // May be empty when only the size line has come; the result is then still above 0, and the
  // caller must drop that line.
  part = received.substr(line, size_t(std::min<std::int64_t>(left_, std::int64_t(received.size() - line))));
  left_ -= std::int64_t(part.size());
  complete_ = !chunked_ && !left_;
  return long(line + part.size());
}

const char* status_name(int status) {
  static constexpr struct {
    int status;
    const char* name;
  } names[] = {{100, "Continue"},
               {101, "Switching Protocols"},
               {200, "OK"},
               {201, "Created"},
               {202, "Accepted"},
               {204, "No Content"},
               {206, "Partial Content"},
               {300, "Multiple Choices"},
               {302, "Found"},
               {303, "See Other"},
               {304, "Not Modified"},
               {400, "Bad Request"},
               {401, "Unauthorized"},
               {403, "Forbidden"},
               {404, "Not Found"},
               {405, "Method Not Allowed"},
               {406, "Not Acceptable"},
               {408, "Request Timeout"},
               {409, "Conflict"},
               {410, "Gone"},
               {411, "Length Required"},
               {412, "Precondition Failed"},
               {413, "Content Too Large"},
               {415, "Unsupported Media Type"},
               {416, "Range Not Satisfiable"},
               {422, "Unprocessable Content"},
               {423, "Locked"},
               {429, "Too Many Requests"},
               {431, "Request Header Fields Too Large"},
               {460, "Checksum Mismatch"},
               {500, "Internal Server Error"},
               {501, "Not Implemented"},
               {502, "Bad Gateway"},
               {503, "Service Unavailable"},
               {504, "Gateway Timeout"},
               {507, "Insufficient Storage"}};
  for (const auto& known : names)
    if (known.status == status) return known.name;
  return "Unknown";
}

void add_header(std::string& out, std::string_view name, std::string_view value) {
  out.append(name) += ": ";
  // "a\r\nb" becomes "ab", so a value can't begin a header of its own. The cast keeps bytes from
  // 0x80 up, which may be negative as char. The name isn't filtered.
  for (char byte : value)
    if ((static_cast<unsigned char>(byte) >= ' ' && byte != 0x7f) || byte == '\t') out += byte;
  out += "\r\n";
}

}  // namespace kivo::guests
