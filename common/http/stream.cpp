/*
 * Passes raw bytes over a connection once HTTP has handed it over. tunnel() joins two such streams
 * with a copy() for each direction, and closes both when the two copies have ended or one has
 * failed.
 */
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/experimental/awaitable_operators.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>

#include "common/http/socket.h"

namespace kivo::http {

Task<std::string_view> Stream::read() const {
  // Keeps the connection alive while this coroutine waits.
  auto connection = connection_;
  InputBuffer& input = connection->input;
  if (input.content().empty()) {
    input.shrink();
    auto space = input.space(Connection::piece_size, Connection::piece_size);
    auto [error, count] =
        co_await connection->socket.async_read_some(space, asio::as_tuple(asio::use_awaitable));
    // The end of input isn't an error: it gives an empty piece.
    if (error && error != asio::error::eof) throw boost::system::system_error(error);
    input.received(count);
  }
  std::string_view piece = input.content();
  // Only moves a position, so the piece stays readable until the next read().
  input.consume(piece.size());
  co_return piece;
}

Task<> Stream::write(std::string_view bytes) const {
  auto connection = connection_;
  co_await asio::async_write(connection->socket, asio::buffer(bytes), asio::use_awaitable);
}

void Stream::end() const {
  boost::system::error_code ignored;
  connection_->socket.shutdown(Socket::shutdown_send, ignored);
}

void Stream::close() const {
  boost::system::error_code ignored;
  connection_->socket.close(ignored);
}

namespace {

Task<> copy(Stream from, Stream to) {
  while (true) {
    std::string_view piece = co_await from.read();
    // Ends one direction only; the other may still have bytes to bring.
    if (piece.empty()) co_return to.end();
    co_await to.write(piece);
  }
}

}  // namespace

Task<> tunnel(Stream a, Stream b) {
  using namespace asio::experimental::awaitable_operators;
  try {
    co_await (copy(a, b) && copy(b, a));
  } catch (const std::exception&) {  // one side has gone: so does the other
  }
  a.close();
  b.close();
}

}  // namespace kivo::http
