#include "core/projects/database.h"

#include <libpq-fe.h>
#include <unistd.h>

#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>
#include <boost/endian/conversion.hpp>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "common/async/outcome.h"

namespace kivo::projects {
namespace asio = boost::asio;
namespace {

// The library would apply what users have set for their own databases: PGSERVICE, PGOPTIONS and others. They
// go before main(), while no thread reads the environment.
const bool settings_dropped = [] {
  std::vector<std::string> names;
  for (char** entry = environ; *entry; entry++)
    if (const std::string_view text = *entry; text.starts_with("PG"))
      names.emplace_back(text.substr(0, text.find('=')));
  for (const std::string& name : names) ::unsetenv(name.c_str());
  return true;
}();

using Connection = std::unique_ptr<PGconn, decltype(&PQfinish)>;

// The connection's socket stays its own.
struct Socket {
  Socket(const Executor& executor, PGconn* connection) : stream(executor, PQsocket(connection)) {}
  ~Socket() { stream.release(); }
  asio::posix::stream_descriptor stream;
};

Error failure(PGconn* connection) {
  std::string message = PQerrorMessage(connection);
  while (message.ends_with('\n')) message.pop_back();
  return Error(message);
}

// Signing in is the library's business, which knows every way that a server may ask for.
Task<> sign_in(PGconn* connection) {
  using asio::posix::descriptor_base;
  const Executor executor = co_await asio::this_coro::executor;
  if (PQstatus(connection) == CONNECTION_BAD) throw failure(connection);
  auto next = PGRES_POLLING_WRITING;
  while (next != PGRES_POLLING_OK) {
    {  // taken off the event loop before the library may close it
      Socket socket(executor, connection);
      co_await socket.stream.async_wait(
          next == PGRES_POLLING_READING ? descriptor_base::wait_read : descriptor_base::wait_write,
          asio::use_awaitable);
    }
    next = PQconnectPoll(connection);
    if (next == PGRES_POLLING_FAILED) throw failure(connection);
  }
}

// One message of the protocol: its type, its length, its content.
std::string message(char type, std::initializer_list<std::string_view> parts) {
  std::size_t size = 4;
  for (const std::string_view part : parts) size += part.size();
  std::string text(5, type);
  text.reserve(1 + size);
  boost::endian::store_big_u32(reinterpret_cast<unsigned char*>(&text[1]), std::uint32_t(size));
  for (const std::string_view part : parts) text += part;
  return text;
}

constexpr std::size_t head = 5, largest_notice = 1 << 20, piece = 128 << 10;

}  // namespace

DatabaseError::DatabaseError(Fields fields)
    : Error(fields.contains('M') ? fields['M'] : "The database refused the statement", fields['C']),
      fields_(std::move(fields)) {}

bool DatabaseError::ends_session() const {
  const auto severity = fields_.find('V');  // never translated
  return severity != fields_.end() && severity->second != "ERROR";
}

struct DatabaseSession::State {
  State(const Executor& executor, Connection open)
      : connection(std::move(open)), socket(executor, connection.get()) {}

  // Of the message that has begun to arrive, head included; 0 while even that isn't there.
  std::size_t next_size() const {
    if (end - begin < head) return 0;
    return 1 + std::size_t(
                   boost::endian::load_big_u32(reinterpret_cast<const unsigned char*>(&buffer[begin + 1])));
  }

