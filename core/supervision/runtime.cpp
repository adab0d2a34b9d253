#include "core/supervision/runtime.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <boost/asio/buffer.hpp>
#include <boost/asio/experimental/awaitable_operators.hpp>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>
#include <csignal>
#include <cstdlib>
#include <sstream>

#include "common/async/blocking.h"
#include "common/async/loops.h"
#include "common/async/outcome.h"
#include "common/async/signal.h"
#include "common/clock.h"
#include "common/desktop_protocol.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/numbers.h"
#include "common/process.h"
#include "common/utf8.h"
#include "core/records/auth.h"
#include "core/records/storage_settings.h"
#include "core/supervision/capture.h"
#include "core/supervision/failures.h"
#include "core/supervision/processes.h"
#include "core/supervision/scope.h"

namespace kivo::supervision {
namespace asio = boost::asio;
using namespace std::chrono_literals;
namespace {

// ----------------------------------------------------- What the runtime is given

std::vector<std::string> arguments(const Launch& launch) {
  std::vector<std::string> arguments = {"--desktop",
                                        "--listen",
                                        "127.0.0.1:0",
                                        "--db-listen",
                                        "127.0.0.1:" + std::to_string(launch.project.sql_port),
                                        "--data-dir",
                                        launch.project_directory / "postgres"};
  if (!launch.has_database)  // one that nobody finds
    arguments = {"--desktop", "--listen", "127.0.0.1:0", "--db-url", "postgres://none:none@127.0.0.1:1/none"};
  arguments.insert(arguments.end(), {"--storage-dir", launch.project_directory / "storage", "--cache-dir",
                                     launch.cache_directory, "--site-url", launch.project.site_url,
                                     "--public-url", launch.public_url});
  return arguments;
}

std::map<std::string, std::string> environment() {
  std::map<std::string, std::string> passed;
  for (const char* name : {"HOME", "PATH", "TMPDIR", "LANG", "SSL_CERT_FILE"})
    if (const char* value = std::getenv(name)) passed[name] = value;
  return passed;
}

std::string configuration(const Launch& launch) {
  const secrets::Secrets& secrets = launch.secrets;
  desktop::Configuration configuration = {
      .auth_env = records::environment(launch.project.auth, secrets, launch.public_url),
      .db_password = secrets.password,
      .function_api_url = launch.function_api_url,
      .function_client = launch.function_client,
      .function_env = secrets.functions,
      .function_outbound = launch.functions.outbound,
      .function_runtime = launch.functions.addon,
      .functions = launch.functions.functions,
      .gateway_token = launch.gateway_token,
      .jwt_secret = secrets.jwt_secret,
      .s3_secret = secrets::s3_secret(secrets)};
  for (const auto& [name, value] : launch.functions.environment) configuration.function_env[name] = value;
  configuration.function_env["VOVERAZE_ANON_KEY"] = secrets.anon_key;
  configuration.function_env["VOVERAZE_SERVICE_ROLE_KEY"] = secrets.service_key;
  for (const records::DatabasePort& port : records::database_ports)
    configuration.db_ports["127.0.0.1:" + std::to_string(launch.project.*port.number)] = port.settings;
  Json line = record::to_json(configuration);
  const Json storage = record::to_json(records::read_storage_settings(launch.project_directory));
  for (const StorageSetting& setting : storage_settings)
    line[setting.member] = storage.at(Json::json_pointer(setting.path));
  return json::to_text(line) + "\n";
}

// A secret of several lines, such as a private key, is printed as such.
void add_lines(std::vector<std::string>& texts, const std::string& secret) {
  constexpr size_t shortest = 8;  // others are brackets and the like
  std::istringstream lines(secret);
  for (std::string line; std::getline(lines, line);)
    if (const std::string_view text = trim(line); text.size() >= shortest) texts.emplace_back(text);
}

// All that must not reach a log.
std::vector<std::string> secret_texts(const Launch& launch) {
  const secrets::Secrets& secrets = launch.secrets;
  std::vector<std::string> texts = {secrets.smtp_password.value_or("")};
  for (const auto* values : {&secrets.functions, &secrets.oauth})
    for (const auto& [name, value] : *values) {
      texts.push_back(value);
      if (value.find('\n') != value.npos) add_lines(texts, value);
    }
  texts.insert(texts.end(), {secrets.password, secrets.jwt_secret, secrets.anon_key, secrets.service_key,
                             secrets::s3_secret(secrets), launch.gateway_token});
  constexpr size_t shortest = 4;  // others are settings, such as 1 or on, and stand in every second line
  std::erase_if(texts, [](const std::string& text) { return text.size() < shortest; });
  return texts;
}

// ------------------------------------------------------------------ Its answer

Task<std::string> read_readiness(asio::posix::stream_descriptor& channel) {
  std::string line;
  std::array<char, 8192> buffer;
  while (line.find('\n') == line.npos && line.size() <= desktop::largest_readiness + 2) {
    boost::system::error_code error;
    const size_t size = co_await channel.async_read_some(asio::buffer(buffer),
                                                         asio::redirect_error(asio::use_awaitable, error));
    if (error == asio::error::eof) break;
    if (error) throw Error::system("Cannot read runtime readiness", error.value());
    line.append(buffer.data(), size);
  }
  if (line.empty()) throw named_error("failed_start", " (readiness pipe closed)");
  line.resize(std::min(line.size(), line.find('\n')));
  if (line.ends_with('\r')) line.pop_back();
  if (line.size() > desktop::largest_readiness)
    throw Error("Runtime readiness message exceeded its size limit");
  co_return line;
}

std::optional<http::Address> loopback_address(std::string_view text) {
  const size_t colon = text.rfind(':');
  if (colon == text.npos) return std::nullopt;
  std::string_view host = text.substr(0, colon);
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
  const std::string port(text.substr(colon + 1));
  const http::Address address = {std::string(host),
                                 static_cast<std::uint16_t>(std::strtoul(port.c_str(), nullptr, 10))};
  if (!address.is_loopback() || host.starts_with("::ffff:") || address.text() != text) return std::nullopt;
  return address;
}

desktop::Readiness check(const std::string& line, bool has_database) {
  auto readiness =
      within(sentence_of("runtime_unclear"), [&] { return record::from_text<desktop::Readiness>(line); });
  if (readiness.protocol != desktop::protocol || readiness.upstream != desktop::build ||
      readiness.patch != desktop::protocol_tag || readiness.event != "ready")
    throw named_error("runtime_unknown");
  if (!loopback_address(readiness.http) ||
      (has_database && !loopback_address(readiness.postgres.value_or(""))))
    throw Error("Runtime exposed a non-loopback listener");
  for (std::string_view name : desktop::required_services) {
    const auto service = readiness.services.find(std::string(name));
    if (service == readiness.services.end() || !service->second) throw named_error("runtime_without_service");
  }
  return readiness;
}

// --------------------------------------------------------------------- Its end

// Returns when the runtime has stood still for so long that nobody will have it go on.
Task<> standstill(int group) {
  constexpr Duration step = 500ms;
  for (Duration still = {}; still < longest_standstill;) {
    co_await sleep_for(step);
    still = co_await blocking([&] { return stands_still(group); }) ? still + step : Duration();
  }
}

// Awaits the end of a runtime that has been told to stop. Throws "slow_end" when its time is over, which
// comes sooner for one that stands still: then it has to be killed.
Task<> in_time(int group, Duration limit, Task<> end) {
  using namespace asio::experimental::awaitable_operators;
  const auto first = co_await (outcome(at_most(limit, std::move(end))) || standstill(group));
  const auto* failure = std::get_if<std::optional<Error>>(&first);
  if (failure && !*failure) co_return;
  if (failure && (*failure)->code() != "timed_out") throw **failure;
  throw named_error("slow_end", " of " + time_span(failure ? limit : longest_standstill) +
                                    "; it was force-stopped and needs recovery");
}

// Whether this was a runtime that an application has left behind, and is killed now: those lead sessions,
// whose other processes may outlive them.
bool kill_left(int id) {
  if (id <= 1 || id == ::getpgrp()) return false;
  const int session = ::getsid(id);
  return (session == id || session < 0) && ::kill(-id, SIGKILL) == 0;
}

Task<> take_lock(const Fd& lock) {
  while (!files::try_lock(lock)) co_await sleep_for(100ms);
}

}  // namespace

// ------------------------------------------------------------- Before the start

// A runtime holds this lock while its database runs, and has written its number there. What it cached of
// compute apps is stale.
Task<> wait_for_earlier_runtime(std::filesystem::path directory, Duration limit) {
  const std::filesystem::path path = directory / "postgres.lock";
  const Fd lock = files::private_file(path);
  if (!files::try_lock(lock)) {
    const int holder = read_number<int>(trim(files::read(path, 100))).value_or(0);
    auto failure = co_await outcome(in_time(holder, limit, take_lock(lock)));
    if (failure && failure->code() != "slow_end") throw *failure;
    if (failure && kill_left(holder)) failure = co_await outcome(at_most(3s, take_lock(lock)));
    if (failure) throw named_error("database_stopping", "; wait for it to stop before restarting");
  }
  co_await blocking([&] { std::filesystem::remove_all(directory / "compute-cache"); });
}

// ---------------------------------------------------------------- The runtime

struct Runtime::State {
  Child child;
  Fd control;  // the write end of its standard input: closing it asks the runtime to stop
  http::Address address;
  std::map<std::string, std::string> function_troubles;
  bool has_database = true;
  Duration shutdown_time;
  std::shared_ptr<void> function_lease;
  std::shared_ptr<LastFailure> last_failure = std::make_shared<LastFailure>();
  Tasks capture;

