// What the server and the client share below HTTP. Not for other rooms.
#pragma once

#include <array>
#include <boost/asio/generic/stream_protocol.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <memory>
#include <string_view>

#include "common/async/task.h"
#include "common/http/address.h"
#include "common/http/message.h"

namespace kivo::http {

namespace asio = boost::asio;
using Socket = asio::ip::tcp::socket;
using Buffers = std::array<asio::const_buffer, 3>;

// Of a body, so much is received at once: each piece costs two calls of the system, whatever its size.
constexpr std::size_t body_buffer = 128 * 1024;

// Both throw an Error for a host that can't be.
asio::ip::tcp::endpoint to_endpoint(const Address& address);
asio::generic::stream_protocol::endpoint to_any_endpoint(const Address& address);

Address to_address(const asio::ip::tcp::endpoint& endpoint);

// Sends what the socket takes at once and drops it from `buffers`. False when the connection is broken.
bool write_now(Socket& socket, Buffers& buffers);
inline bool all_written(const Buffers& buffers) { return asio::buffer_size(buffers) == 0; }

// Bytes that have been received and not yet used.
class InputBuffer {
 public:
  explicit InputBuffer(std::size_t smallest = 2048) : smallest_(smallest) {}

  std::string_view content() const { return {bytes_.get() + begin_, end_ - begin_}; }
  void consume(std::size_t count) { begin_ += count; }

  // Space for at least `least` bytes more, keeping the buffer within `most` bytes: empty when that is
  // impossible. Moves the content.
  asio::mutable_buffer space(std::size_t least, std::size_t most);
  void received(std::size_t count) { end_ += count; }

  // Gives back the memory of a buffer that has grown, when it's empty.
  void shrink();

 private:
  std::size_t smallest_;  // that is allocated
  std::unique_ptr<char[]> bytes_;
  std::size_t begin_ = 0, end_ = 0, capacity_ = 0;
};

struct Stream::Connection {
  static constexpr std::size_t piece_size = 8 * 1024;
  Socket socket;
  InputBuffer input;
};

}  // namespace kivo::http
