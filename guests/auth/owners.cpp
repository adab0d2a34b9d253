#include "guests/auth/owners.h"

#include "guests/auth/calls.h"
#include "guests/auth/people.h"
#include "guests/auth/sessions.h"
#include "guests/lib/crypto.h"

namespace kivo::guests::auth {
namespace {

// SQL: what whoever made the account `u` by asking for a mail said of himself; null if it's the project's.
#define BROUGHT                                                                   \
  "(select identity_data -> 'data' from auth.identities where provider = 'email'" \
  "   and provider_id = u.id::text)"

// SQL: what else is known about its owner. That the project has noted.
#define NOTED                                                                                       \
  "(select coalesce(jsonb_object_agg(key, value), '{}') from jsonb_each(case"                       \
  "    when jsonb_typeof(u.raw_user_meta_data) = 'object' then u.raw_user_meta_data else '{}' end)" \
  "  where " BROUGHT " -> key is distinct from value)"

// SQL: whether somebody may be in the account `u` who hasn't proved its address.
#define UNPROVED "exists(select from auth.identities where user_id = u.id and identity_data ? 'unproved')"

// The passwords that were chosen for the address $1 by who may be somebody at the place $2: those that came
// from there, or else all. That of his own mail's sign-up, $3, comes first. What the project has sent comes
// from everywhere, and what programs of this machine have that name no client, at $4, may. None counts from
// before there was the account, nor where its address is proved, or the project has chosen a password itself.
// The third value says whether it may be taken for his if nobody has asked him: he wanted no other mail
// there. The fifth, whether others have come from elsewhere with other passwords.
constexpr char find_passwords[] =
    "with all_of_them as (select *, place in ($2, '') as here from auth.sign_ups where email = $1"
    "    and exists(select from auth.users where " ADDRESS("email") " = $1 and created_at <= seen_at"
    "      and encrypted_password is null and email_confirmed_at is null))"
    " select password, (array_agg(data order by seen_at desc))[1], bool_or(here and not exists(select"
    "     from auth.one_time_tokens where email = $1 and place = $2 and token_type in ('magiclink', 'recovery'))),"
    "   bool_or(id::text = $3),"
    "   (select count(distinct password) > 1 from all_of_them where place <> '')"
    " from all_of_them where here or place = $4 or not exists(select from all_of_them where here)"
    " group by password order by 4 desc limit 2";

// By this a page tells which password it has asked about: others may sign up while somebody reads it.
std::string mark_of(const std::string& password) { return to_hex(sha256(password)).substr(0, 16); }

// Who has agreed to a new address stands in email_change_confirm_status: 1 the old one's owner, or he
// needn't, 2 the new one's.
Task<Use> change_address(Call& call, Transaction& change, Link link, std::string here) {
  const Rows rows = co_await change.ask(
      "select email_change, email_change_confirm_status is distinct from case when fresh then 1 else 2 end,"
      "   $5 <> 'false' and (not fresh or $3 = '' or $5 = 'true'"
      "     or exists(select from auth.known_places where user_id = id and place = $4))"
      " from auth.users, lateral (select " ADDRESS("email_change") " = $2 as fresh) _"
      " where id = $1 and email_change <> '' and (fresh or " ADDRESS("email") " = $2) for no key update of users",
      {link.account, link.email, link.place, here, call.parameter("own")});
  if (rows.failed() || !rows.count()) {
    rows.failed() ? call.refuse(rows) : call.refuse("otp_expired", "This link or code isn't valid any more");
    co_return Use::refused;
  }
  const std::string email = rows.text(0);
  const bool waits = rows.text(0, 1) == "t";
  if (rows.text(0, 2) != "t") {
    call.refuse(
        "reauthentication_needed",
        "Please sign in here with the account that shall have this address, and then follow the link again");
    co_return Use::refused;
  }
  Batch batch;
  if (waits) {
    batch.add("update auth.users set email_change_confirm_status = case when " ADDRESS(
                  "email_change") " = $2 then 2 else 1 end where id = $1",
              {link.account, link.email});
  } else {
    free_address(batch, email, link.account);
    prove_person(batch, link.account);
    settle_account(batch, link.account, true);
    batch.add("delete from auth.one_time_tokens where user_id = $1", {link.account});
    batch.add(
        "update auth.identities set identity_data = identity_data || jsonb_build_object('email', $2::text)"
        " where user_id = $1 and provider = 'email'",
        {link.account, email});
    batch.add(
        "update auth.users set email = $2, email_confirmed_at = now(), email_change = '',"
        " email_change_confirm_status = 0, updated_at = now() where id = $1",
        {link.account, email});
  }
  Rows done = co_await change.run(std::move(batch));
  if (waits) done = co_await change.commit();
  if (!done.failed()) co_return waits ? Use::half : Use::done;
  call.refuse(done);
  co_return Use::refused;
}

}  // namespace

Task<Use> use_link(Call& call, Transaction& change, Link& link) {
  const std::string here = place_of(call), own = call.parameter("own");
  if (link.type == "email_change") {
    const Rows mine = co_await change.ask(
        "select id from auth.users u where " ADDRESS("email") " = $1 and id <> $2 and not is_sso_user"
        " and email_confirmed_at is null and exists(select from auth.one_time_tokens t where t.user_id = u.id"
        "   and t.place = $3 and token_type in ('signup', 'magiclink', 'recovery'))",
        {link.email, link.account, here});
    if (mine.failed() || !mine.count()) co_return co_await change_address(call, change, link, here);
    link = {.type = "magiclink", .account = mine.text(0), .email = link.email};
  }
  std::string password, data = link.type != "signup" && link.place == here ? link.data : "{}";
  if (link.type == "signup") {
    const Rows found =
        co_await change.ask(find_passwords, {link.email, here, link.id, place_of(call.service, "127.0.0.1")});
    const bool from_here = found.text(0, 2) == "t", named = found.text(0, 3) == "t",
               several = found.text(0, 4) == "t";
    const std::string opened = call.parameter("opened"), mark = mark_of(found.text(0));
    const bool is_his =
        own == "true" && found.count() == 1 && (opened.size() < mark.size() || opened == mark);
    if (own.empty() ? from_here && (named || !several) : is_his)
      password = found.text(0), data = found.text(0, 1);
  }
  Batch batch;
  prove_person(batch, link.account, password, data);
  if (!own.empty() || link.type == "recovery") {
    settle_account(batch, link.account, own == "true");
  } else {  // nobody was asked
    const Rows elsewhere = co_await change.ask(
        "select from auth.users u where id = $1 and " UNPROVED
        " and not exists(select from auth.known_places where user_id = u.id and place = $2)",
        {link.account, here});
    if (elsewhere.count()) {
      call.refuse("reauthentication_needed",
                  "Please follow the link of this mail, or sign in here with the password first");
      co_return Use::refused;
    }
  }
  if (own == "false") link.type = "recovery";  // applications let him choose a password then
  const Rows done = co_await change.run(std::move(batch));
  if (!done.failed()) co_return Use::done;
  call.refuse(done);
  co_return Use::refused;
}

Task<Question> question_before(Call& call, std::string token) {
  Database& database = call.service.database;
  const Rows open = co_await database.ask(
      call.caller,
      "select l.token_type, l.email, l.id, u.email, u.email_change, " UNPROVED
      " from auth.one_time_tokens l join auth.users u on u.id = l.user_id"
      " where l.token_hash = $1 and l.expires_at > now()"
      " and (l.token_type <> 'email_change' or " ADDRESS("u.email_change") " = l.email)",
      {to_hex(sha256(token))});
  if (!open.count()) co_return Question();
  if (open.text(0) == "email_change")
    co_return Question{about_change(open.text(0, 3), open.text(0, 4)) + "Is that your account?",
                       "Yes, change its address", "No"};
  const Rows found = co_await database.ask(call.caller, find_passwords,
                                           {open.text(0) == "signup" ? open.text(0, 1) : "", place_of(call),
                                            open.text(0, 2), place_of(call.service, "127.0.0.1")});
  const bool named = found.text(0, 3) == "t", several = found.text(0, 4) == "t";
  if (found.count() > 1 || (several && !named))  // that from here may be another one's
    co_return Question{"Somebody has signed up with your address, and chosen different passwords.", "",
                       "Go on, and choose a new one"};
  if (found.text(0).empty())  // who has only tried to sign up has made none
    co_return open.text(0, 5) == "t"
        ? Question{"There is an account with your address already. Did you make it?", "Yes, it's mine", "No"}
        : Question();
  if (several)
    co_return Question{
        "Several people have signed up with your address. Did you do so here, in the network where "
        "you are now?",
        "Yes, here", "No, or I'm not sure", mark_of(found.text(0))};
  co_return Question{"Somebody has signed up with your address, and chosen a password. Was that you?",
                     "Yes, that was me", "No", mark_of(found.text(0))};
}

Task<Rows> find_unproved(Transaction& change, std::string email, std::string provider, std::string id) {
  co_return co_await change.ask(
      "select id from auth.users u where " ADDRESS(
          "email") " = $1 and not is_sso_user and " UNPROVED
                   " and not exists(select from auth.identities where provider = $2 and provider_id = $3 and user_id <> u.id)",
      {email, provider, id});
}

void prove_person(Batch& batch, const std::string& account, const std::string& password,
                  const std::string& data) {
  hold_person(batch, account);
  batch.add("delete from auth.one_time_tokens where user_id = $1 and token_type <> 'email_change'",
            {account});
  batch.add(
      "with known as (update auth.identities set updated_at = now(),"
      "    identity_data = identity_data - 'data' || '{\"email_verified\":true}'"
      "    where user_id = $1 and provider = 'email')"
      " update auth.users u set updated_at = now(), email_confirmed_at = now(),"
      "   encrypted_password = coalesce(nullif($2, ''), case when " BROUGHT
      " is null then encrypted_password end),"
      "   raw_user_meta_data = (select case"
      "     when noted = '{}' or octet_length((brought || noted)::text) <= $4::int then brought || noted"
      "     else noted end from (select $3::jsonb as brought, " NOTED
      " as noted) _)"
      " where id = $1 and email_confirmed_at is null",
      {account, password, data, largest_data});
}

void settle_account(Batch& batch, const std::string& account, bool keeps) {
  batch.add(
      "with taken as (select id from auth.users u where id = $1 and not $2::bool and " UNPROVED
      "),"
      "  sessions as (delete from auth.sessions s using taken t where s.user_id = t.id),"
      "  codes as (delete from auth.flow_state f using taken t where f.user_id = t.id),"
      "  places as (delete from auth.known_places k using taken t where k.user_id = t.id),"
      "  factors as (delete from auth.mfa_factors f using taken t where f.user_id = t.id),"
      "  identities as (delete from auth.identities i using taken t where i.user_id = t.id"
      "    and i.provider <> 'email' and identity_data ? 'unproved')"
      " update auth.users u set encrypted_password = null, email_change = '' from taken t where u.id = t.id",
      {account, keeps});
  batch.add("update auth.identities set identity_data = identity_data - 'unproved' where user_id = $1",
            {account});
}

void free_address(Batch& batch, const std::string& email, const std::string& account) {
  batch.add("delete from auth.users u where " ADDRESS("email") " = $1 and id is distinct from nullif($2, '')::uuid"
            " and not is_sso_user and email_confirmed_at is null and " BROUGHT " is not null",
            {lower_ascii(email), account});
}

void note_sign_up(Batch& batch, const Link& link, const std::string& password) {
  batch.add(
      "delete from auth.sign_ups where seen_at < now() - interval '1 year'"
      " or (email = $1 and place = $2 and password = '')",
      {lower_ascii(link.email), link.place});
  batch.add(
      "insert into auth.sign_ups (id, email, place, password, data, seen_at)"
      " select $1, $2, $3, $4, $5, clock_timestamp()"  // others may have made the account while this waited
      " where $4 <> '' or exists(select from auth.sign_ups where email = $2)",
      {link.id, lower_ascii(link.email), link.place, password, link.data});
}

void claim_person(Batch& batch, const std::string& account, const std::string& data) {
  batch.add(
      "with known as (update auth.identities set updated_at = now(), identity_data = identity_data - 'data'"
      "    where user_id = $1 and provider = 'email')"
      " update auth.users u set updated_at = now(), raw_user_meta_data = " NOTED
      " || $2::jsonb where id = $1 and email_confirmed_at is null",
      {account, data});
}

}  // namespace kivo::guests::auth
