#include "guests/auth/calls.h"
#include "guests/auth/links.h"
#include "guests/auth/passwords.h"
#include "guests/auth/people.h"
#include "guests/lib/crypto.h"

namespace kivo::guests::auth {
namespace {

bool has_mail(const Call& call) {
  if (!call.service.settings.mail.host.empty()) return true;
  call.refuse("not_supported", "This project has no mail server");
  return false;
}

// An address that has to be proved first. Who has an account already doesn't show here.
Task<> sign_up_by_mail(Call& call, NewPerson person, Challenge challenge) {
  if (!has_mail(call) || !co_await may_send(call, {person.email})) co_return;
  const auto known = co_await find_person(call, person.email);
  if (!known) co_return;
  // Whoever has no account has to wait as long for his answer.
  const bool same = co_await fits_hash(call, call.text("password"), known->password);
  person.unproved();
  Link link{"signup", known->id, known->email, person.password, person.data, challenge};
  if (known->id.empty()) {
    const Rows made = co_await make_person(call.service, person);
    if (made.failed()) co_return call.refuse(made);
    link.account = id_of(made);
    link.email = person.email;
    if (!co_await send_link(call, link)) co_return;
    Rows shown = co_await show_person(call.service, link.account);
    if (shown.failed() || !shown.count()) co_return call.refuse(shown);
    co_return call.answer(shown.take());
  }
  const auto json = co_await pretend_person(call, person);
  if (!json) co_return;
  if (known->confirmed) {
    if (co_await tell_owner(call, known->email)) call.answer(*json);
    co_return;
  }
  // It may be somebody else who signed up with this address before, or whom the project has invited: what
  // came now counts once the link that is sent with it is followed.
  Batch batch;
  restate_person(batch, link.account, link.data, same);
  const auto restated = co_await call.service.database.run(std::move(batch));
  if (restated.back().failed()) co_return call.refuse(restated.back());
  if (co_await send_link(call, link)) call.answer(*json);
}

Task<> sign_in_by_password(Call& call) {
  const std::string email = lower_ascii(call.text("email")), password = call.text("password");
  if (email.empty() || password.empty())
    co_return call.refuse("validation_failed", "email or password is missing");
  if (email.size() > 255) co_return call.refuse("invalid_credentials", "Wrong address or password");
  const auto known = co_await find_person(call, email);
  if (!known) co_return;
  const Rows home = co_await call.service.database.ask(
      "select from auth.known_places where user_id = nullif($1, '')::uuid and place = $2",
      {known->id, place_of(call)});
  if (home.failed()) co_return call.refuse(home);

  // Whoever guesses has to wait. Those who live at the address don't, as long as he isn't among them.
  const Limit here{"guesses from " + call.request.client() + "\n" + email, 10, minute},
      anywhere{"guesses " + email, 100, minute};
  const Limits& limits = call.service.limits;
  auto has_to_wait = [&] {
    const Time wait = std::max(limits.wait(here), home.count() ? 0 : limits.wait(anywhere));
    if (wait) call.put_off("over_request_rate_limit", "Too many tries", wait);
    return wait > 0;
  };
  if (has_to_wait()) co_return;
  const bool fits = co_await fits_hash(call, password, known->password);
  if (has_to_wait()) co_return;  // others were told meanwhile that they are wrong
  if (!fits) {
    for (const Limit& limit : {here, anywhere}) call.service.limits.count(limit);
    co_return call.refuse("invalid_credentials", "Wrong address or password");
  }
  if (!known->confirmed) co_return call.refuse("email_not_confirmed", "This address isn't confirmed yet");
  Transaction change(call.service.database);
  co_await begin_session(call, change, known->id, "password");
}

}  // namespace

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
  const auto data = email ? read_data(call) : std::nullopt;
  Challenge challenge;
  if (!data || !accept_password(call, call.text("password")) || !read_challenge(call, challenge)) co_return;

  NewPerson person{
      .email = *email, .password = co_await hash_password(call, call.text("password")), .data = *data};
  if (!settings.trusts_addresses) co_return co_await sign_up_by_mail(call, std::move(person), challenge);
  person.confirmed = person.trusted = true;
  Transaction change(call.service.database);
  Batch batch;
  add_person(batch, person);
  const Rows made = co_await change.run(std::move(batch));
  if (made.code == "23505")
    co_return call.refuse("user_already_exists", "There is an account with this address already");
  if (made.failed()) co_return call.refuse(made);
  co_await begin_session(call, change, person.id, "password");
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
  Challenge challenge;
  if (!data || !read_challenge(call, challenge) || !has_mail(call) || !co_await may_send(call, {*email}))
    co_return;
  const auto known = co_await find_person(call, *email);
  if (!known) co_return;
  const bool creates =
      call.service.settings.sign_up && (!call.has("create_user") || call.body["create_user"].is_true());
  Link link{"magiclink", known->id, known->email, "", *data, challenge};
  if (!creates) co_return known->id.empty() ? call.answer("{}") : send_link_later(call, link);
  if (known->id.empty()) {
    NewPerson person{.email = *email, .data = *data};
    const Rows made = co_await make_person(call.service, person.unproved());
    if (made.failed()) co_return call.refuse(made);
    link.account = id_of(made);
    link.email = *email;
  }
  if (co_await send_link(call, link)) call.answer("{}");
}

Task<> send_recovery(Call& call) {
  const auto email = read_address(call);
  Challenge challenge;
  if (!email || !read_challenge(call, challenge) || !has_mail(call) || !co_await may_send(call, {*email}))
    co_return;
  const auto known = co_await find_person(call, *email);
  if (!known) co_return;
  if (known->id.empty()) co_return call.answer("{}");
  send_link_later(call,
                  {.type = "recovery", .account = known->id, .email = known->email, .challenge = challenge});
}

Task<> send_again(Call& call) {
  const std::string type = call.text("type");
  if (type != "signup" && type != "email_change")
    co_return call.refuse("validation_failed", "type is signup or email_change");
  const auto email = read_address(call);
  if (!email || !has_mail(call) || !co_await may_send(call, {*email})) co_return;
  const Rows row = co_await call.service.database.ask(
      type == "signup"
          ? "select u.id, u.email, encrypted_password, coalesce(identity_data -> 'data', '{}') from auth.users u"
            " left join auth.identities i on i.user_id = u.id and i.provider = 'email'"
            " where " ADDRESS("u.email") " = $1 and email_confirmed_at is null and deleted_at is null"
          : "select id, email_change, '', '{}' from auth.users"
            " where " ADDRESS("email_change") " = $1 and deleted_at is null",
      {*email});
  if (row.failed()) co_return call.refuse(row);
  if (!row.count()) co_return call.answer("{}");
  send_link_later(call, {type, row.text(0), row.text(0, 1), row.text(0, 2), row.text(0, 3)});
}

}  // namespace kivo::guests::auth
