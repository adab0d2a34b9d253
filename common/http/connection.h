// One connection of a server, and what those of one thread share. Not for other rooms.
#pragma once

#include <boost/asio/cancellation_signal.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/intrusive/list.hpp>
#include <ctime>
#include <memory>
#include <optional>
#include <string>

#include "common/http/holders.h"
#include "common/http/parser.h"
#include "common/http/server.h"
#include "common/http/socket.h"

namespace kivo::http {

class Connection;
class Http2;

// The response to a request whose handler has failed. What comes of a client that has `gone` is no news.
Response answer_to(const std::exception& error, const Request& request, bool gone);

// Tells of a response whose body has failed on the way, if there was anybody to hear it.
void print_cut_off(const std::exception& error, const Request& request, bool gone);

using Listed = boost::intrusive::list_base_hook<boost::intrusive::link_mode<boost::intrusive::auto_unlink>>;

// All that a server does on one thread. Only that thread touches it.
class Shard : public std::enable_shared_from_this<Shard> {
 public:
  using Clock = std::chrono::steady_clock;

  Shard(const Executor& thread, Handler handler, const ServerOptions& options,
        std::shared_ptr<Holders> holders);

  // `place` is held as long as the connection is served. With a `refusal` it gets that instead.
  void serve(Socket socket, Address peer, std::shared_ptr<void> place, std::string refusal);

  // Ends the connection that has been idle longest, or, for a holder, the oldest of his where none is. False
  // if there is none.
  bool end_one(const std::optional<Holder>& holder);

  // Puts the connection behind those that have been idle for longer.
  void rest(Connection& connection);

  // Ends idle connections, and the others after the response in progress.
  void stop();
  void abort();

  const Executor thread;
  const Handler handler;
  const ServerOptions options;
  const std::shared_ptr<Holders> holders;
  bool stopping = false;

  // A clock for limits that is read without asking the system: a little slow.
  Clock::time_point now = Clock::now();

  // For the head of a response, which is written before anything else runs.
  std::string scratch;

  // "Date: Thu, 01 Jan 1970 00:00:00 GMT\r\n"
  const std::string& date();

 private:
  void tick();
  template <class Action>
  void each(Action action);

  boost::intrusive::list<Connection, boost::intrusive::base_hook<Listed>,
                         boost::intrusive::constant_time_size<false>>
      connections_;
  asio::steady_timer timer_;
  std::time_t date_time_ = 0;
  std::string date_;
};

class Connection : public std::enable_shared_from_this<Connection>, public Listed {
 public:
  Connection(std::shared_ptr<Shard> shard, Socket socket, Address peer, std::string refusal);
  ~Connection() { end(); }

  // Answers requests until either side ends the connection.
  Task<> serve();
  void end();

  // Looks after the time limits, and whether the client of a request in progress is still there.
  void check();
  void stop();
  void abort();
  // Whether nobody needs it: no request is in progress, or its client has stopped in the middle of one.
  bool idle() const;
  const std::optional<Holder>& holder() const { return holder_; }
  void give_way();
  asio::cancellation_slot slot() { return abort_.slot(); }

 private:
  class Upload;
  enum class Framing { none, sized, chunked, until_close };
  enum class State { idle, busy, taken_over, ending };

  Task<bool> speaks_http2();
  Task<bool> read_head();
  void note_holder();
  Task<bool> receive(std::size_t most);
  Task<std::string_view> read_body();
  void skip_received_body();

  Task<Response> answer();
  Response refusal(const std::exception& error);
  Task<bool> refuse(int status, std::string why = "");

  Framing write_head(std::string& out, const Response& response);
  Task<bool> send(Response& response);
  Task<bool> stream(Body body, Framing framing, std::string head);
  Task<bool> write(std::string head, std::string_view body = {}, std::string_view tail = {});

  Task<> take_over(Response& response);
  Task<> linger();

  std::shared_ptr<Shard> shard_;
  Socket socket_;
  const std::string refusal_;
  InputBuffer input_;
  Request request_;
  std::optional<Parser<true>> parser_;
  Upload* upload_ = nullptr;
  std::optional<Holder> holder_;
  std::shared_ptr<Http2> http2_;
  std::weak_ptr<Stream::Connection> taken_over_;

  State state_ = State::idle;
  bool served_ = false;  // a request before this one
  bool keep_alive_ = true;
  bool body_read_ = true;  // to its end
  bool expects_continue_ = false;
  bool bad_body_ = false;
  bool expired_ = false;
  bool aborted_ = false;
  Shard::Clock::time_point deadline_ = Shard::Clock::time_point::max();
  Shard::Clock::time_point stalled_at_ =
      Shard::Clock::time_point::max();  // unless more of a body comes or goes
  Shard::Clock::time_point waiting_since_ =
      Shard::Clock::time_point::max();  // for more of a streamed response
  asio::cancellation_signal abort_;
};

}  // namespace kivo::http