  // Lets the capture read what is left, for a moment, and puts the known failure before the
  // error that is being handled. What the runtime itself said of a failed start stands beside it, and says
  // more than that a service ended of it.
  Task<std::exception_ptr> explain(std::exception_ptr error) {
    co_await capture.stop(1s);
    const auto failure = last_failure->get();
    const auto said = last_failure->serves ? std::nullopt : last_failure->own_words();
    try {
      std::rethrow_exception(error);
    } catch (...) {
      const Error told = Error::current();
      if (said) {
        const std::string all = told.what() + (": " + said->message());
        co_return std::make_exception_ptr(failure && names_cause(*failure)
                                              ? Error(failure->message() + ": " + all, failure->code())
                                              : Error(all, said->code()));
      }
      if (failure) co_return std::make_exception_ptr(Error::because(failure->message(), failure->code()));
      co_return error;
    }
  }

  Task<> stop() {
    control.reset();
    std::exception_ptr error;
    try {
      std::optional<ExitStatus> status;
      co_await in_time(child.id(), shutdown_time, store(child.ended(), status));
      if (!status->success())
        throw named_error("unclean_end", " (" + status->text() + "); recovery will run at next start");
    } catch (...) {
      error = std::current_exception();
    }
    child.kill();  // whatever is left of its group
    co_await child.ended();
    if (error) std::rethrow_exception(co_await explain(error));
    co_await capture.stop(1s);
  }

