// The requests of a connection that speaks HTTP/2, side by side. Not for other rooms.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>

#include "common/http/connection.h"

struct nghttp2_session;

namespace kivo::http {

// What such a connection begins with.
constexpr std::string_view http2_preface = "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n";

class Http2 : public std::enable_shared_from_this<Http2> {
 public:
  // `input` has what was received so far, from the preface on. With a `refusal` each request gets that.
  Http2(std::shared_ptr<Shard> shard, Socket& socket, InputBuffer& input, Address peer, std::string refusal);
  ~Http2();

  // Returns when either side has ended the connection and no request is worked on any more.
  Task<> serve();

  void check();  // looks after the time limits
  void stop();   // takes no more requests
  void abort();
  bool idle() const { return requests_.empty(); }

 private:
  struct Exchange;
  class Upload;
  struct Callbacks;
  struct Wake;
  using Clock = Shard::Clock;

  void begin(int stream);
  void start(const std::shared_ptr<Exchange>& exchange);
  void closed(int stream);
  Task<> answer(std::shared_ptr<Exchange> exchange);
  Task<> send(std::shared_ptr<Exchange> exchange, Response response);
  void reset(int stream, unsigned reason);

  Task<> write();
  void end();

  const std::shared_ptr<Shard> shard_;
  Socket& socket_;
  InputBuffer& input_;
  const Address peer_;
  const std::string refusal_;
  nghttp2_session* session_ = nullptr;
  std::map<int, std::shared_ptr<Exchange>> requests_;  // by their streams
  std::set<std::shared_ptr<Exchange>> working_;        // also for streams that are gone
  std::size_t refused_ = 0;
  bool ended_ = false, writing_ = false;
  Clock::time_point idle_since_, write_since_ = Clock::time_point::max();
  std::unique_ptr<Wake> wake_;  // for more to write, more room, or an end
};

}  // namespace kivo::http
