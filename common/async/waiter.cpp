#include "common/async/waiter.h"

#include <boost/asio/post.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/use_awaitable.hpp>

namespace kivo {

namespace asio = boost::asio;

Task<> Waiter::wait() {
  auto self = shared_from_this();
  boost::system::error_code error;
  if (!woken_) co_await timer_.async_wait(asio::redirect_error(asio::use_awaitable, error));
  if (!woken_) throw boost::system::system_error(error);
}

void Waiter::wake() {
  asio::post(timer_.get_executor(), [self = shared_from_this()] {
    self->woken_ = true;
    self->timer_.cancel();
  });
}

}  // namespace kivo