  Connection connection;
  Socket socket;
  std::vector<char> buffer = std::vector<char>(piece);
  std::size_t begin = 0, end = 0;  // of what has arrived and wasn't taken
};

DatabaseSession::DatabaseSession(std::unique_ptr<State> state)
    : state_(std::move(state)), executor_(state_->socket.stream.get_executor()) {}
DatabaseSession::~DatabaseSession() = default;

namespace {

Task<Connection> connect(const DatabaseAccount& account) {
  const std::string port = std::to_string(account.port);
  const char* names[] = {"hostaddr", "port",    "user",       "password",        "dbname",
                         "sslmode",  "options", "gssencmode", "client_encoding", nullptr};
  const char* values[] = {"127.0.0.1", port.c_str(), account.user.c_str(),     account.password.c_str(),
                          "postgres",  "disable",    account.settings.c_str(), "disable",
                          "UTF8",      nullptr};
  Connection connection(PQconnectStartParams(names, values, 0), PQfinish);
  if (!connection) throw std::bad_alloc();
  PQsetNoticeProcessor(
      connection.get(), [](void*, const char*) {}, nullptr);  // they would go to our terminal
  co_await sign_in(connection.get());
  co_return std::move(connection);
}

}  // namespace

Task<std::unique_ptr<DatabaseSession>> DatabaseSession::open(DatabaseAccount account) {
  std::optional<Connection> connection;
  if (account.user == "postgres") {
    // A trigger that fails or takes its time at each sign-in, or a library that isn't there, must not shut
    // the owner out.
    DatabaseAccount owner = account;
    owner.settings += " -c event_triggers=off -c session_preload_libraries=";
    co_await outcome(store(connect(owner), connection));
  }
  const bool without_triggers = connection.has_value();
  if (!without_triggers) co_await store(connect(account), connection);
  auto state = std::make_unique<State>(co_await asio::this_coro::executor, std::move(*connection));
  std::unique_ptr<DatabaseSession> session(new DatabaseSession(std::move(state)));
  if (without_triggers) co_await session->execute("set event_triggers = on");  // for what it does, they count
  co_return session;
}

int DatabaseSession::process_id() const { return PQbackendPID(state_->connection.get()); }

Task<> DatabaseSession::end_process(DatabaseAccount owner, int process_id) {
  const auto session = co_await open(std::move(owner));
  co_await session->execute("select pg_catalog.pg_terminate_backend(" + std::to_string(process_id) +
                            ", 2000)");
}

std::string DatabaseSession::password_verifier(const std::string& role, const std::string& password) const {
  PGconn* connection = state_->connection.get();
  const std::unique_ptr<char, decltype(&PQfreemem)> verifier(
      PQencryptPasswordConn(connection, password.c_str(), role.c_str(), "scram-sha-256"), PQfreemem);
  if (!verifier) throw failure(connection);
  return verifier.get();
}

Task<> DatabaseSession::write(std::string bytes) {
  co_await asio::async_write(state_->socket.stream, asio::buffer(bytes), asio::use_awaitable);
}

Task<> DatabaseSession::begin(std::string_view text) {
  co_await write(message('Q', {text, std::string_view("\0", 1)}));
}

Task<> DatabaseSession::begin_single(std::string_view statement) {
  using namespace std::string_view_literals;
  co_await write(message('P', {"\0"sv, statement, "\0\0\0"sv}) +  // parse, without parameters
                 message('B', {"\0\0\0\0\0\0\0\0"sv}) +           // bind; all results as texts
                 message('D', {"P\0"sv}) + message('E', {"\0\0\0\0\0"sv}) + message('S', {}));
}

std::optional<DatabaseSession::Message> DatabaseSession::arrived() {
  State& state = *state_;
  const std::size_t size = state.next_size();
  if (size == 0 || state.end - state.begin < size) return std::nullopt;
  if (size < head) throw Error("The database's answer makes no sense");
  const char* start = &state.buffer[state.begin];
  state.begin += size;
  return Message{*start, {start + head, size - head}};
}

Task<> DatabaseSession::read(std::size_t limit) {
  State& state = *state_;
  const std::size_t size = state.next_size();
  if (size > limit + head) throw Error("The database's answer is too large", "too_large");
  std::memmove(state.buffer.data(), state.buffer.data() + state.begin, state.end - state.begin);
  state.end -= std::exchange(state.begin, 0);
  if (state.buffer.size() < size) state.buffer.resize(size);
  const auto room = asio::buffer(&state.buffer[state.end], state.buffer.size() - state.end);
  try {
    state.end += co_await state.socket.stream.async_read_some(room, asio::use_awaitable);
  } catch (const boost::system::system_error& error) {
    if (error.code() == asio::error::operation_aborted) throw;
    throw Error::because("The database closed the connection; the project may have stopped", "closed");
  }
}

DatabaseError DatabaseSession::error(const Message& message) {
  DatabaseError::Fields fields;
  for (std::string_view rest = message.content; !rest.empty() && rest.front() != '\0';) {
    const std::size_t end = std::min(rest.find('\0'), rest.size());
    fields[rest.front()] = rest.substr(1, end - 1);
    rest.remove_prefix(std::min(rest.size(), end + 1));
  }
  return DatabaseError(std::move(fields));
}

Task<> DatabaseSession::execute(std::string text) {
  co_await begin(text);
  for (std::optional<DatabaseError> refusal;;) {
    const auto answer = arrived();
    if (!answer) {
      co_await read(largest_notice);
      continue;
    }
    if (answer->type == 'E') refusal = error(*answer);
    if (refusal && (answer->type == 'Z' || refusal->ends_session())) throw *refusal;
    if (answer->type == 'Z') co_return;
  }
}

}  // namespace kivo::projects
