// Reads HTTP/1.1 messages out of received bytes. Knows nothing of sockets.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kivo::guests {

// In their order. What came several times under one name stands there once, with commas between.
class Headers {
 public:
  const std::string* find(std::string_view name) const;  // null if missing
  std::string get(std::string_view name) const;          // "" if missing
  void add(std::string name, std::string value);
  void set(std::string name, std::string value);  // in place of what was there

  auto begin() const { return fields_.begin(); }
  auto end() const { return fields_.end(); }

 private:
  std::vector<std::pair<std::string, std::string>> fields_;
};

// Whether a list such as that of Connection or Accept has the word, whatever its case.
bool has_word(std::string_view list, std::string_view word);

// Where the head ends that the bytes begin with; 0 if it isn't all there yet. The first `known` bytes were
// looked at before.
size_t head_size(std::string_view received, size_t known = 0);

struct RequestHead {
  std::string method, path, query;  // as they came; the query without its question mark
  Headers headers;
  bool old = false;  // HTTP/1.0

  std::string client() const;  // the address that asks, as the gateway tells; "" if it doesn't
};
struct ResponseHead {
  int status = 0;
  Headers headers;
};

// Of a whole head. Returns 0, or the status with which to refuse it.
int read_head(std::string_view head, RequestHead& request);
bool read_head(std::string_view head, ResponseHead& response);

// How the body is cut out of what comes.
class BodyReader {
 public:
  // 0, or the status with which to refuse headers that leave its end in doubt. `until_close`: without any,
  // the body ends with the connection.
  int begin(const Headers& headers, bool until_close = false);

  bool complete() const { return complete_; }
  bool until_close() const { return until_close_; }  // its end is that of the connection
  std::optional<std::int64_t> size() const {
    return chunked_ || until_close_ ? std::nullopt : std::optional(size_);
  }

  // Finds the next part at the beginning of the received bytes, and says how many of them it used up: 0 when
  // it takes more to go on, less than 0 when they make no sense.
  long next(std::string_view received, std::string_view& part);

 private:
  bool chunked_ = false, until_close_ = false, complete_ = true, first_ = true;
  std::int64_t size_ = 0, left_ = 0;  // of the body, or of the current chunk
};

const char* status_name(int status);

// Leaves out what would end the header early.
void add_header(std::string& out, std::string_view name, std::string_view value);

}  // namespace kivo::guests
