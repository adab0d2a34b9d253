#include "guests/auth/guesses.h"

#include "guests/auth/sessions.h"

namespace kivo::guests::auth {

// SQL: milliseconds until there are fewer wrong codes than `most` within that time; null if there never were.
// Those that a wrong clock has left in the future don't count.
#define WAIT(whose, most, within)                                 \
  "(select 1000 * extract(epoch from seen_at + interval '" within \
  "' - now())"                                                    \
  "   from auth.wrong_codes where " whose                         \
  " and seen_at <= clock_timestamp() order by seen_at desc offset " #most " - 1 limit 1)"

// SQL: whether a wrong code comes from where the account $3 has been signed in. Such places have no limit for
// the day, so they can't use up that of the others.
#define AT_HOME                                                              \
  "exists(select from auth.known_places k where k.place = wrong_codes.place" \
  " and k.user_id = nullif($3, '')::uuid)"

Task<std::optional<Patience>> patience(Call& call, Transaction& change, std::string owner,
                                       std::string account) {
  Batch batch;
  batch.add("select pg_advisory_xact_lock(hashtextextended($1, 0))", {owner});
  batch.add(
      "select greatest(0, " WAIT("owner = $1 and place = $2", 5, "10 minutes")
      ",   case when not home then greatest(" WAIT("place = $2", 100, "1 hour")
      ",     " WAIT("owner = $1 and place = $2", 20, "1 day")
      ",     " WAIT("owner = $1 and not " AT_HOME, 100, "1 day") ") end)::bigint,"
      " greatest(0, case when not home then " WAIT("owner = $1", 20, "1 hour") " end)::bigint,"
      " greatest(0, case when not home then " WAIT("true", 1000, "1 hour") " end)::bigint"
      " from (select exists(select from auth.known_places where user_id = nullif($3, '')::uuid"
      "   and place = $2) as home) _",
      {owner, place_of(call), account});
  const Rows row = co_await change.run(std::move(batch));
  if (!row.failed())
    co_return Patience{whole_number(row.text(0)).value_or(0), whole_number(row.text(0, 1)).value_or(0),
                       whole_number(row.text(0, 2)).value_or(0)};
  call.refuse(row);
  co_return std::nullopt;
}

Task<> refuse_guess(Call& call, Transaction& change, std::string owner, const char* code, const char* why) {
  Batch batch;
  batch.add(
      "delete from auth.wrong_codes"
      " where seen_at not between now() - interval '1 day' and now() + interval '1 day'");
  batch.add("insert into auth.wrong_codes (owner, place) values ($1, $2)", {owner, place_of(call)});
  co_await change.run(std::move(batch));
  const Rows done = co_await change.commit();
  done.failed() ? call.refuse(done) : call.refuse(code, why);
}

}  // namespace kivo::guests::auth
