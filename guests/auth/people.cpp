#include "guests/auth/people.h"

#include "guests/auth/calls.h"
#include "guests/lib/crypto.h"

namespace kivo::guests::auth {
namespace {

constexpr char person_by_address[] =
    "select id, email, encrypted_password, email_confirmed_at is not null from auth.users"
    " where " ADDRESS("email") " = $1 and not is_sso_user and deleted_at is null";

Known read_person(const Rows& rows) {
  if (!rows.count()) return Known();
  return Known{rows.text(0), rows.text(0, 1), rows.text(0, 2), rows.text(0, 3) == "t"};
}

std::optional<Known> read_person(const Call& call, const Rows& rows) {
  if (!rows.failed()) return read_person(rows);
  call.refuse(rows);
  return std::nullopt;
}

}  // namespace

const std::string shown_person = R"sql((
  jsonb_strip_nulls(jsonb_build_object('id', u.id, 'aud', u.aud, 'role', u.role, 'email', u.email,
    'phone', coalesce(u.phone, ''), 'email_confirmed_at', u.email_confirmed_at, 'confirmed_at', u.confirmed_at,
    'last_sign_in_at', u.last_sign_in_at, 'invited_at', u.invited_at,
    'confirmation_sent_at', u.confirmation_sent_at, 'recovery_sent_at', u.recovery_sent_at,
    'new_email', nullif(u.email_change, ''), 'email_change_sent_at', u.email_change_sent_at,
    'banned_until', u.banned_until, 'created_at', u.created_at, 'updated_at', u.updated_at,
    'is_anonymous', u.is_anonymous))
  || jsonb_build_object('app_metadata', coalesce(u.raw_app_meta_data, '{}'),
    'user_metadata', coalesce(u.raw_user_meta_data, '{}'),
    'identities', (select coalesce(jsonb_agg(jsonb_build_object('identity_id', i.id, 'id', i.provider_id,
        'user_id', i.user_id, 'identity_data', i.identity_data, 'provider', i.provider, 'email', i.email,
        'last_sign_in_at', i.last_sign_in_at, 'created_at', i.created_at, 'updated_at', i.updated_at)
        order by i.created_at), '[]') from auth.identities i where i.user_id = u.id),
    'factors', (select coalesce(jsonb_agg(jsonb_build_object('id', f.id, 'factor_type', f.factor_type,
        'friendly_name', f.friendly_name, 'status', f.status, 'created_at', f.created_at,
        'updated_at', f.updated_at) order by f.created_at), '[]')
      from auth.mfa_factors f where f.user_id = u.id))))sql";

Task<std::optional<Known>> find_person(Call& call, std::string email) {
  co_return read_person(
      call, co_await call.service.database.ask(call.caller, person_by_address, {lower_ascii(email)}));
}

Task<std::optional<Known>> find_person(Call& call, Transaction& change, std::string email) {
  co_return read_person(call, co_await change.ask(person_by_address, {lower_ascii(email)}));
}

Task<Known> hold_address(Transaction& change, std::string email) {
  email = lower_ascii(email);
  co_await change.ask("select pg_advisory_xact_lock(hashtextextended('account of ' || $1, 0))", {email});
  co_return read_person(co_await change.ask(std::string(person_by_address) + " for key share", {email}));
}

Task<std::optional<Known>> hold_address(Call& call, Transaction& change, std::string email) {
  Known known = co_await hold_address(change, std::move(email));
  if (!change.failed()) co_return std::move(known);
  call.refuse(co_await change.commit());
  co_return std::nullopt;
}

void hold_person(Batch& batch, const std::string& account) {
  batch.add("select from auth.users where id = $1 for no key update", {account});
}

NewPerson& NewPerson::unproved() {
  profile = json::object({{"data", json::Source(data)}});
  return *this;
}

void add_person(Batch& batch, NewPerson& person) {
  if (person.id.empty()) person.id = random_uuid();
  const bool by_mail = person.provider == "email";
  auto if_any = [](const std::string& text) { return text.empty() ? Value(std::nullopt) : Value(text); };
  batch.add(
      "insert into auth.users (id, aud, role, email, encrypted_password, email_confirmed_at, raw_app_meta_data,"
      " raw_user_meta_data) values ($1, 'authenticated', $2, $3, $4, case when $5::bool then now() end,"
      " jsonb_build_object('provider', $6::text, 'providers', jsonb_build_array($6::text)) || $7::jsonb,"
      " $8::jsonb)",
      {person.id, person.role, if_any(person.email), if_any(person.password), person.confirmed,
       person.provider, person.app_data, person.data});
  batch.add(
      "insert into auth.identities (user_id, provider, provider_id, identity_data) values ($1, $2, $3,"
      " $4::jsonb || jsonb_strip_nulls(jsonb_build_object('sub', $3::text, 'email', $5::text,"
      "   'email_verified', $6::bool and not $7::bool, 'unproved', nullif($7::bool, false))))",
      {person.id, person.provider, by_mail ? person.id : person.provider_id, person.profile,
       if_any(person.email), person.confirmed, person.trusted});
  batch.add("select " + shown_person + " from auth.users u where id = $1", {person.id});
}

Task<Rows> show_person(Service& service, std::string id) {
  co_return co_await service.database.ask(
      "select " + shown_person + " from auth.users u where id = $1 and deleted_at is null", {id});
}

}  // namespace kivo::guests::auth
