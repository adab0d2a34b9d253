#include "core/installation/runtime_program.h"

#include <algorithm>
#include <boost/asio/buffer.hpp>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>

#include "common/async/signal.h"
#include "common/desktop_protocol.h"
#include "common/failures.h"
#include "common/process.h"

namespace kivo::installation {
namespace asio = boost::asio;
namespace {

constexpr size_t largest_answer = 1 << 20;

Task<std::string> read_to_end(Fd output) {
  asio::posix::stream_descriptor stream(co_await asio::this_coro::executor, output.release());
  std::string text;
  boost::system::error_code end;
  co_await asio::async_read(stream, asio::dynamic_buffer(text, largest_answer),
                            asio::redirect_error(asio::use_awaitable, end));
  co_return text;
}

Task<std::string> ask(std::filesystem::path program) {
  Pipe output = make_pipe();
  Child child = start({.program = program,
                       .arguments = {"desktop-info"},
                       .environment = own_environment(),
                       .descriptors = {{1, output.write.get()}},
                       .session = true});
  output.write.reset();
  std::string answer = co_await read_to_end(std::move(output.read));
  if (!(co_await child.ended()).success()) throw named_error("runtime_unsuited");
  co_return answer;
}

bool has_required_services(const Json& identity) {
  const Json services = identity.value("services", Json::object());
  return services.is_object() &&
         std::all_of(std::begin(desktop::required_services), std::end(desktop::required_services),
                     [&](std::string_view name) {
                       const auto found = services.find(name);
                       return found != services.end() && *found == true;
                     });
}

}  // namespace

Task<RuntimeProgram> check_runtime(std::filesystem::path program) {
  const auto path =
      within(sentence_of("runtime_not_found"), [&] { return std::filesystem::canonical(program); });
  std::error_code error;
  if (!std::filesystem::is_regular_file(path, error)) throw named_error("runtime_missing");

  std::string answer;
  try {
    answer = co_await at_most(std::chrono::seconds(10), ask(path));
  } catch (const Error& failure) {
    if (failure.code() == "timed_out") throw Error::because("Runtime did not answer within ten seconds");
    throw;
  }
  const Json parsed = within(sentence_of("runtime_unnamed"), [&] { return json::parse(answer); });
  const Json identity = parsed.is_object() ? parsed : Json::object();

  auto is = [&](const char* member, const Json& value) {
    return identity.contains(member) && json::identical(identity[member], value);
  };
  if (!is("protocol", desktop::protocol) || !is("upstream", desktop::build) ||
      !is("patch", desktop::protocol_tag))
    throw named_error("runtime_of_other_build");
  if (!is("smtp", true)) throw named_error("runtime_without_smtp");
  if (!has_required_services(identity)) throw named_error("runtime_without_service");
  co_return RuntimeProgram{path, identity.value("capabilities", Json())};
}

}  // namespace kivo::installation
