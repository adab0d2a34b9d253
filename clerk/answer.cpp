/*
 * Has a session run a text of SQL and gathers the reply in one Answer. ask takes messages one by
 * one until the database is ready again, passing rows to a Rows, end tags to count and notices to
 * note. An error is kept until then, so that the session can be used for another text.
 */
#include "clerk/answer.h"

#include <optional>

#include "clerk/rows.h"
#include "common/error.h"
#include "common/numbers.h"

namespace kivo::clerk {

namespace {

// The database says how a statement has ended: "INSERT 0 2", "CREATE TABLE".
void count(std::string_view tag, Answer& answer) {
  // "INSERT 0 2" gives the kind INSERT and the number 2. "CREATE TABLE" gives TABLE, which is no
  // number, so nothing is counted.
  tag = tag.substr(0, tag.find('\0'));
  const std::string_view kind = tag.substr(0, tag.find(' ')), number = tag.substr(tag.rfind(' ') + 1);
  const bool makes_sense = kind.size() < 20 && answer.counts.size() < 20;
  if (const auto rows = read_number<std::uint64_t>(number); rows && makes_sense)
    answer.counts[std::string(kind)] += *rows;
}

void note(const Session::Message& message, Answer& answer) {
  constexpr std::size_t most_notices = 8192;
  const DatabaseError notice = Session::error(message);
  const auto severity = notice.fields().find('S');
  if (severity == notice.fields().end()) return;
  const std::string line = "\n" + severity->second + ": " + notice.message();
  // A line that doesn't fit is left out whole; a shorter one after it may still fit.
  if (answer.notices.size() + line.size() <= most_notices) answer.notices += line;
}

}  // namespace

Task<Answer> ask(Session& session, const std::string& sql, bool single) {
  single ? co_await session.begin_single(sql) : co_await session.begin(sql);
  Answer answer;
  Rows rows;
  std::optional<DatabaseError> refusal;
  while (true) {
    const auto message = session.arrived();
    if (!message) {
      constexpr std::size_t notice = 1 << 20;
      co_await session.read(rows.room() + notice);
      continue;
    }
    switch (message->type) {
      case 'T':
        rows.describe(message->content);
        break;
      case 'D':
        rows.add(message->content);
        break;
      case 'C':
        rows.complete();
        count(message->content, answer);
        break;
      case 'G':
      case 'H':
      case 'W':
        throw Error("COPY from or to the client isn't possible here; use a program such as psql");
      case 'N':
        note(*message, answer);
        break;
      case 'E':
        refusal = Session::error(*message);
        // No message of type Z would follow, so waiting for it makes no sense.
        if (refusal->ends_session()) throw *refusal;
        break;
      case 'Z':
        if (refusal) throw *refusal;
        answer.rows = rows.take();
        answer.hidden = rows.hidden();
        answer.in_transaction = message->content == "T";
        co_return answer;
    }
  }
}

}  // namespace kivo::clerk
