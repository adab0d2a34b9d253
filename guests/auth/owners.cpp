#include "guests/auth/owners.h"

#include "guests/auth/calls.h"
#include "guests/auth/people.h"
#include "guests/auth/sessions.h"
#include "guests/lib/crypto.h"

namespace kivo::guests::auth {
namespace {

// SQL: what people said who signed up for the account `u` before its address was proved; null if nobody did.
#define BROUGHT                                                                   \
  "(select identity_data -> 'data' from auth.identities where provider = 'email'" \
  "   and provider_id = u.id::text)"

// SQL: what else is known about its owner. That the project has noted.
#define NOTED                                                                                       \
  "(select coalesce(jsonb_object_agg(key, value), '{}') from jsonb_each(case"                       \
  "    when jsonb_typeof(u.raw_user_meta_data) = 'object' then u.raw_user_meta_data else '{}' end)" \
  "  where " BROUGHT " -> key is distinct from value)"

// SQL: whether more than one may have asked for it.
#define SEVERAL                                                                              \
  "coalesce((select identity_data ? 'several' from auth.identities where provider = 'email'" \
  "   and provider_id = u.id::text), true)"

// SQL: whether somebody has signed up for it with a password at the place $2, of late.
#define FROM_HERE                                                                              \
  "exists(select from auth.one_time_tokens t where t.user_id = u.id and token_type = 'signup'" \
  "   and t.password is not null and t.place = $2)"

// The password and the data that come with the proof of an address that was only claimed.
Task<> choose_claim(const Call& call, Transaction& change, Link& link, std::string here) {
  const Rows claim = co_await change.ask(
      "select " SEVERAL ", " FROM_HERE ", case when " BROUGHT
      " is not null then encrypted_password end,"
      " coalesce(" BROUGHT
      ", '{}') from auth.users u where id = $1 and email_confirmed_at is null for no key update",
      {link.account, here});
  if (claim.failed() || !claim.count()) co_return;
  const bool alone = claim.text(0) != "t", own = link.place.empty() || link.place == here;
  if (link.type != "signup") {
    if (!own && !alone) link.data = "{}";
  } else if ((own && !link.password.empty()) ||
             (alone && (claim.text(0, 1) == "t" || call.parameter("own") == "true"))) {
    if (link.password.empty()) link.password = claim.text(0, 2), link.data = claim.text(0, 3);
  } else {
    link.password = "", link.data = "{}";
  }
}

// Who has agreed to a new address stands in email_change_confirm_status: 1 the old one's owner, or he
// needn't, 2 the new one's.
Task<Use> change_address(Call& call, Transaction& change, Link link, std::string here) {
  const Rows rows = co_await change.ask(
      "select email_change, email_change_confirm_status is distinct from case when fresh then 1 else 2 end,"
      "   not fresh or $3 = '' or (($3 = $4 or $5::bool)"
      "     and exists(select from auth.known_places where user_id = id and place = $4))"
      " from auth.users, lateral (select " ADDRESS("email_change") " = $2 as fresh) _"
      " where id = $1 and email_change <> '' and (fresh or " ADDRESS("email") " = $2) for no key update of users",
      {link.account, link.email, link.place, here,
       call.parameter("opened").empty() || call.parameter("own") == "true"});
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
    prove_person(batch, link.account, here);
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
  const std::string here = place_of(call);
  if (link.type == "email_change") {
    const Rows own = co_await change.ask(
        "select id from auth.users u where " ADDRESS("email") " = $1 and id <> $2 and not is_sso_user"
        " and email_confirmed_at is null and exists(select from auth.one_time_tokens t where t.user_id = u.id"
        "   and t.place = $3 and token_type in ('signup', 'magiclink', 'recovery'))",
        {link.email, link.account, here});
    if (own.failed() || !own.count()) co_return co_await change_address(call, change, link, here);
    link = {.type = "magiclink", .account = own.text(0), .email = link.email};
  }
  co_await choose_claim(call, change, link, here);
  Batch batch;
  prove_person(batch, link.account, here, link.password, link.data);
  const Rows done = co_await change.run(std::move(batch));
  if (!done.failed()) co_return Use::done;
  call.refuse(done);
  co_return Use::refused;
}

Task<Question> question_before(Call& call, std::string token) {
  const Rows open = co_await call.service.database.ask(
      call.caller,
      "select l.token_type, u.email, u.email_change from auth.one_time_tokens l join auth.users u on u.id = l.user_id"
      " where l.token_hash = $1 and l.place <> '' and l.expires_at > now() and case l.token_type"
      "   when 'signup' then email_confirmed_at is null and encrypted_password is not null and " BROUGHT
      "     is not null and not " SEVERAL " and not " FROM_HERE
      "   when 'email_change' then l.place <> $2 and lower(u.email_change collate \"C\") = l.email"
      "     and exists(select from auth.known_places where user_id = u.id and place = $2) end",
      {to_hex(sha256(token)), place_of(call)});
  if (!open.count()) co_return Question();
  if (open.text(0) == "signup")
    co_return Question{"Somebody has signed up with your address, and chosen a password. Was that you?",
                       "Yes, keep my password", "No, go on without it"};
  co_return Question{about_change(open.text(0, 1), open.text(0, 2)) + "Is that your account?",
                     "Yes, change its address", "No"};
}

void prove_person(Batch& batch, const std::string& account, const std::string& place,
                  const std::string& password, const std::string& data) {
  hold_person(batch, account);
  batch.add("delete from auth.one_time_tokens where user_id = $1 and token_type <> 'email_change'",
            {account});
  batch.add(
      "with trusted as (select distinct user_id as id from auth.identities i where user_id = $1"
      "    and identity_data ? 'unproved' and not exists (select from auth.known_places k"
      "      where k.user_id = i.user_id and k.place = $2)),"
      "  sessions as (delete from auth.sessions s using trusted t where s.user_id = t.id),"
      "  codes as (delete from auth.flow_state f using trusted t where f.user_id = t.id),"
      "  places as (delete from auth.known_places k using trusted t where k.user_id = t.id),"
      "  factors as (delete from auth.mfa_factors f using trusted t where f.user_id = t.id),"
      "  identities as (delete from auth.identities i using trusted t where i.user_id = t.id"
      "    and i.provider <> 'email' and identity_data ? 'unproved')"
      " update auth.users u set encrypted_password = null, email_change = '' from trusted t where u.id = t.id",
      {account, place});
  batch.add("update auth.identities set identity_data = identity_data - 'unproved' where user_id = $1",
            {account});
  batch.add(
      "with known as (update auth.identities set updated_at = now(),"
      "    identity_data = (identity_data - '{data,several}'::text[]) || '{\"email_verified\":true}'"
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

void free_address(Batch& batch, const std::string& email, const std::string& account) {
  batch.add("delete from auth.users u where " ADDRESS("email") " = $1 and id is distinct from nullif($2, '')::uuid"
            " and not is_sso_user and email_confirmed_at is null and " BROUGHT " is not null",
            {lower_ascii(email), account});
}

void restate_person(Batch& batch, const std::string& account, const std::string& data) {
  batch.add(
      "with known as (update auth.identities set"
      "    identity_data = identity_data || jsonb_build_object('data', $2::jsonb)"
      "    where user_id = $1 and provider = 'email' and identity_data ? 'data')"
      " update auth.users u set updated_at = now(), raw_user_meta_data = $2::jsonb || " NOTED
      " where id = $1 and email_confirmed_at is null and " BROUGHT " is not null",
      {account, data});
}

void doubt_person(Batch& batch, const std::string& account) {
  batch.add(
      "with open as (select id from auth.users where id = $1 and email_confirmed_at is null for no key update),"
      "  known as (update auth.identities set identity_data = identity_data || '{\"several\":true}' ||"
      "    case when identity_data ? 'data' then '{\"data\":{}}' else '{}'::jsonb end"
      "    from open where user_id = open.id and provider = 'email')"
      " update auth.users u set updated_at = now(), encrypted_password = null, raw_user_meta_data = " NOTED
      " from open where u.id = open.id and " BROUGHT " is not null",
      {account});
}

void claim_person(Batch& batch, const std::string& account, const std::string& data) {
  batch.add(
      "with known as (update auth.identities set updated_at = now(),"
      "    identity_data = identity_data - 'data' || '{\"several\":true}'"
      "    where user_id = $1 and provider = 'email')"
      " update auth.users u set updated_at = now(), raw_user_meta_data = " NOTED
      " || $2::jsonb,"
      "   encrypted_password = case when " BROUGHT
      " is null then encrypted_password end"
      " where id = $1 and email_confirmed_at is null",
      {account, data});
}

}  // namespace kivo::guests::auth
