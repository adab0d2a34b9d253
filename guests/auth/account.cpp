#include <ctime>

#include "guests/auth/calls.h"
#include "guests/auth/guesses.h"
#include "guests/auth/links.h"
#include "guests/auth/one_time_code.h"
#include "guests/auth/owners.h"
#include "guests/auth/passwords.h"
#include "guests/auth/people.h"
#include "guests/auth/sessions.h"
#include "guests/lib/crypto.h"

namespace kivo::guests::auth {
namespace {

// Who has a second factor proves it before changing what guards the account.
bool may_change(const Call& call) {
  if (!call.account.has_factor || call.account.level == "aal2") return true;
  call.refuse("insufficient_aal", "This needs the second factor");
  return false;
}

// The same for a change that has begun, before which the caller may have been put out: hashes take their
// time.
Task<bool> may_still_change(Call& call, Transaction& change) {
  Batch batch;
  hold_person(batch, call.account.id);
  batch.add(
      "select exists(select from auth.mfa_factors where user_id = $1 and status = 'verified')"
      " from auth.sessions where id = $2",
      {call.account.id, call.account.session});
  const Rows session = co_await change.run(std::move(batch));
  if (session.failed())
    call.refuse(session);
  else if (!session.count())
    call.refuse("session_not_found", "This session has ended");
  else
    call.account.has_factor = session.text(0) == "t";
  co_return session.count() && may_change(call);
}

bool asks_old_address(const Call& call) {
  return call.service.settings.asks_old_address && !call.account.email.empty();
}

// Whether the mails can go out that a change of the address takes; or refuses.
Task<bool> may_ask_for_address(Call& call, std::string email) {
  const Settings& settings = call.service.settings;
  if (settings.trusts_addresses) co_return true;
  std::vector<std::string> emails = {email};
  if (asks_old_address(call)) emails.push_back(call.account.email);
  if (!settings.mail.host.empty()) co_return co_await may_send(call, std::move(emails));
  call.refuse("not_supported", "This project has no mail server");
  co_return false;
}

// Statements that change the address, or begin to where mails have to prove it.
Batch new_address(const Call& call, const std::string& email) {
  const bool at_once = call.service.settings.trusts_addresses;
  Batch batch;
  // What the old address was sent lets nobody in any more once it has changed.
  batch.add(
      "delete from auth.one_time_tokens where user_id = $1 and (token_type = 'email_change' or $2::bool)",
      {call.account.id, at_once});
  if (at_once) {
    batch.add(
        "update auth.identities set identity_data = identity_data || '{\"unproved\":true}' where user_id = $1",
        {call.account.id});
    // Who has come by a provider may have no other identity, or none any more.
    batch.add(
        "insert into auth.identities as i (user_id, provider, provider_id, identity_data) select id, 'email', id::text,"
        "   jsonb_build_object('sub', id, 'email', $2::text, 'email_verified', false, 'unproved', true)"
        "   from auth.users where id = $1"
        " on conflict (provider_id, provider) do update set identity_data = i.identity_data || excluded.identity_data",
        {call.account.id, email});
    free_address(batch, email, call.account.id);
    batch.add("update auth.users set email = $2, email_change = '', updated_at = now() where id = $1",
              {call.account.id, email});
    // Where the account was used tells nothing of the new address's owner.
    batch.add("delete from auth.known_places where user_id = $1", {call.account.id});
  } else {
    // Whether somebody has it already isn't told before the new address is proved.
    batch.add("update auth.users set email_change = $2, email_change_confirm_status = $3 where id = $1",
              {call.account.id, email, asks_old_address(call) ? 0 : 1});
  }
  // Here is who shall have the address, and will follow its link.
  batch.add(
      "insert into auth.known_places (user_id, place) values ($1, $2)"
      " on conflict (user_id, place) do update set seen_at = now()",
      {call.account.id, place_of(call)});
  return batch;
}

// False after a failure, which is answered.
Task<bool> ask_for_address(Call& call, std::string email) {
  if (call.service.settings.trusts_addresses) co_return true;
  const std::string& old = call.account.email;
  Link link{.type = "email_change", .account = call.account.id, .email = old};
  link.about = about_change(old, email);
  if (asks_old_address(call) && !co_await send_link(call, link)) co_return false;
  link.email = email;
  co_return co_await send_link(call, link);
}

Task<bool> accept_new_password(Call& call, std::string password) {
  if (!accept_password(call, password)) co_return false;
  // Whoever has a session alone would learn here which password it is.
  const Limit tries{"new passwords in " + call.account.session, 10, minute};
  if (const Time wait = call.service.limits.wait(tries)) {
    call.put_off("over_request_rate_limit", "Too many new passwords", wait);
    co_return false;
  }
  call.service.limits.count(tries);
  if (call.account.password.empty() || !co_await fits_hash(call, password, call.account.password))
    co_return true;
  call.refuse("same_password", "This is the password that the account has");
  co_return false;
}

// Whoever else was in the account is out, with the links and the change of address that he may have asked
// for.
Task<bool> change_password(Call& call, std::string password, bool asked_for_address) {
  const std::string hash = co_await hash_password(call, std::move(password));
  Transaction change(call.service.database, call.caller);
  if (!co_await may_still_change(call, change)) co_return false;
  Batch batch;
  batch.add(
      "update auth.users set encrypted_password = $2, updated_at = now(),"
      " email_change = case when $3::bool then email_change else '' end where id = $1",
      {call.account.id, hash, asked_for_address});
  batch.add(
      "delete from auth.one_time_tokens where user_id = $1 and (token_type <> 'email_change' or not $2::bool)",
      {call.account.id, asked_for_address});
  batch.add("delete from auth.flow_state where user_id = $1", {call.account.id});
  end_others(batch, call.account);
  co_await change.run(std::move(batch));
  const Rows done = co_await change.commit();
  if (done.failed()) call.refuse(done);
  co_return !done.failed();
}

}  // namespace

Task<> show_account(Call& call) {
  Rows shown = co_await show_person(call.service, call.account.id);
  if (shown.failed() || !shown.count()) co_return call.refuse(shown);
  call.answer(shown.take());
}

Task<> change_account(Call& call) {
  const bool email = call.has("email"), password = call.has("password");
  std::optional<std::string> address;
  if (email && !(address = read_address(call))) co_return;
  const auto data = read_data(call);
  if (!data || ((email || password) && !may_change(call))) co_return;
  if (password && !co_await accept_new_password(call, call.text("password"))) co_return;
  if (address && same_letters(*address, call.account.email)) address.reset();
  if (address && !co_await may_ask_for_address(call, *address)) co_return;

  Transaction change(call.service.database, call.caller);
  if (address && !co_await may_still_change(call, change)) co_return;
  if (*data != "{}") {
    const Rows changed = co_await change.ask(
        "update auth.users set raw_user_meta_data = coalesce(raw_user_meta_data, '{}') || $2::jsonb,"
        " updated_at = now() where id = $1 and octet_length((coalesce(raw_user_meta_data, '{}') || $2::jsonb)::text)"
        "   <= greatest($3::int, octet_length(raw_user_meta_data::text))",
        {call.account.id, *data, largest_data});
    if (changed.failed()) co_return call.refuse(changed);
    if (!changed.affected) co_return call.refuse("validation_failed", too_much_data);
  }
  if (address) co_await change.run(new_address(call, *address));
  const Rows done = co_await change.commit();
  if (done.failed()) co_return call.refuse(done);
  if (address && !co_await ask_for_address(call, *address)) co_return;
  if (password && !co_await change_password(call, call.text("password"), bool(address))) co_return;
  co_await show_account(call);
}

// Second factors -----------------------------------------------------------------------------

Task<> add_factor(Call& call) {
  if (call.text("factor_type") != "totp")
    co_return call.refuse("validation_failed", "factor_type has to be totp");
  if (!may_change(call)) co_return;
  const std::string secret = to_base32(random_bytes(20)), name = call.text("friendly_name");
  if (name.size() > 255) co_return call.refuse("validation_failed", "friendly_name is too long");
  std::string issuer = call.text("issuer");
  if (issuer.empty())
    if (const auto site = read_url(call.service.settings.site)) issuer = site->host;
  Transaction change(call.service.database, call.caller);
  if (!co_await may_still_change(call, change)) co_return;
  Batch batch;
  batch.add("delete from auth.mfa_factors where user_id = $1 and status = 'unverified'", {call.account.id});
  batch.add(
      "insert into auth.mfa_factors (user_id, friendly_name, factor_type, status, secret)"
      " select $1, nullif($2, ''), 'totp', 'unverified', $3"
      " where (select count(*) from auth.mfa_factors where user_id = $1) < 10 returning id",
      {call.account.id, name, secret});
  const Rows made = co_await change.run(std::move(batch));
  if (!made.failed() && !made.count())
    co_return call.refuse("validation_failed", "An account can have ten second factors at most");
  if (const Rows done = co_await change.commit(); done.failed()) co_return call.refuse(done);
  const std::string uri = "otpauth://totp/" + percent_encode(issuer) + ":" +
                          percent_encode(call.account.email) + "?secret=" + secret +
                          "&issuer=" + percent_encode(issuer) + "&algorithm=SHA1&digits=6&period=30";
  call.answer(json::object({{"id", made.text(0)},
                            {"type", "totp"},
                            {"friendly_name", name},
                            {"totp", json::Source(json::object({{"secret", secret}, {"uri", uri}}))}}));
}

Task<> challenge_factor(Call& call) {
  const Rows made = co_await call.service.database.ask(
      call.caller,
      "with tidied as (delete from auth.mfa_challenges where created_at < now() - interval '1 day')"
      " insert into auth.mfa_challenges (factor_id) select id from auth.mfa_factors where id = $1"
      " and user_id = $2 and factor_type = 'totp' returning id, extract(epoch from now())::bigint + 300",
      {call.places[0], call.account.id});
  if (made.failed()) co_return call.refuse(made);
  if (!made.count()) co_return call.refuse("not_found", "There is no such factor");
  call.answer(
      json::object({{"id", made.text(0)}, {"type", "totp"}, {"expires_at", json::Source(made.text(0, 1))}}));
}

Task<> verify_factor(Call& call) {
  const auto challenge = read_id(call.text("challenge_id"));
  if (!challenge) co_return call.refuse("validation_failed", "challenge_id is missing");
  const std::string factor = call.places[0];
  Transaction change(call.service.database, call.caller);
  const auto wait = co_await patience(call, change, factor, call.account.id);
  if (!wait) co_return;
  // Those that others enter anywhere don't count: whoever gets here knows the password.
  if (const Time time = std::max(wait->own, wait->common))
    co_return call.put_off("over_request_rate_limit", "Too many wrong codes", time);
  Batch batch;
  hold_person(batch, call.account.id);
  batch.add(
      "select f.secret, (select coalesce(max(o.step), 0) from auth.mfa_challenges o where o.factor_id = f.id"
      "   and o.step < extract(epoch from now()) / 30 + 2)"  // none that a wrong clock has left in the future
      " from auth.mfa_challenges c join auth.mfa_factors f on f.id = c.factor_id"
      " where c.id = $1 and f.id = $2 and f.user_id = $3 and c.verified_at is null"
      // One factor doesn't let in another.
      " and (f.status = 'verified' or $4::bool or not exists (select from auth.mfa_factors o"
      "   where o.user_id = f.user_id and o.status = 'verified'))"
      " and c.created_at > now() - interval '5 minutes'",
      {*challenge, factor, call.account.id, call.account.level == "aal2"});
  const Rows row = co_await change.run(std::move(batch));
  if (row.failed()) co_return call.refuse(row);
  if (!row.count())
    co_return call.refuse("mfa_challenge_expired", "This challenge isn't valid, or not any more");
  const std::int64_t last = whole_number(row.text(0, 1)).value_or(0),
                     step = find_step(row.text(0), call.text("code"), time(nullptr), last);
  if (!step)
    co_return co_await refuse_guess(call, change, factor, "mfa_verification_failed", "This code isn't valid");
  const Rows used = co_await change.ask(
      "update auth.mfa_challenges set verified_at = now(), step = $2 where id = $1", {*challenge, step});
  if (used.failed()) co_return call.refuse(used);
  co_await raise_session(call, change, factor);
}

Task<> remove_factor(Call& call) {
  const Rows done =
      co_await forget_factor(call, call.account.id, call.places[0], call.account.level == "aal2");
  if (done.failed()) co_return call.refuse(done);
  if (done.count()) co_return call.answer(json::object({{"id", done.text(0)}}));
  if (may_change(call)) call.refuse("not_found", "There is no such factor");
}

}  // namespace kivo::guests::auth
