// Gives anything to all that reads what comes from outside on the services' common ground, and in REST.
#include <cstdlib>

#include "guests/lib/crypto.h"
#include "guests/lib/json.h"
#include "guests/lib/postgres.h"
#include "guests/lib/token.h"
#include "guests/lib/websocket.h"
#include "guests/realtime/replication.h"
#include "guests/rest/statement.h"
#include "guests/storage/xml.h"

using namespace kivo::guests;

static void check(bool holds) {
  if (!holds) std::abort();
}

static void try_http(std::string_view bytes) {
  const size_t size = head_size(bytes);
  RequestHead request;
  ResponseHead response;
  if (!size) return;
  read_head(bytes.substr(0, size), response);
  if (read_head(bytes.substr(0, size), request)) return;
  BodyReader body;
  if (body.begin(request.headers)) return;
  bytes.remove_prefix(size);
  while (!body.complete()) {
    std::string_view part;
    const long used = body.next(bytes, part);
    check(used <= long(bytes.size()));
    if (used <= 0) break;
    bytes.remove_prefix(size_t(used));
  }
}

static void walk(Json value) {
  if (const auto text = value.text()) {  // it must read back as the same text
    const std::string again = json::quoted(*text);
    const auto read = Json::read(again);
    check(read && read->text() == text);
  }
  value.number();
  for (Json item : value) walk(item);
  for (const auto &[name, member] : value.members()) {
    check(value[name].source() == member.source());
    walk(member);
  }
}

static void try_frames(std::string_view bytes) {
  frames::Frame frame;
  for (long used; (used = frames::read(bytes, frame)) > 0; bytes.remove_prefix(size_t(used)))
    check(size_t(used) <= bytes.size());
}

static void try_rows(std::string_view bytes) {
  std::vector<Rows> results(2);
  Reader reader(results);
  while (bytes.size() > 2) {
    const size_t size = std::min<size_t>(std::uint8_t(bytes[1]), bytes.size() - 2);
    if (!reader.take({bytes[0], bytes.substr(2, size)})) break;
    bytes.remove_prefix(2 + size);
  }
  for (Rows &rows : results)
    for (size_t i = 0; i < rows.count(); ++i) rows.text(i, 1);
}

// A statement has only our own words outside of quotation marks.
static void try_query(std::string_view bytes) {
  static const Table films{"public", "films"}, people{"public", "people"};
  static const Schema schema{.exposed = {"public"},
                             .foreign_keys = {{"films_boss", films, people, {"boss"}, {"id"}, false},
                                              {"twin", people, people, {"twin"}, {"id"}, true}},
                             .functions = {},
                             .primary_keys = {}};
  const auto parameters = read_parameters(bytes);
  Query query;
  if (!parameters || read_query(*parameters, {}, query)) return;
  Statement statement(schema, "public");
  const std::string made = statement.rows(query, statement.table("films"));
  bool inside = false;
  std::string outside;
  for (char byte : made) {
    if (byte == '"') inside = !inside;
    else if (!inside) outside += byte;
  }
  check(!inside && outside.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789_ .,:()[]<>=~*&|@+-$'") ==
                       outside.npos);
  check(outside.find("--") == outside.npos && outside.find("/*") == outside.npos);
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, size_t size) {
  if (!size) return 0;
  const std::string_view bytes(reinterpret_cast<const char *>(data) + 1, size - 1);
  switch (*data % 10) {
    case 0:
      try_http(bytes);
      break;
    case 1:
      if (const auto value = Json::read(bytes)) walk(*value);
      break;
    case 2:
      try_frames(bytes);
      break;
    case 3:
      try_rows(bytes);
      break;
    case 4:
      try_query(bytes);
      break;
    case 5:
      read_url(bytes);
      break;
    case 6:
      read_token(bytes, "secret");
      break;
    case 8: {
      realtime::ChangeReader reader;
      reader.take(bytes.substr(0, bytes.size() / 2));
      reader.take(bytes.substr(bytes.size() / 2));
      break;
    }
    case 9:
      storage::xml::find_text(bytes, "Key");
      break;
    case 7:
      if (const auto decoded = from_base64(bytes)) check(from_base64(to_base64(*decoded)) == decoded);
      break;
  }
  return 0;
}
