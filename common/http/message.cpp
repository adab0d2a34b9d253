#include "common/http/message.h"

#include <algorithm>
#include <boost/asio/ip/address.hpp>
#include <boost/beast/http/status.hpp>

#include "common/error.h"
#include "common/text.h"

namespace kivo::http {

Body::Body(std::string content) : content_(std::move(content)) {}

Task<std::string_view> Body::read() {
  if (size().value_or(0) > limit_) throw Error("length limit exceeded", "body_too_large");
  std::string_view piece;
  if (source_) {
    piece = co_await source_->read();
  } else {
    piece = std::string_view(content_).substr(read_);
  }
  read_ += piece.size();
  if (read_ > limit_) throw Error("length limit exceeded", "body_too_large");
  co_return piece;
}

Task<std::string> Body::text() {
  std::string text;
  text.reserve(std::min<std::uint64_t>(size().value_or(0), 16 << 20));  // as told, which may not be true
  while (true) {
    std::string_view piece = co_await read();
    if (piece.empty()) co_return text;
    text += piece;
  }
}

std::optional<std::uint64_t> Body::size() const { return source_ ? source_->size() : content_.size(); }

namespace {

// "http://host:1/path?query" in its parts; a target in the usual form has only the last.
struct Target {
  std::string_view authority, path_and_query;

  explicit Target(std::string_view target) : path_and_query(target) {
    std::size_t scheme = target.find("://");
    if (target.starts_with('/') || scheme == target.npos) return;
    std::string_view rest = target.substr(scheme + 3);
    authority = rest.substr(0, rest.find_first_of("/?"));
    path_and_query = rest.substr(authority.size());
  }
};

}  // namespace

std::string_view Request::authority() const {
  return method == "CONNECT" ? target : Target(target).authority;
}

std::string_view Request::path() const {
  if (method == "CONNECT") return "";
  std::string_view path = Target(target).path_and_query;
  path = path.substr(0, path.find('?'));
  return path.empty() ? "/" : path;
}

std::optional<std::string_view> Request::query() const {
  std::size_t mark = target.find('?');
  if (mark == target.npos) return std::nullopt;
  return std::string_view(target).substr(mark + 1);
}

std::string Request::path_and_query() const {
  std::string result(path());
  if (auto text = query()) result.append("?").append(*text);
  return result;
}

const std::string& Request::parameter(std::string_view name) const {
  for (auto& [key, value] : parameters) {
    if (key == name) return value;
  }
  throw Error("The route has no parameter \"" + std::string(name) + "\"");
}

std::string client_address(const Request& request) {
  namespace ip = boost::asio::ip;
  std::string_view last;
  for (const auto& [name, value] : request.headers)
    if (same_name(name, "x-forwarded-for")) last = value.substr(value.rfind(',') + 1);
  std::string told(trim_blanks(last));
  if (told.empty()) told = request.peer.is_unix() ? "127.0.0.1" : request.peer.host;
  boost::system::error_code wrong;
  const ip::address client = ip::make_address(told, wrong);
  if (wrong) return "unknown";
  if (client.is_v4()) return client.to_string();
  if (client.is_loopback()) return "127.0.0.1";
  if (client.to_v6().is_v4_mapped()) return ip::make_address_v4(ip::v4_mapped, client.to_v6()).to_string();
  auto bytes = client.to_v6().to_bytes();
  std::fill(bytes.begin() + 7, bytes.end(), 0);
  return ip::make_address_v6(bytes).to_string();
}

Response reply(int status, std::string body, std::string_view content_type) {
  Response response{.status = status, .body = std::move(body)};
  if (!response.body.content()->empty()) response.headers.add("content-type", content_type);
  return response;
}

std::string_view reason(int status) {
  std::string_view phrase =
      boost::beast::http::obsolete_reason(static_cast<boost::beast::http::status>(status));
  return phrase.starts_with('<') ? "" : phrase;
}

}  // namespace kivo::http
