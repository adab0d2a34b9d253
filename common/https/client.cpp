#include "common/https/client.h"

#include <curl/curl.h>

#include <memory>

#include "common/async/abortable.h"
#include "common/error.h"
#include "common/version.h"

namespace kivo::https {
namespace {

template <auto free>
struct Free {
  template <class T>
  void operator()(T* thing) const {
    free(thing);
  }
};
using Lines = std::unique_ptr<curl_slist, Free<curl_slist_free_all>>;

struct Incoming {
  CURL* handle;
  const Request& request;
  Answer answer;
  std::exception_ptr failure = nullptr;  // of who receives the body
  bool too_large = false;

  bool is_success() const { return answer.status >= 200 && answer.status <= 299; }
};

size_t take_header(const char* data, size_t, size_t size, void* target) {
  auto& incoming = *static_cast<Incoming*>(target);
  const std::string_view line(data, size);
  const size_t colon = line.find(':');
  if (line.starts_with("HTTP/")) incoming.answer.headers = {};  // an interim answer came before
  if (colon == line.npos) return size;
  std::string_view value = line.substr(colon + 1);
  while (!value.empty() && std::string_view(" \t\r\n").find(value.front()) != value.npos)
    value.remove_prefix(1);
  while (!value.empty() && std::string_view(" \t\r\n").find(value.back()) != value.npos)
    value.remove_suffix(1);
  if (http::valid_name(line.substr(0, colon)) && http::valid_value(value))
    incoming.answer.headers.add(line.substr(0, colon), value);
  return size;
}

size_t take_body(const char* data, size_t, size_t size, void* target) {
  auto& incoming = *static_cast<Incoming*>(target);
  long status = 0;
  curl_easy_getinfo(incoming.handle, CURLINFO_RESPONSE_CODE, &status);
  if (status < 200 || status > 299) return 0;  // nobody reads it
  curl_off_t announced = -1;
  curl_easy_getinfo(incoming.handle, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &announced);
  if (announced >= 0 && incoming.request.length.value_or(announced) != std::uint64_t(announced)) {
    incoming.failure = std::make_exception_ptr(Error("The answer has another length", "wrong_length"));
    return 0;
  }
  if (incoming.request.receive) try {
      incoming.request.receive({data, size});
      return size;
    } catch (...) {
      incoming.failure = std::current_exception();
      return 0;
    }
  incoming.too_large = incoming.answer.body.size() + size > incoming.request.limits.answer;
  if (incoming.too_large) return 0;
  incoming.answer.body.append(data, size);
  return size;
}

// The library sends a request once more where an open connection has turned out to be closed. As it can't get
// a body twice, it does so only before any of that is on its way.
size_t give_body(char* target, size_t, size_t size, void* source) {
  auto& rest = *static_cast<std::string_view*>(source);
  const size_t count = rest.copy(target, size);
  rest.remove_prefix(count);
  return count;
}

Lines header_lines(const Request& request) {
  Lines lines;
  const auto add = [&](const std::string& line) {
    lines.reset(curl_slist_append(lines.release(), line.c_str()));
  };
  for (const auto [name, value] : request.headers) add(std::string(name) + ": " + std::string(value));
  add("Expect:");                                                   // some servers don't know it
  if (!request.headers.find("content-type")) add("Content-Type:");  // none of the library's choice
  return lines;
}

int check_wanted(void* unwanted, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
  return *static_cast<const std::atomic<bool>*>(unwanted);
}

Answer send_now(const Request& request, const std::atomic<bool>& unwanted) {
  const Line handle = request.line ? request.line : open_line();
  const Lines lines = header_lines(request);
  const std::string agent = "kivo-desktop-client/" + std::string(version);
  const auto milliseconds = [](Duration time) {
    return long(std::chrono::duration_cast<std::chrono::milliseconds>(time).count());
  };
  Incoming incoming = {.handle = handle.get(), .request = request, .answer = {}};
  std::string_view body = request.body;
  char reason[CURL_ERROR_SIZE] = "";
  const auto set = [&](auto option, auto value) { curl_easy_setopt(handle.get(), option, value); };
  set(CURLOPT_URL, request.url.c_str());
  set(CURLOPT_PROTOCOLS_STR, "http,https");
  set(CURLOPT_CUSTOMREQUEST, request.method.c_str());
  set(CURLOPT_HTTPHEADER, lines.get());
  set(CURLOPT_USERAGENT, agent.c_str());
  set(CURLOPT_PROXY, "");
  set(CURLOPT_FOLLOWLOCATION, 0L);
  set(CURLOPT_NOSIGNAL, 1L);
  set(CURLOPT_CONNECTTIMEOUT_MS, milliseconds(request.limits.connect_time));
  set(CURLOPT_TIMEOUT_MS, milliseconds(request.limits.total_time));
  if (request.limits.stall_time > Duration::zero()) {
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    set(CURLOPT_LOW_SPEED_TIME, milliseconds(request.limits.stall_time) / 1000);
  }
  set(CURLOPT_ERRORBUFFER, reason);
  set(CURLOPT_HEADERFUNCTION, take_header);
  set(CURLOPT_HEADERDATA, &incoming);
  set(CURLOPT_WRITEFUNCTION, take_body);
  set(CURLOPT_WRITEDATA, &incoming);
  set(CURLOPT_NOPROGRESS, 0L);  // asked at least once a second
  set(CURLOPT_XFERINFOFUNCTION, check_wanted);
  set(CURLOPT_XFERINFODATA, &unwanted);
  if (request.method == "HEAD") set(CURLOPT_NOBODY, 1L);
  if (!request.body.empty() || request.method == "POST") {  // which tells its length even when it has none
    set(CURLOPT_POST, 1L);
    set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.body.size()));
    set(CURLOPT_READFUNCTION, give_body);
    set(CURLOPT_READDATA, &body);
  }
  // Nothing that lies here may be used when the connection is closed, some day.
  const std::shared_ptr<void> end(nullptr, [&](void*) { curl_easy_reset(handle.get()); });
  const CURLcode result = curl_easy_perform(handle.get());
  long status = 0;
  curl_easy_getinfo(handle.get(), CURLINFO_RESPONSE_CODE, &status);
  incoming.answer.status = int(status);
  if (incoming.failure) std::rethrow_exception(incoming.failure);
  if (incoming.too_large) throw Error("The answer is too large", "too_large");
  const bool refused = status >= 300;  // then only the status counts, whatever became of the rest
  if (result == CURLE_OK || refused) return std::move(incoming.answer);
  if (incoming.is_success()) throw Error("The server's answer broke off", "interrupted");
  const std::string why = *reason ? reason : curl_easy_strerror(result);
  if (result == CURLE_OPERATION_TIMEDOUT) throw Error("The server doesn't answer: " + why, "timed_out");
  throw Error(why, "unreachable");
}

}  // namespace

Line open_line() {
  static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
  CURL* const handle = ready == CURLE_OK ? curl_easy_init() : nullptr;
  if (!handle) throw Error("The HTTPS client can't be set up");
  return {handle, curl_easy_cleanup};
}

Task<Answer> send(Request request) {
  co_return co_await abortable_blocking(
      [&](const std::atomic<bool>& unwanted) { return send_now(request, unwanted); });
}

}  // namespace kivo::https
