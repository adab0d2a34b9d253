#include "common/async/signal.h"

#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>

#include "common/async/waiter.h"
#include "common/clock.h"
#include "common/error.h"

namespace kivo {

namespace asio = boost::asio;

std::shared_ptr<void> Signal::on_raise(std::function<void()> action) const {
  return std::make_shared<std::stop_callback<std::function<void()>>>(source_.get_token(), std::move(action));
}

Task<> Signal::wait() const {
  auto waiter = std::make_shared<Waiter>(co_await asio::this_coro::executor);
  auto hook = on_raise([waiter] { waiter->wake(); });
  co_await waiter->wait();
}

Task<> sleep_for(Duration time) {
  asio::steady_timer timer(co_await asio::this_coro::executor, time);
  co_await timer.async_wait(asio::use_awaitable);
}

namespace {

// Ends the inner task of abort_when(), which alone touches it, on its own thread.
struct Abortion {
  asio::cancellation_signal signal;
  const char* reason = nullptr;
  bool over = false;

  void operator()(const char* why) {
    if (over || reason) return;
    reason = why;
    signal.emit(asio::cancellation_type::terminal);
  }
};

}  // namespace

Task<> abort_when(std::optional<Signal> stop, std::optional<Duration> limit, Task<> task) {
  Executor executor = co_await asio::this_coro::executor;
  auto abort = std::make_shared<Abortion>();
  std::shared_ptr<void> hook;
  if (stop) {
    hook = stop->on_raise([abort, executor] { asio::post(executor, [abort] { (*abort)("cancelled"); }); });
  }
  asio::steady_timer timer(executor);
  if (limit) {
    timer.expires_after(*limit);
    timer.async_wait([abort](boost::system::error_code error) {
      if (!error) (*abort)("timed_out");
    });
  }

  // An abortion of the calling task passes on to the inner one.
  auto outer = (co_await asio::this_coro::cancellation_state).slot();
  if (outer.is_connected()) outer.assign([abort](asio::cancellation_type type) { abort->signal.emit(type); });
  struct End {
    Abortion& abort;
    ~End() { abort.over = true; }
  } end{*abort};
  try {
    co_await asio::co_spawn(executor, std::move(task),
                            asio::bind_cancellation_slot(abort->signal.slot(), asio::use_awaitable));
  } catch (...) {
    if (!abort->reason) throw;
    std::string reason = abort->reason;
    throw Error(reason == "timed_out" ? "Timed out after " + time_span(*limit) : "Cancelled", reason);
  }
}

}  // namespace kivo
