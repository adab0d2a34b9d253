#include "runtime/services/guest_thread.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <csignal>
#include <optional>

#include "common/http/server.h"
#include "runtime/services/artifacts.h"

namespace kivo::services {
namespace {

// A guest that waits for an answer of its database, which never comes.
struct GuestThreadTest : testing::Test {
  GuestThreadTest() {
    http::Listener database(http::Address{});
    const std::string address = database.address().text();
    guest = on_thread(loop.get_executor(),
                      {.name = "auth",
                       .program = load_module(*find_artifact("auth.wasm"), engine::with_all, {}),
                       .arguments = {"auth", "migrate"},
                       .environment = {{"AUTHD_DB_DATABASE_URL", "postgres://one:secret@" + address + "/all"},
                                       {"AUTHD_JWT_SECRET", "secret"}}})([this](End how) { end = how; });
    listener = database.release();
    connection = Fd(::accept(listener.get(), nullptr, nullptr));
  }

  End wait() {
    auto work = boost::asio::make_work_guard(loop);
    while (!end) loop.run_one();
    return *end;
  }

  boost::asio::io_context loop;
  Fd listener, connection;
  std::optional<End> end;
  std::unique_ptr<GuestRun> guest;
};

TEST_F(GuestThreadTest, EndsWhenItIsAsked) {
  guest->stop(SIGTERM);
  EXPECT_EQ(wait().text(), "exited with code 1");
}

TEST_F(GuestThreadTest, CanBeKilled) {
  guest->kill();
  EXPECT_EQ(wait().text(), "failed: the guest was killed");
}

}  // namespace
}  // namespace kivo::services
