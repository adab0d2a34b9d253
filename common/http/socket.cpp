/*
 * Translates addresses to and from socket endpoints and moves bytes without waiting. A reader gets
 * room from space(), reads into it, reports the count with received(), then uses content() and
 * consume(); shrink() may follow when nothing is left.
 */
#include "common/http/socket.h"

#include <algorithm>
#include <boost/asio/local/stream_protocol.hpp>
#include <cstring>

#include "common/error.h"

namespace kivo::http {

asio::ip::tcp::endpoint to_endpoint(const Address& address) {
  boost::system::error_code error;
  auto host = asio::ip::make_address(address.host, error);
  if (error) throw Error("Not a numeric address: " + address.host);
  return {host, address.port};
}

asio::generic::stream_protocol::endpoint to_any_endpoint(const Address& address) {
  if (!address.is_unix()) return to_endpoint(address);
  // The host is a directory and the port a file in it: "/run/x" and 80 give "/run/x/80".
  return within("Cannot use " + address.host, [&] {
    return asio::local::stream_protocol::endpoint(address.host + "/" + std::to_string(address.port));
  });
}

Address to_address(const asio::ip::tcp::endpoint& endpoint) {
  return {endpoint.address().to_string(), endpoint.port()};
}

bool write_now(Socket& socket, Buffers& buffers) {
  boost::system::error_code error;
  bool one = buffers[1].size() == 0 && buffers[2].size() == 0;  // which the system takes a little faster
  std::size_t written = one ? socket.write_some(buffers[0], error) : socket.write_some(buffers, error);
  // Spreads the count over the buffers: 7 written of 5, 4 and 3 leaves 0, 2 and 3.
  for (auto& buffer : buffers) {
    std::size_t part = std::min(written, buffer.size());
    buffer += part;
    written -= part;
  }
  // A full socket isn't a failure; the rest stays in `buffers` for the next call.
  return !error || error == asio::error::would_block;
}

asio::mutable_buffer InputBuffer::space(std::size_t least, std::size_t most) {
  std::size_t used = end_ - begin_;
  if (capacity_ - end_ < least) {
    if (used + least > most) return {};
    const bool filled = end_ == capacity_ && capacity_ < most;  // by the last read: there is probably more
    if (capacity_ - used < least || filled) {
      // At least doubles, within `most`: a full 2048 becomes 4096.
      std::size_t capacity = std::min(most, std::max({used + least, smallest_, 2 * capacity_}));
      auto bytes = std::make_unique_for_overwrite<char[]>(capacity);
      if (used) std::memcpy(bytes.get(), bytes_.get() + begin_, used);
      bytes_ = std::move(bytes);
      capacity_ = capacity;
    } else if (used) {
      // Room enough once the used front is dropped. Both ranges may overlap, hence memmove.
      std::memmove(bytes_.get(), bytes_.get() + begin_, used);
    }
    begin_ = 0;
    end_ = used;
  }
  return {bytes_.get() + end_, capacity_ - end_};
}

void InputBuffer::shrink() {
  constexpr std::size_t kept = 4096;
  if (begin_ != end_) return;
  begin_ = end_ = 0;
  if (capacity_ > kept) {
    bytes_.reset();
    capacity_ = 0;
  }
}

}  // namespace kivo::http
