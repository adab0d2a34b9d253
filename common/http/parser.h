// Reads requests or responses from pieces of a connection. Not for other rooms.
#pragma once

#include <algorithm>
#include <boost/beast/http/basic_parser.hpp>
#include <string_view>

#include "common/http/message.h"

namespace kivo::http {

namespace beast = boost::beast;

// Fills `message` with the head; the body comes out piece by piece, as views of what was put in.
template <bool is_request>
class Parser : public beast::http::basic_parser<is_request> {
 public:
  using Message = std::conditional_t<is_request, Request, Response>;
  using Error = beast::error_code;

  explicit Parser(Message& message) : message_(message) {
    message.headers.clear();
    this->body_limit(boost::none);
    this->header_limit(1 << 20);  // the buffer is the limit
  }

  // Returns how much of `input` was used. `error` may be need_more.
  std::size_t read(std::string_view input, Error& error) {
    piece_ = {};
    return this->put({input.data(), input.size()}, error);
  }

  // The piece of the body that the last read() found.
  std::string_view piece() const { return piece_; }

  int version() const { return version_; }  // 10 or 11

  // Whether the length of the body is told in one way only, and one that we understand.
  bool clearly_framed() const {
    if (encodings_) return encodings_ == 1 && lengths_ == 0 && plain_chunked_ && version_ == 11;
    return lengths_ == 0 || (lengths_ == 1 && plain_length_);
  }

 private:
  using View = beast::string_view;

  void on_request_impl(beast::http::verb, View method, View target, int version, Error&) override {
    version_ = version;
    if constexpr (is_request) {
      message_.method = std::string_view(method);
      message_.target = std::string_view(target);
    }
  }
  void on_response_impl(int status, View, int version, Error&) override {
    version_ = version;
    if constexpr (!is_request) message_.status = status;
  }
  void on_field_impl(beast::http::field field, View name, View value, Error&) override {
    if (this->is_header_done()) return;  // a trailer, which nobody needs
    message_.headers.append(name, value);
    if (field == beast::http::field::content_length) {
      ++lengths_;
      plain_length_ = std::all_of(value.begin(), value.end(), [](char c) { return c >= '0' && c <= '9'; });
    } else if (field == beast::http::field::transfer_encoding) {
      ++encodings_;
      plain_chunked_ = same_name(value, "chunked");
    }
  }
  void on_header_impl(Error&) override {}
  void on_body_init_impl(const boost::optional<std::uint64_t>&, Error&) override {}
  std::size_t on_body_impl(View body, Error&) override {
    piece_ = body;
    return body.size();
  }
  void on_chunk_header_impl(std::uint64_t, View, Error&) override {}
  std::size_t on_chunk_body_impl(std::uint64_t, View body, Error&) override {
    piece_ = body;
    return body.size();
  }
  void on_finish_impl(Error&) override {}

  Message& message_;
  std::string_view piece_;
  int version_ = 11, lengths_ = 0, encodings_ = 0;
  bool plain_length_ = false, plain_chunked_ = false;
};

}  // namespace kivo::http
