#include "guests/auth/sessions.h"

#include <ctime>

#include "guests/auth/people.h"
#include "guests/lib/crypto.h"

namespace kivo::guests::auth {
namespace {

std::string hashed(std::string_view secret) { return to_hex(sha256(secret)); }

// By this an access token tells with which refresh token it came.
std::string renewal_of(std::string_view refresh) { return hashed(refresh).substr(0, 32); }

// What stands in a session's tokens.
const std::string session_row =
    "select " + shown_person +
    ", s.id, s.aal, (select coalesce(jsonb_agg(jsonb_build_object('method', a.authentication_method,"
    "   'timestamp', extract(epoch from a.updated_at)::bigint) order by a.updated_at desc), '[]')"
    "   from auth.mfa_amr_claims a where a.session_id = s.id)"
    " from auth.sessions s join auth.users u on u.id = s.user_id where s.id = ";

struct Tokens {
  std::string access, refresh, person;
  std::int64_t end = 0;
};

Tokens make_tokens(const Settings& settings, const Rows& row, std::string refresh) {
  const std::string person = row.text(0);
  const Json user = *Json::read(person);
  const std::int64_t now = time(nullptr), end = now + settings.lifetime;
  const std::string claims = json::object({{"iss", settings.address},
                                           {"sub", user["id"]},
                                           {"aud", user["aud"]},
                                           {"exp", end},
                                           {"iat", now},
                                           {"email", user["email"].text().value_or("")},
                                           {"phone", user["phone"]},
                                           {"app_metadata", user["app_metadata"]},
                                           {"user_metadata", user["user_metadata"]},
                                           {"role", user["role"]},
                                           {"aal", row.text(0, 2)},
                                           {"amr", json::Source(row.text(0, 3))},
                                           {"session_id", row.text(0, 1)},
                                           {"jti", renewal_of(refresh)},
                                           {"is_anonymous", user["is_anonymous"]}});
  return {make_token(claims, settings.secret), std::move(refresh), person, end};
}

void answer(const Call& call, const Tokens& tokens) {
  call.answer(json::object({{"access_token", tokens.access},
                            {"token_type", "bearer"},
                            {"expires_in", call.service.settings.lifetime},
                            {"expires_at", tokens.end},
                            {"refresh_token", tokens.refresh},
                            {"user", json::Source(tokens.person)}}));
}

// The highest level of sessions that the caller may end.
std::string reach(const Account& account) { return account.has_factor ? account.level : "aal2"; }

Task<bool> commit(Call& call, Transaction& change) {
  const Rows done = co_await change.commit();
  if (done.failed()) call.refuse(done);
  co_return !done.failed();
}

Task<std::optional<Tokens>> begin(Call& call, Transaction& change, std::string account, std::string method) {
  const std::string session = random_uuid(), refresh = random_name();
  Batch batch;
  batch.add(
      "with person as (update auth.users set last_sign_in_at = now() where id = $1 and deleted_at is null"
      "    and coalesce(banned_until < now(), true) returning id),"
      "  session as (insert into auth.sessions (id, user_id, aal) select $2, id, 'aal1' from person),"
      "  method as (insert into auth.mfa_amr_claims (session_id, authentication_method)"
      "    select $2, $3 from person),"
      "  forgotten as (delete from auth.known_places where user_id = $1 and place <> $5"
      "    and seen_at < now() - interval '90 days'),"
      "  place as (insert into auth.known_places (user_id, place) select id, $5 from person"
      "    where not exists (select from auth.mfa_factors where user_id = $1 and status = 'verified')"
      "    on conflict (user_id, place) do update set seen_at = now())"
      "  insert into auth.refresh_tokens (token_hash, session_id) select $4, $2 from person",
      {account, session, method, hashed(refresh), place_of(call)});
  batch.add(session_row + "$1", {session});
  const Rows row = co_await change.run(std::move(batch));
  if (row.failed()) {
    call.refuse(row);
    co_return std::nullopt;
  }
  if (!row.count()) {
    call.refuse("user_banned", "This user is banned");
    co_return std::nullopt;
  }
  if (!co_await commit(call, change)) co_return std::nullopt;
  co_return make_tokens(call.service.settings, row, refresh);
}

}  // namespace

std::string place_of(const Service& service, const std::string& client) {
  return to_hex(hmac_sha256(service.settings.secret, "place " + client));
}
std::string place_of(const Call& call) { return place_of(call.service, call.request.client()); }

Task<bool> was_here(Call& call, std::string emails) {
  const Rows found = co_await call.service.database.ask(
      call.caller,
      "select from auth.known_places join auth.users u on u.id = user_id"
      " where " ADDRESS(
          "u.email") " = any (string_to_array($1, ' ')) and not is_sso_user and place = $2 limit 1",
      {emails, place_of(call)});
  co_return found.count() > 0;
}

Task<> begin_session(Call& call, Transaction& change, std::string account, std::string method) {
  if (const auto tokens = co_await begin(call, change, account, method)) answer(call, *tokens);
}

Task<std::string> lead_in(Call& call, Transaction& change, std::string account, std::string method,
                          std::string type, Challenge challenge, std::string page) {
  if (!challenge.text.empty()) {
    const std::string code = random_name();
    co_await change.ask(
        "with tidied as (delete from auth.flow_state where created_at < now() - interval '10 minutes')"
        " insert into auth.flow_state (user_id, authentication_method, auth_code_hash, code_challenge,"
        "   code_challenge_method) values ($1, $2, $3, $4, $5)",
        {account, method, hashed(code), challenge.text, challenge.method});
    if (!co_await commit(call, change)) co_return "";
    co_return page + (page.find('?') == page.npos ? "?" : "&") + "code=" + code;
  }
  const auto tokens = co_await begin(call, change, account, method);
  if (!tokens) co_return "";
  co_return page + "#access_token=" + tokens->access + "&expires_at=" + std::to_string(tokens->end) +
      "&expires_in=" + std::to_string(call.service.settings.lifetime) + "&refresh_token=" + tokens->refresh +
      "&token_type=bearer" + (type.empty() ? "" : "&type=" + type);
}

Task<> raise_session(Call& call, Transaction& change, std::string factor) {
  const std::string refresh = random_name();
  Batch batch;
  // Comes first: a renewal that is under way ends before, and its token is found below.
  batch.add("update auth.sessions set aal = 'aal2' where id = $1", {call.account.session});
  batch.add("update auth.mfa_factors set status = 'verified', updated_at = now() where id = $1", {factor});
  batch.add(
      "insert into auth.mfa_amr_claims (session_id, authentication_method)"
      "  select id, 'totp' from auth.sessions where id = $1"
      " on conflict (session_id, authentication_method) do update set updated_at = now()",
      {call.account.session});
  batch.add(
      "insert into auth.known_places (user_id, place) values ($1, $2)"
      " on conflict (user_id, place) do update set seen_at = now()",
      {call.account.id, place_of(call)});
  // Those of before are over at once, for whoever has one hasn't shown the second factor.
  batch.add("delete from auth.refresh_tokens where session_id = $1", {call.account.session});
  batch.add(
      "insert into auth.refresh_tokens (token_hash, session_id) select $1, id from auth.sessions where id = $2",
      {hashed(refresh), call.account.session});
  batch.add(session_row + "$1", {call.account.session});
  const Rows row = co_await change.run(std::move(batch));
  if (row.failed()) co_return call.refuse(row);
  if (!row.count()) co_return call.refuse("session_not_found", "This session has ended");
  if (co_await commit(call, change)) answer(call, make_tokens(call.service.settings, row, refresh));
}

void end_others(Batch& batch, const Account& account) {
  // A renewal that is under way ends before.
  batch.add("select from auth.sessions where id = $1 for update", {account.session});
  batch.add(
      "delete from auth.sessions s where user_id = $1 and aal <= $4 and (id <> $2 or not exists ("
      "  select from auth.refresh_tokens where session_id = s.id and used_at is null"
      "    and starts_with(token_hash, $3)))",
      {account.id, account.session, account.renewal, reach(account)});
}

Task<Rows> forget_factor(Call& call, std::string account, std::string factor, bool proved) {
  Batch batch;
  hold_person(batch, account);
  batch.add(
      "with gone as (delete from auth.mfa_factors where id = $1 and user_id = $2"
      "    and (status = 'unverified' or $3::bool) returning *),"
      "  lowered as (update auth.sessions s set aal = 'aal1' from gone where s.user_id = gone.user_id"
      "    and gone.status = 'verified' and s.id::text <> $4 returning s.id),"
      "  shown as (delete from auth.mfa_amr_claims a using lowered where session_id = lowered.id"
      "    and authentication_method = 'totp')"
      " select id from gone",
      {factor, account, proved, call.account.session});
  co_return std::move((co_await call.service.database.run(std::move(batch.as(call.caller)))).back());
}

Task<> renew_session(Call& call) {
  const std::string old = call.text("refresh_token");
  if (old.empty()) co_return call.refuse("validation_failed", "refresh_token is missing");
  // A page may lose the answer, or ask twice at once: for ten seconds the old token still counts, and once
  // more when the database is back that ended meanwhile. As each token leads to one other, it then gives the
  // one that is new by now. So whoever else has it can't go a way of his own: one of the two comes late in
  // the end, and the session ends for both.
  std::vector<std::string> next;
  std::string hashes;
  for (std::string last = old; next.size() < 5; next.push_back(last)) {
    last = to_hex(hmac_sha256(call.service.settings.secret, "refresh " + last)).substr(0, 32);
    hashes += (hashes.empty() ? "{" : ",") + hashed(last);
  }
  Batch batch;
  batch.add(
      "with found as materialized (select r.token_hash, r.session_id,"
      "    coalesce(r.used_at < now() - interval '10 seconds' and not pg_postmaster_start_time() between"
      "      greatest(r.used_at, now() - interval '30 seconds') and r.used_at + interval '10 minutes', false) as stolen"
      "    from auth.refresh_tokens r join auth.sessions s on s.id = r.session_id"
      "    join auth.users u on u.id = s.user_id where r.token_hash = $1"
      "    and u.deleted_at is null and coalesce(u.banned_until < now(), true) for update of s, r),"
      "  ended as (delete from auth.sessions s using found where s.id = found.session_id and stolen),"
      "  used as (update auth.refresh_tokens r set used_at = coalesce(used_at, now()) from found"
      "    where r.token_hash = found.token_hash and not stolen),"
      "  tidied as (delete from auth.refresh_tokens r using found where r.session_id = found.session_id"
      "    and not stolen and r.used_at < now() - interval '7 days'),"
      "  renewed as (update auth.sessions s set refreshed_at = now() from found where s.id = found.session_id"
      "    and not stolen),"
      "  next as (select hash, place from found, unnest($2::text[]) with ordinality _(hash, place)"
      "    where not stolen and not exists (select from auth.refresh_tokens"
      "      where token_hash = hash and used_at is not null) order by place limit 1),"
      "  made as (insert into auth.refresh_tokens (token_hash, session_id)"
      "    select hash, session_id from next, found on conflict do nothing)"
      "  select place from found left join next on true",
      {hashed(old), hashes + "}"});
  batch.add(session_row + "(select session_id from auth.refresh_tokens where token_hash = $1)",
            {hashed(old)});
  const auto results = co_await call.service.database.run(std::move(batch.as(call.caller)));
  const Rows &found = results.front(), &row = results.back();
  if (row.failed()) co_return call.refuse(row);
  if (!found.count()) co_return call.refuse("refresh_token_not_found", "This refresh token isn't known");
  const size_t place = size_t(whole_number(found.text(0)).value_or(0));
  if (!place)
    co_return call.refuse("refresh_token_already_used",
                          "This refresh token was used before, so its session has ended");
  answer(call, make_tokens(call.service.settings, row, next[place - 1]));
}

Task<> sign_out(Call& call) {
  const std::string scope = call.parameter("scope");
  if (!scope.empty() && scope != "global" && scope != "local" && scope != "others")
    co_return call.refuse("validation_failed", "scope is global, local or others");
  Batch batch;
  if (scope == "others")
    end_others(batch, call.account);
  else
    batch.add(
        "delete from auth.sessions where user_id = $1 and aal <= $4 and (id = $2 or $3::bool)"
        " and exists(select from auth.sessions where id = $2 and aal <= $4)",
        {call.account.id, call.account.session, scope != "local", reach(call.account)});
  const auto done = co_await call.service.database.run(std::move(batch.as(call.caller)));
  if (done.back().failed()) co_return call.refuse(done.back());
  if (scope != "others" && !done.back().affected)
    co_return call.refuse("insufficient_aal", "This session has been raised, and needs its newer token");
  call.response.status = 204;
}

Task<bool> identify_account(Call& call) {
  const std::string* header = call.request.headers.find("authorization");
  if (!header) {
    call.refuse("no_authorization", "This needs an access token");
    co_return false;
  }
  const Identity identity = identify(call.request, call.service.settings.secret);
  if (!identity.refusal.empty()) {
    call.refuse("bad_jwt", identity.refusal);
    co_return false;
  }
  const Json claims = *Json::read(identity.caller.claims);
  const auto person = read_id(claims["sub"].text().value_or("")),
             session = read_id(claims["session_id"].text().value_or(""));
  if (!person || !session) {
    call.refuse("bad_jwt", "This needs the access token of a user");
    co_return false;
  }
  const Rows row = co_await call.service.database.ask(
      call.caller,
      "select s.aal, u.email, u.encrypted_password, exists(select from auth.mfa_factors f"
      "   where f.user_id = u.id and f.status = 'verified'), coalesce(u.banned_until > now(), false)"
      " from auth.sessions s join auth.users u on u.id = s.user_id"
      " where s.id = $1 and u.id = $2 and u.deleted_at is null",
      {*session, *person});
  if (row.failed()) {
    call.refuse(row);
  } else if (!row.count()) {
    call.refuse("session_not_found", "This session has ended");
  } else if (row.text(0, 4) == "t") {
    call.refuse("user_banned", "This user is banned");
  } else {
    // Of a session that has been raised, others may have tokens from before.
    const bool raised = row.text(0) == "aal2" && claims["aal"].text() == "aal2";
    call.account = {.id = *person,
                    .session = *session,
                    .level = raised ? "aal2" : "aal1",
                    .email = row.text(0, 1),
                    .password = row.text(0, 2),
                    .renewal = claims["jti"].text().value_or(""),
                    .has_factor = row.text(0, 3) == "t"};
    co_return true;
  }
  co_return false;
}

bool read_challenge(const Call& call, Challenge& challenge) {
  auto read = [&](const char* name) {
    const std::string text = call.text(name);
    return text.empty() ? call.parameter(name) : text;
  };
  challenge = {read("code_challenge"), lower_ascii(read("code_challenge_method"))};
  if (challenge.text.empty() && challenge.method.empty()) return true;
  if (challenge.method.empty()) challenge.method = "plain";
  if (challenge.text.size() >= 43 && challenge.text.size() <= 128 &&
      (challenge.method == "s256" || challenge.method == "plain"))
    return true;
  call.refuse("validation_failed",
              "code_challenge has 43 to 128 characters, and its method is s256 or plain");
  return false;
}

Task<> exchange_code(Call& call) {
  const std::string verifier = call.text("code_verifier");
  Transaction change(call.service.database, call.caller);
  const std::string code = hashed(call.text("auth_code"));
  Batch batch;
  batch.add(
      "select from auth.users where id = (select user_id from auth.flow_state where auth_code_hash = $1)"
      " for no key update",
      {code});
  batch.add(
      "delete from auth.flow_state where auth_code_hash = $1 and created_at > now() - interval '5 minutes'"
      " returning user_id, authentication_method, code_challenge, code_challenge_method",
      {code});
  const Rows row = co_await change.run(std::move(batch));
  if (row.failed()) co_return call.refuse(row);
  if (!row.count()) co_return call.refuse("flow_state_not_found", "This code isn't known, or not any more");
  const std::string made = row.text(0, 3) == "s256" ? to_base64(sha256(verifier), Base64::url) : verifier;
  if (same_secret(made, row.text(0, 2)))
    co_return co_await begin_session(call, change, row.text(0), row.text(0, 1));
  // Nobody gets to try many verifiers.
  if (co_await commit(call, change))
    call.refuse("bad_code_verifier", "code_verifier doesn't fit the code_challenge");
}

}  // namespace kivo::guests::auth
