#include "guests/lib/postgres.h"

#include <algorithm>

#include "guests/lib/crypto.h"
#include "guests/lib/text.h"

namespace kivo::guests {
namespace {

using namespace std::string_view_literals;

constexpr std::uint32_t largest_message = 128 << 20, large_message = 1 << 20;

std::uint32_t number_at(std::string_view bytes, size_t at, int size) {
  std::uint32_t number = 0;
  while (size--) number = number << 8 | std::uint8_t(bytes[at++]);
  return number;
}

}  // namespace

std::optional<Login> read_login(std::string_view text, std::string program) {
  const auto url = read_url(text);
  if (!url || (url->scheme != "postgres" && url->scheme != "postgresql") || url->user.empty()) return {};
  const auto name = decoded_text(url->target.substr(1, url->target.find('?') - 1));
  if (!name) return {};
  return Login{.host = url->host,
               .port = url->port ? url->port : 5432,
               .user = url->user,
               .password = url->password,
               .database = name->empty() ? "postgres" : *name,
               .settings = {{"application_name", std::move(program)}}};
}

std::string quoted_name(std::string_view name) {
  std::string text = "\"";
  for (char byte : name) text.append(byte == '"' ? 2 : 1, byte);
  return text += '"';
}

// Rows --------------------------------------------------------------------------------------

Rows Rows::refused(std::string code, std::string message) {
  Rows rows;
  rows.code = std::move(code);
  rows.message = std::move(message);
  return rows;
}

std::optional<std::string_view> Rows::at(size_t row, size_t column) const {
  const size_t number = row * columns_ + column;
  if (column >= columns_ || number >= cells_.size() || cells_[number].size < 0) return {};
  return std::string_view(bytes_).substr(cells_[number].begin, size_t(cells_[number].size));
}

std::string Rows::take() {
  if (cells_.empty() || cells_[0].size < 0) return "";
  bytes_.resize(cells_[0].begin + size_t(cells_[0].size));
  bytes_.erase(0, cells_[0].begin);
  cells_.clear();
  return std::move(bytes_);
}

bool Rows::add(const Message& message) {
  if (message.body.size() < 2) return false;
  const size_t columns = number_at(message.body, 0, 2);
  if (!cells_.empty() && columns != columns_) return false;
  if (cells_.empty()) cells_.reserve(columns);  // most answers have one row
  if (message.large && bytes_.empty())
    bytes_ = std::move(*message.large);
  else
    bytes_ += message.body;
  const size_t begin = bytes_.size() - message.body.size();
  const std::string_view row = std::string_view(bytes_).substr(begin);
  columns_ = columns;
  bare_ += !columns;
  size_t at = 2;
  for (size_t i = 0; i < columns; ++i) {
    if (row.size() - at < 4) return false;
    const std::uint32_t size = number_at(row, at, 4);
    at += 4;
    if (size == UINT32_MAX) {
      cells_.push_back({0, -1});
      continue;
    }
    if (size > row.size() - at) return false;
    cells_.push_back({begin + at, std::int64_t(size)});
    at += size;
  }
  return true;
}

void Rows::clear() {
  bytes_.clear();
  cells_.clear();
  bare_ = 0;
}

void Reader::read_error(std::string_view fields, Rows& rows) {
  rows.code = "XX000";
  rows.message = "The database refused, and didn't say why";
  const std::pair<char, std::string*> known[] = {
      {'C', &rows.code},   {'M', &rows.message}, {'D', &rows.detail},    {'H', &rows.hint},
      {'s', &rows.schema}, {'t', &rows.table},   {'n', &rows.constraint}};
  while (!fields.empty() && fields[0]) {
    const char kind = fields[0];
    fields.remove_prefix(1);
    const std::string_view value = cut(fields, '\0');
    for (const auto& [field, text] : known)
      if (field == kind) *text = value;
  }
}

bool Reader::take(const Message& message) {
  if (message.kind == 'E') {
    Rows why;
    read_error(message.body, why);
    for (Rows& rows : results_) rows = why;  // they are one transaction, of which nothing is left
    failed_ = true;
  } else if (failed_ || at >= results_.size()) {
    return message.kind != 'D' || failed_;
  } else if (message.kind == 'D') {
    return results_[at].add(message);
  } else if (message.kind == 'C') {
    const std::string_view tag = message.body.substr(0, message.body.find('\0'));
    results_[at++].affected = whole_number(tag.substr(tag.rfind(' ') + 1)).value_or(0);
  } else if (message.kind == 'I') {
    ++at;  // a statement without any text
  }
  return true;
}

void Writer::begin(char kind) {
  if (kind) text += kind;
  begin_ = text.size();
  text.append(4, '\0');
}

void Writer::add_number(std::uint32_t number, int size) {
  while (size--) text += char(number >> 8 * size);
}

void Writer::end() {
  const size_t size = text.size() - begin_;
  for (int i = 0; i < 4; ++i) text[begin_ + i] = char(size >> (24 - 8 * i));
}

// Sessions ----------------------------------------------------------------------------------

bool Session::fail(std::string why) {
  if (failure_.empty()) failure_ = std::move(why);
  return false;
}

bool Session::next(Message& message) {
  stream_.use_up(std::exchange(last_, 0));
  const std::string_view received = stream_.received();
  const std::uint32_t size = received.size() < 5 ? 0 : number_at(received, 1, 4);
  if (size < 4 || size >= received.size()) return false;
  if (size >= large_message) {
    message.kind = received[0];
    large_ = stream_.take(size + 1);
    message.body = std::string_view(large_).substr(large_.size() - (size - 4));
    message.large = &large_;
    return true;
  }
  large_ = std::string();
  last_ = size + 1;
  message = {received[0], received.substr(5, size - 4)};
  return true;
}

Task<bool> Session::receive(Message& message, Time limit) {
  const Time until = limit == never ? never : now() + limit;
  while (!next(message)) {
    const std::string_view received = stream_.received();
    const std::uint32_t size = received.size() < 5 ? 4 : number_at(received, 1, 4);
    if (size < 4 || size > largest_message) co_return fail(too_large);
    if (size >= large_message) stream_.expect(size + 1);
    if (!co_await stream_.receive(until == never ? never : std::max<Time>(until - now(), 0)))
      co_return fail(stream_.failure());
  }
  co_return true;
}

Task<bool> Session::send(std::string_view messages) {
  if (co_await stream_.write(messages)) co_return true;
  co_return fail(stream_.failure());
}

Task<> Session::cancel() const {
  constexpr std::uint32_t cancel_request = 1234 << 16 | 5678;
  Writer out;
  out.begin(0);
  out.add_number(cancel_request, 4);
  out.add(key_);
  out.end();
  Stream messenger = co_await connect(login_.host, login_.port);
  if (co_await messenger.write(out.text)) co_await messenger.receive(10 * second);  // it only hangs up
}

Task<Rows> Session::run(std::string_view sql) {
  Writer out;
  out.begin('Q');
  out.add_text(sql);
  out.end();
  std::vector<Rows> results(1);
  Message message;
  if (co_await send(out.text))
    while (co_await receive(message)) {
      if (message.kind == 'Z') co_return std::move(results[0]);
      if (message.kind == 'T') Reader::clear(results[0]);
      Reader reader(results);
      if (!results[0].failed() && !reader.take(message)) break;
    }
  co_return Rows::refused("08006", failure_);
}

Task<bool> Session::start_copy(std::string_view sql) {
  Writer out;
  out.begin('Q');
  out.add_text(sql);
  out.end();
  Message message;
  if (!co_await send(out.text)) co_return false;
  while (co_await receive(message)) {
    if (message.kind == 'W' || message.kind == 'H' || message.kind == 'G') co_return true;
    if (message.kind != 'E') continue;
    Rows rows;
    Reader::read_error(message.body, rows);
    co_return fail(rows.message);
  }
  co_return false;
}

Task<std::optional<std::string_view>> Session::copied(Time limit) {
  Message message;
  while (co_await receive(message, limit)) {
    if (message.kind == 'd') co_return message.body;
    if (message.kind == 'E') {
      Rows rows;
      Reader::read_error(message.body, rows);
      fail(rows.message);
    }
    if (message.kind == 'E' || message.kind == 'c' || message.kind == 'Z') break;
  }
  co_return std::nullopt;
}

Task<bool> Session::copy(std::string_view data) {
  Writer out;
  out.begin('d');
  out.add(data);
  out.end();
  co_return co_await send(out.text);
}

Task<bool> Session::open() {
  stream_ = co_await connect(login_.host, login_.port);
  if (!stream_) co_return fail(stream_.failure());
  if (co_await sign_in()) co_return true;
  stream_ = Stream();
  co_return false;
}

Task<bool> Session::sign_in() {
  Writer out;
  out.begin(0);
  out.add_number(3 << 16, 4);
  std::vector<std::pair<std::string, std::string>> settings = {{"user", login_.user},
                                                               {"database", login_.database},
                                                               {"client_encoding", "UTF8"},
                                                               {"standard_conforming_strings", "on"}};
  settings.insert(settings.end(), login_.settings.begin(), login_.settings.end());
  for (const auto& [name, value] : settings) {
    out.add_text(name);
    out.add_text(value);
  }
  out.add_number(0, 1);
  out.end();
  if (!co_await send(out.text)) co_return false;

  Message message;
  while (co_await receive(message, 30 * second)) {
    if (message.kind == 'Z') co_return true;
    if (message.kind == 'E') {
      Rows refused;
      Reader::read_error(message.body, refused);
      co_return fail(refused.message);
    }
    if (message.kind == 'K') key_ = message.body;
    if (message.kind == 'S') serves_many_ |= message.body == "kivo.serves_many\0on\0"sv;
    if (message.kind != 'R') continue;
    const std::uint32_t wish = message.body.size() < 4 ? UINT32_MAX : number_at(message.body, 0, 4);
    if (wish == 0) continue;
    if (wish != 10) co_return fail("the database asks for another way to sign in than scram-sha-256");
    const std::string why = co_await prove();
    if (!why.empty()) co_return fail(why);
  }
  co_return false;
}

namespace {

// The value of `name` in "r=...,s=...,i=...".
std::string attribute(std::string_view list, char name) {
  while (!list.empty()) {
    const std::string_view one = cut(list, ',');
    if (one.size() > 1 && one[0] == name && one[1] == '=') return std::string(one.substr(2));
  }
  return "";
}

// Slow on purpose, and the same for each session.
const std::string& stretched(const std::string& password, const std::string& salt, int rounds) {
  static std::string known, key;
  const std::string asked = std::to_string(rounds) + ' ' + to_hex(salt) + ' ' + password;
  if (known != asked) {
    key = stretch(password, salt, rounds);
    known = asked;
  }
  return key;
}

std::string answer(std::string_view mechanism, std::string_view text) {
  Writer out;
  out.begin('p');
  if (!mechanism.empty()) {
    out.add_text(mechanism);
    out.add_number(std::uint32_t(text.size()), 4);
  }
  out.add(text);
  out.end();
  return out.text;
}

}  // namespace

// SCRAM-SHA-256: each side shows that it knows the password, without telling it. Returns why that failed.
Task<std::string> Session::prove() {
  const std::string nonce = random_name(), first = "n=,r=" + nonce;
  Message message;
  if (!co_await send(answer("SCRAM-SHA-256", "n,," + first)) || !co_await receive(message, 30 * second))
    co_return failure_;
  if (message.kind != 'R' || message.body.size() < 4 || number_at(message.body, 0, 4) != 11)
    co_return "it refuses the password of " + login_.user;

  const std::string challenge(message.body.substr(4)), both = attribute(challenge, 'r');
  const auto salt = from_base64(attribute(challenge, 's'));
  const auto rounds = whole_number(attribute(challenge, 'i'), 1'000'000);
  if (!both.starts_with(nonce) || both.size() == nonce.size() || !salt || !rounds || !*rounds)
    co_return "the database's challenge makes no sense";

  const std::string& key = stretched(login_.password, *salt, int(*rounds));
  const std::string last = "c=biws,r=" + both, all = first + ',' + challenge + ',' + last;
  std::string proof = hmac_sha256(key, "Client Key");
  const std::string signature = hmac_sha256(sha256(proof), all);
  for (size_t i = 0; i < proof.size(); ++i) proof[i] ^= signature[i];
  const std::string expected = to_base64(hmac_sha256(hmac_sha256(key, "Server Key"), all));
  if (!co_await send(answer("", last + ",p=" + to_base64(proof))) || !co_await receive(message, 30 * second))
    co_return failure_;
  if (message.kind != 'R' || message.body.size() < 4 || number_at(message.body, 0, 4) != 12)
    co_return "it refuses the password of " + login_.user;
  if (!same_secret(attribute(message.body.substr(4), 'v'), expected))
    co_return "the database doesn't know the password";
  co_return "";
}

}  // namespace kivo::guests
