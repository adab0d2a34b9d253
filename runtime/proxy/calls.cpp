/*
 * Limits what calls to functions may take: memory for bodies that arrive, places for calls that
 * run, and time. receive() reads the beginning of a body and wraps the rest in a Received;
 * answer() then waits for a place, runs the work and, for a streamed response, hands the place on
 * to an Answer. The calls share room_ and taken_, which count the bytes held in all and for each
 * client.
 */
#include "runtime/proxy/calls.h"

#include <algorithm>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/this_coro.hpp>
#include <utility>

#include "common/async/signal.h"
#include "common/error.h"
#include "common/print.h"

namespace kivo::proxy {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr std::size_t received_before = 1 << 20;  // of a body, before its call has a place
constexpr auto longest_wait = 10s, longest_call = 60s;

constexpr const char* busy = "function_busy";
constexpr const char* timeout = "function_timeout";

void tell_of_end(const std::string& function, Clock::time_point end) {
  print_line("compute[" + function + "]: A call was ended, as " +
             (Clock::now() < end ? "its client let it wait" : "it took 60 seconds"));
}

// How long a client may let a function wait: five seconds, which all that he sends or takes gives back to
// him.
class Patience {
 public:
  Clock::time_point begin() { return (since_ = Clock::now()) + left_; }  // gives its end
  void end(std::size_t bytes) {
    // With 4 seconds left, a wait of 1 second and 64 KiB moved, this gives 4 - 1 + 4 = 7, cut to
    // 5: a fast client can't save up time.
    left_ = std::min<Duration>(most, left_ - (Clock::now() - since_) + bytes * 1s / slowest);
  }

 private:
  static constexpr Duration most = 5s;
  static constexpr std::size_t slowest = 16 << 10;  // bytes a second

  Duration left_ = most;
  Clock::time_point since_ = Clock::now();
};

}  // namespace

// A request's body, of which the beginning is there.
class Calls::Received : public http::Body::Source {
 public:
  Received(std::shared_ptr<Calls> calls, std::string client, http::Body body)
      : calls_(std::move(calls)), client_(std::move(client)), size_(body.size()), rest_(std::move(body)) {}
  ~Received() override { give_back(); }

  Task<> begin() {
    // Stops at the first piece that reaches 1 MiB, so text_ may be longer than that by part of a
    // piece.
    while (!whole_ && text_.size() < received_before) {
      const std::string_view piece = co_await rest_.read();
      whole_ = piece.empty();
      take_room(piece.size());
      text_ += piece;
    }
  }

  Task<std::string_view> read() override {
    // The first read hands out text_ itself, without a copy. The view holds until the next read,
    // which frees the text and gives its room back.
    if (!std::exchange(begun_, true) && !text_.empty()) co_return text_;
    give_back();
    if (whole_) co_return "";
    const auto end = patience_.begin();
    const std::string_view piece = co_await at_most(end - Clock::now(), rest_.read());
    patience_.end(piece.size());
    co_return piece;
  }

  std::optional<std::uint64_t> size() const override { return size_; }

 private:
  // Nobody has more than is left for others.
  void take_room(std::size_t size) {
    std::size_t& taken = calls_->taken_[client_];
    // Of 100 free bytes a client without any may take 50, which leaves 50; a further byte would
    // need 52 and is refused.
    if (taken + 2 * size > calls_->room_) throw Error("No room for the request's body", busy);
    calls_->room_ -= size;
    taken += size;
    taken_ += size;
  }

  void give_back() {
    calls_->room_ += taken_;
    const auto taken = calls_->taken_.find(client_);
    if (taken != calls_->taken_.end() && (taken->second -= taken_) == 0) calls_->taken_.erase(taken);
    taken_ = 0;
    text_ = {};
  }

  const std::shared_ptr<Calls> calls_;
  const std::string client_;
  const std::optional<std::uint64_t> size_;
  http::Body rest_;
  std::string text_;
  std::size_t taken_ = 0;
  bool whole_ = false, begun_ = false;
  Patience patience_;
};

// What a function answers, with its call's place, until that is over.
class Calls::Answer : public http::Body::Source, public std::enable_shared_from_this<Answer> {
 public:
  Answer(const Executor& thread, std::string function, http::Body body, Permits::Permit place,
         Clock::time_point end, Signal gone)
      : function_(std::move(function)),
        body_(std::move(body)),
        place_(std::move(place)),
        end_(end),
        gone_(std::move(gone)),
        timer_(thread) {}

  Task<std::string_view> read() override {
    if (gone_.raised()) throw Error("The call was ended", "closed");
    // Settles the wait since the last piece, which was the client's. While the function produces
    // the next one, just the call's own end applies.
    patience_.end(std::exchange(given_, 0));
    end_at(end_);
    const std::string_view piece = co_await body_.read();
    given_ = piece.size();
    end_at(std::min(end_, patience_.begin()));
    if (piece.empty()) end();
    co_return piece;
  }
  std::optional<std::uint64_t> size() const override { return body_.size(); }

 private:
  void end_at(Clock::time_point time) {
    timer_.expires_at(time);
    timer_.async_wait([answer = weak_from_this()](boost::system::error_code cancelled) {
      const auto self = answer.lock();
      // The handler may already be queued when the timer is set anew, and then comes without an
      // error; the comparison with the new expiry catches that. The weak pointer keeps the timer
      // from prolonging the answer's life.
      if (cancelled || !self || Clock::now() < self->timer_.expiry()) return;
      tell_of_end(self->function_, self->end_);
      self->gone_.raise();  // closes the connection to the function
      self->end();
    });
  }
  void end() {
    timer_.cancel();
    place_.reset();
  }

  const std::string function_;
  http::Body body_;
  Permits::Permit place_;
  const Clock::time_point end_;
  Signal gone_;
  boost::asio::steady_timer timer_;
  Patience patience_;
  std::size_t given_ = 0;
};

Task<> Calls::receive(http::Request& request) {
  if (request.body.content()) co_return;  // it has none
  const auto body =
      std::make_shared<Received>(shared_from_this(), http::client_address(request), request.body);
  co_await body->begin();
  request.body = http::Body(body);
}

// Turns the timeout of the wait into "function_busy", so that it can't be mistaken for a call that
// took too long. Other errors pass unchanged.
Task<Permits::Permit> Calls::place(const http::Request& request) {
  try {
    co_return co_await until(request.gone,
                             at_most(longest_wait, places_.take(http::client_address(request))));
  } catch (const Error& error) {
    if (error.code() == "timed_out") throw Error("The function is busy", busy);
    throw;
  }
}

Task<http::Response> Calls::answer(const http::Request& request, Task<http::Response> work) {
  Permits::Permit place = co_await this->place(request);
  // Counted from here, so up to 10 seconds of waiting for a place don't shorten the call.
  const auto end = Clock::now() + longest_call;
  http::Response response;
  try {
    response = co_await at_most(longest_call, std::move(work));
  } catch (const Error& error) {
    if (error.code() != "timed_out") throw;
    tell_of_end(function_, end);
    throw Error("The function took too long", timeout);
  }
  // A streamed body keeps the place and the same end: if the response came after 20 seconds, 40
  // are left for its body. With its content already there, the place is free on return.
  if (!response.body.content())
    response.body = http::Body(std::make_shared<Answer>(co_await boost::asio::this_coro::executor, function_,
                                                        response.body, std::move(place), end, request.gone));
  co_return response;
}

}  // namespace kivo::proxy
