#include <algorithm>

#include "guests/auth/calls.h"
#include "guests/auth/links.h"
#include "guests/auth/owners.h"
#include "guests/auth/passwords.h"
#include "guests/auth/people.h"
#include "guests/auth/post.h"
#include "guests/lib/crypto.h"

namespace kivo::guests::auth {
namespace {

bool has_mail(const Call& call) {
  if (!call.service.settings.mail.host.empty()) return true;
  call.refuse("not_supported", "This project has no mail server");
  return false;
}

// Whether somebody has signed up from here with this password, whoever has the address: he hears that he has
// to wait for his mail, also where it's another one's, for nobody shall learn that.
Task<bool> has_signed_up(Call& call, std::string email, std::string password) {
  const Rows chosen = co_await call.service.database.ask(
      call.caller, "select distinct password from auth.sign_ups where email = $1 and place in ($2, '')",
      {email, place_of(call)});
  const std::string hash = chosen.count() ? co_await hash_sign_up(call, email, password) : "";
  for (size_t row = 0; row < chosen.count(); ++row)
    if (same_secret(chosen.text(row), hash)) co_return true;
  co_return false;
}

// Somebody signs up with an address that has to be proved first, and gets a mail unless there were too many.
struct SignUp {
  Link link;
  bool gets_mail = false;
  MadeLink mail = {};
};

// Makes the account, or for an address that has one does the same, to be undone: nobody shall learn that from
// the answer or its time. False after a refusal.
Task<bool> make_or_pretend(Call& call, Transaction& change, bool is_new, SignUp& who) {
  // Triggers of the project may let in some hosts only.
  const std::string email = who.link.email, other = random_name() + email.substr(email.rfind('@'));
  NewPerson person{.email = is_new ? email : other, .data = who.link.data};
  Batch batch;
  batch.add("savepoint pretended");
  add_person(batch, person.unproved());
  who.link.account = person.id;
  if (who.gets_mail) who.mail = add_link(call, batch, who.link);
  batch.add("select " + shown_person + " from auth.users u where id = $1", {person.id});
  Rows shown = co_await change.run(std::move(batch));
  if (shown.failed())
    call.refuse(shown);
  else if (who.gets_mail)
    call.answer(shown.take());
  std::string& said = call.response.body;
  for (size_t at = 0; (at = said.find(other, at)) != said.npos; at += email.size())
    said.replace(at, other.size(), email);
  co_return !shown.failed();
}

Task<> sign_up_by_mail(Call& call, std::string email) {
  const std::string password = call.text("password");
  const auto data = read_data(call);
  SignUp who{.link = {.type = "signup", .email = email, .place = place_of(call), .id = random_uuid()}};
  Batch batch;
  if (!data || !accept_password(call, password) || !read_challenge(call, who.link.challenge) ||
      !has_mail(call)) {
    if (!may_sign_up(call)) co_return;
    // He may still open a mail that was meant for another one.
    note_sign_up(batch, who.link);
    co_await call.service.database.run(std::move(batch.as(call.caller)));
    co_return;
  }
  who.link.data = *data;
  // Who has to wait for his mail has signed up all the same.
  who.gets_mail = co_await may_send(call, {email});
  const std::string hash = co_await hash_sign_up(call, email, password);
  Transaction change(call.service.database, call.caller);
  const auto known = co_await hold_address(call, change, email);
  if (!known) co_return;
  const bool is_new = known->id.empty();
  if (!co_await make_or_pretend(call, change, is_new, who) || !may_sign_up(call)) co_return;
  batch.add(is_new ? "release pretended" : "rollback to pretended");
  if (!is_new && !known->confirmed) {
    who.link.account = known->id;
    who.link.email = known->email;
    if (who.gets_mail) who.mail = add_link(call, batch, who.link);
  }
  note_sign_up(batch, who.link, hash);
  co_await change.run(std::move(batch));
  const Rows done = co_await change.commit();
  if (done.failed()) co_return call.refuse(done);
  if (who.gets_mail)
    known->confirmed ? co_await tell_owner(call, known->email) : co_await send_link(call, who.link, who.mail);
}

// Whether a program of this machine asks that doesn't name a client.
bool speaks_for_others(const Call& call) { return call.request.client() == "127.0.0.1"; }

Task<> sign_in_by_password(Call& call) {
  const std::string email = lower_ascii(call.text("email")), password = call.text("password");
  if (email.empty() || password.empty())
    co_return call.refuse("validation_failed", "email or password is missing");
  if (email.size() > 255) co_return call.refuse("invalid_credentials", "Wrong address or password");
  const auto known = co_await find_person(call, email);
  if (!known) co_return;
  const Rows home = co_await call.service.database.ask(
      call.caller, "select from auth.known_places where user_id = nullif($1, '')::uuid and place = $2",
      {known->id, place_of(call)});
  if (home.failed()) co_return call.refuse(home);

  // Whoever guesses has to wait. Those who live at the address don't, as long as he isn't among them.
  const std::string client = call.request.client();
  const Limit here{"guesses here, " + client + " " + email, 10, minute},
      anywhere{"guesses anywhere, " + email, 100, minute}, all{"guesses from " + client, 100, minute};
  const Limits& limits = call.service.limits;
  auto has_to_wait = [&] {
    Time wait = limits.wait(here);
    if (!home.count())
      wait = std::max({wait, limits.wait(anywhere), speaks_for_others(call) ? 0 : limits.wait(all)});
    if (wait) call.put_off("over_request_rate_limit", "Too many tries", wait);
    return wait > 0;
  };
  if (has_to_wait()) co_return;
  const bool fits = co_await fits_hash(call, password, known->password);
  if (has_to_wait()) co_return;  // others were told meanwhile that they are wrong
  if (!fits || !known->confirmed) {
    for (const Limit& limit : {here, anywhere, all}) call.service.limits.count(limit);
    if (!home.count() && (fits || co_await has_signed_up(call, email, password)))
      co_return call.refuse("email_not_confirmed",
                            "This address isn't confirmed yet, or its account has another password");
    co_return call.refuse("invalid_credentials", "Wrong address or password");
  }
  Transaction change(call.service.database, call.caller);
  const Rows counts = co_await change.ask(
      "select from auth.users where id = $1 and encrypted_password = $2 for no key update",
      {known->id, known->password});
  if (counts.failed()) co_return call.refuse(counts);
  if (!counts.count())  // there is a new one since the old one was compared
    co_return call.refuse("invalid_credentials", "Wrong address or password");
  co_await begin_session(call, change, known->id, "password");
}

}  // namespace

bool may_sign_up(Call& call, bool begins) {
  if (speaks_for_others(call)) return true;
  const Limit limit{"accounts from " + call.request.client(), 100, 60 * minute};
  if (const Time wait = call.service.limits.wait(limit)) {
    call.put_off("over_request_rate_limit", "Many people have signed up from here", wait);
    return false;
  }
  if (begins) call.service.limits.count(limit);
  return true;
}

std::optional<std::string> read_address(const Call& call, const char* member) {
  std::string email = lower_ascii(call.text(member));
  if (is_mail_address(email) && email.size() < 255) return email;
  call.refuse("validation_failed", std::string(member) + " has to be a mail address");
  return {};
}

std::optional<std::string> read_data(const Call& call, const char* member) {
  const Json data = call.body[member];
  if (!data || data.is_null()) return "{}";
  const size_t size = data.source().size();
  if (data.is_object() && size <= largest_data && data.zeros() <= largest_data - size)
    return std::string(data.source());
  call.refuse("validation_failed",
              data.is_object() ? too_much_data : std::string(member) + " has to be an object");
  return {};
}

Task<> sign_up(Call& call) {
  const Settings& settings = call.service.settings;
  if (!settings.sign_up) co_return call.refuse("signup_disabled", "Nobody can sign up here");
  if (!call.body["email"] && !call.body["password"])
    co_return call.refuse("anonymous_provider_disabled", "Signing up needs an address and a password");
  const auto email = read_address(call);
  if (!email || !may_sign_up(call, false)) co_return;
  if (!settings.trusts_addresses) co_return co_await sign_up_by_mail(call, *email);
  const auto data = read_data(call);
  Challenge challenge;
  if (!data || !accept_password(call, call.text("password")) || !read_challenge(call, challenge)) co_return;

  NewPerson person{.email = *email,
                   .password = co_await hash_password(call, call.text("password")),
                   .confirmed = true,
                   .trusted = true,
                   .data = *data};
  Transaction change(call.service.database, call.caller);
  Batch batch;
  free_address(batch, *email);
  add_person(batch, person);
  const Rows made = co_await change.run(std::move(batch));
  if (is_taken(made))
    co_return call.refuse("user_already_exists", "There is an account with this address already");
  if (made.failed()) co_return call.refuse(made);
  if (may_sign_up(call)) co_await begin_session(call, change, person.id, "password");
}

Task<> sign_in(Call& call) {
  struct Way {
    std::string_view name, members;
    Task<> (*answer)(Call&);
  };
  static constexpr Way ways[] = {{"password", "email password", sign_in_by_password},
                                 {"refresh_token", "refresh_token", renew_session},
                                 {"pkce", "auth_code code_verifier", exchange_code}};
  const std::string wanted = call.parameter("grant_type");
  for (const Way& way : ways) {
    if (way.name != wanted) continue;
    if (!knows_members(call, way.members)) co_return;
    co_return co_await way.answer(call);
  }
  call.refuse("validation_failed", "grant_type is password, refresh_token or pkce");
}

Task<> send_sign_in(Call& call) {
  const auto email = read_address(call);
  const auto data = email ? read_data(call) : std::nullopt;
  if (!data) co_return;
  const bool joins =
      call.service.settings.sign_up && (!call.has("create_user") || call.body["create_user"].is_true());
  Link link{.type = "magiclink", .email = *email, .data = *data};
  // Who was signed in here before may do so again, however many others sign up.
  if (read_challenge(call, link.challenge) && has_mail(call) && co_await may_send(call, {*email}) &&
      (!joins || co_await was_here(call, *email) || may_sign_up(call)))
    co_await promise_link(call, link, joins);
}

Task<> send_recovery(Call& call) {
  const auto email = read_address(call);
  Link link{.type = "recovery", .email = email.value_or("")};
  if (email && read_challenge(call, link.challenge) && has_mail(call) && co_await may_send(call, {*email}))
    co_await promise_link(call, link);
}

Task<> send_again(Call& call) {
  const std::string type = call.text("type");
  if (type != "signup" && type != "email_change")
    co_return call.refuse("validation_failed", "type is signup or email_change");
  const auto email = read_address(call);
  if (email && has_mail(call) && co_await may_send(call, {*email}))
    co_await promise_link(call, {.type = type, .email = *email});
}

}  // namespace kivo::guests::auth