  Task<> hand_over(std::string text) {
    asio::posix::stream_descriptor pipe(co_await asio::this_coro::executor, control.release());
    boost::system::error_code gone;  // how the runtime ended will tell more
    co_await asio::async_write(pipe, asio::buffer(text), asio::redirect_error(asio::use_awaitable, gone));
    control = Fd(pipe.release());
  }

  // The first of the two that ends counts, so a failure is a result here.
  Task<std::exception_ptr> receive(asio::posix::stream_descriptor& channel) {
    try {
      desktop::Readiness readiness = check(co_await read_readiness(channel), has_database);
      address = *loopback_address(readiness.http);
      function_troubles = std::move(readiness.troubles);
      co_return nullptr;
    } catch (const std::exception&) {
      co_return std::current_exception();
    }
  }

  Task<> handshake(Fd channel_end) {
    using namespace asio::experimental::awaitable_operators;
    asio::posix::stream_descriptor channel(co_await asio::this_coro::executor, channel_end.release());
    const auto first = co_await (receive(channel) || child.ended());
    if (const ExitStatus* status = std::get_if<ExitStatus>(&first))
      throw named_error(
          "failed_start",
          " (" + (status->signal ? "None" : "Some(" + std::to_string(status->code) + ")") + ")");
    if (const std::exception_ptr failure = std::get<std::exception_ptr>(first))
      std::rethrow_exception(failure);
  }
};

Runtime::Runtime(std::shared_ptr<State> state) : state_(std::move(state)) {}
Runtime::Runtime(Runtime&&) noexcept = default;
Runtime& Runtime::operator=(Runtime&&) noexcept = default;
Runtime::~Runtime() = default;

const http::Address& Runtime::address() const { return state_->address; }
int Runtime::process_id() const { return state_->child.id(); }
const std::map<std::string, std::string>& Runtime::function_troubles() const {
  return state_->function_troubles;
}
Task<> Runtime::ended() const { co_await state_->child.ended(); }
Task<> Runtime::stop() { co_await state_->stop(); }
void Runtime::kill() const { state_->child.kill(); }
std::optional<std::string> Runtime::last_failure() const {
  const auto failure = state_->last_failure->get();
  return failure ? std::optional(failure->message()) : std::nullopt;
}

Task<Runtime> launch(Launch launch) {
  files::private_dir(launch.project_directory);
  files::private_dir(launch.project_directory / "storage");
  files::private_dir(launch.cache_directory);
  co_await wait_for_earlier_runtime(launch.project_directory, launch.shutdown_time);

  int ends[2];
  if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
    throw Error::system("cannot make a socket pair");
  Fd channel(ends[0]), its_channel(ends[1]);
  Pipe input = make_pipe(), output = make_pipe();

  auto state = std::make_shared<Runtime::State>();
  state->shutdown_time = launch.shutdown_time;
  state->has_database = launch.has_database;
  state->function_lease = launch.functions.lease;
  state->child = within("Cannot start the Voveraze runtime", [&] {
    return start({.program = launch.runtime_program,
                  .arguments = arguments(launch),
                  .environment = environment(),
                  .directory = launch.project_directory,
                  .descriptors = {{0, input.read.get()}, {2, output.write.get()}, {3, its_channel.get()}},
                  .session = true});
  });
  input.read.reset();
  output.write.reset();
  its_channel.reset();
  state->control = std::move(input.write);
  state->capture.start(
      co_await asio::this_coro::executor, "runtime output",
      capture_runtime_stderr(std::move(output.read), {.project = launch.project.id,
                                                      .directory = launch.project_directory,
                                                      .secrets = Redaction(secret_texts(launch)),
                                                      .function_versions = launch.functions.versions,
                                                      .telemetry = launch.telemetry,
                                                      .last_failure = state->last_failure}));
  std::exception_ptr error;
  try {
    const std::string text = configuration(launch);
    co_await at_most(launch.ready_time, [](auto& state, std::string text, Fd channel) -> Task<> {
      co_await state.hand_over(std::move(text));
      co_await state.handshake(std::move(channel));
    }(*state, text, std::move(channel)));
    state->last_failure->serves = true;
    ask_for_scope(state->child.id(), launch.project.id);
    co_return Runtime(state);
  } catch (const Error& reason) {
    error = std::current_exception();
    if (reason.code() == "timed_out") error = std::make_exception_ptr(named_error("slow_start"));
  } catch (...) {
    error = std::current_exception();
  }
  try {
    co_await state->stop();
  } catch (const std::exception&) {  // the first error tells more
  }
  std::rethrow_exception(co_await state->explain(error));
}

}  // namespace kivo::supervision
