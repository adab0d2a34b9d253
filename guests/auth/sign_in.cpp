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

// An account by its address.
struct Known {
  std::string id;
  bool confirmed = false;
  std::string password = "";
};
Task<std::optional<Known>> find_person(Call& call, std::string email) {
  const Rows rows = co_await call.service.database.ask(
      "select id, email_confirmed_at is not null, encrypted_password from auth.users"
      " where lower(email) = lower($1) and not is_sso_user and deleted_at is null",
      {email});
  if (rows.failed()) {
    call.refuse(rows);
    co_return std::nullopt;
  }
  co_return rows.count() ? Known{rows.text(0), rows.text(0, 1) == "t", rows.text(0, 2)} : Known{};
}

// An address that has to be proved first. Who has an account already doesn't show here.
Task<> sign_up_by_mail(Call& call, NewPerson person, Challenge challenge) {
  if (!has_mail(call) || !may_send(call, person.email)) co_return;
  const auto known = co_await find_person(call, person.email);
  if (!known) co_return;
  if (known->confirmed) {
    const std::string json = co_await pretend_person(call.service, person);
    if (json.empty()) co_return call.refuse("unexpected_failure", "The account couldn't be made");
    if (co_await tell_owner(call, person.email)) call.answer(json);
    co_return;
  }
  if (known->id.empty()) {
    const Rows made = co_await make_person(call.service, person);
    if (made.failed()) co_return call.refuse(made);
    person.id = Json::read(made.text(0))->operator[]("id").text().value_or("");
  } else {
    person.id = known->id;
    // It may be somebody else who signed up with this address before. The link that is sent now confirms this
    // password. One that is sent again, to either of them, confirms a password only if both have the same.
    const bool same = fits_hash(call.text("password"), known->password);
    const Rows changed = co_await call.service.database.ask(
        "update auth.users set encrypted_password = $2, raw_user_meta_data = $3::jsonb, updated_at = now()"
        " where id = $1 and email_confirmed_at is null",
        {person.id, same ? known->password : "", person.data});
    if (changed.failed()) co_return call.refuse(changed);
  }
  if (!co_await send_link(call, {"signup", person.id, person.email, person.password, challenge})) co_return;
  Rows shown = co_await show_person(call.service, person.id);
  if (shown.failed() || !shown.count()) co_return call.refuse(shown);
  call.answer(shown.take());
}

Task<> sign_in_by_password(Call& call) {
  const std::string email = lower_case(call.text("email")), password = call.text("password");
  if (email.empty() || password.empty())
    co_return call.refuse("validation_failed", "email or password is missing");
  if (email.size() > 255) co_return call.refuse("invalid_credentials", "Wrong address or password");
  const Rows row = co_await call.service.database.ask(
      "select id, encrypted_password, email_confirmed_at is not null from auth.users"
      " where lower(email) = lower($1) and not is_sso_user and deleted_at is null",
      {email});
  if (row.failed()) co_return call.refuse(row);
  const std::string tries = "password " + email;
  if (call.service.limits.reached(tries, 10, minute))
    co_return call.refuse("over_request_rate_limit", "Too many tries. Please wait a minute");
  if (!fits_hash(password, row.count() ? row.text(0, 1) : "")) {
    call.service.limits.count(tries);
    co_return call.refuse("invalid_credentials", "Wrong address or password");
  }
  if (row.text(0, 2) != "t") co_return call.refuse("email_not_confirmed", "This address isn't confirmed yet");
  co_await begin_session(call, row.text(0), "password");
}

}  // namespace

std::optional<std::string> read_address(const Call& call, const char* member) {
  std::string email = lower_case(call.text(member));
  if (is_mail_address(email) && email.size() < 255) return email;
  call.refuse("validation_failed", std::string(member) + " has to be a mail address");
  return {};
}

std::optional<std::string> read_data(const Call& call, const char* member) {
  const Json data = call.body[member];
  if (!data || data.is_null()) return "{}";
  if (data.is_object() && data.source().size() <= largest_data) return std::string(data.source());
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

  NewPerson person{.email = *email, .password = hash_password(call.text("password")), .data = *data};
  if (!settings.trusts_addresses) co_return co_await sign_up_by_mail(call, std::move(person), challenge);
  person.confirmed = true;
  const Rows made = co_await make_person(call.service, person);
  if (made.code == "23505")
    co_return call.refuse("user_already_exists", "There is an account with this address already");
  if (made.failed()) co_return call.refuse(made);
  const std::string json = made.text(0);
  co_await begin_session(call, (*Json::read(json))["id"].text().value_or(""), "password");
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
  if (!data || !read_challenge(call, challenge) || !has_mail(call) || !may_send(call, *email)) co_return;
  auto known = co_await find_person(call, *email);
  if (!known) co_return;
  if (known->id.empty()) {
    const Json create = call.body["create_user"];
    if (create && !create.is_true()) co_return call.answer("{}");
    if (!call.service.settings.sign_up) co_return call.answer("{}");
    const Rows made = co_await make_person(call.service, {.email = *email, .data = *data});
    if (made.failed()) co_return call.refuse(made);
    const std::string json = made.text(0);
    known->id = (*Json::read(json))["id"].text().value_or("");
  }
  if (co_await send_link(call, {"magiclink", known->id, *email, "", challenge})) call.answer("{}");
}

Task<> send_recovery(Call& call) {
  const auto email = read_address(call);
  Challenge challenge;
  if (!email || !read_challenge(call, challenge) || !has_mail(call) || !may_send(call, *email)) co_return;
  const auto known = co_await find_person(call, *email);
  if (!known) co_return;
  if (known->id.empty()) co_return call.answer("{}");
  if (co_await send_link(call, {"recovery", known->id, *email, "", challenge})) call.answer("{}");
}

Task<> send_again(Call& call) {
  const std::string type = call.text("type");
  if (type != "signup" && type != "email_change")
    co_return call.refuse("validation_failed", "type is signup or email_change");
  const auto email = read_address(call);
  if (!email || !has_mail(call) || !may_send(call, *email)) co_return;
  const Rows row = co_await call.service.database.ask(
      type == "signup"
          ? "select id, encrypted_password from auth.users where lower(email) = lower($1)"
            " and email_confirmed_at is null and deleted_at is null"
          : "select id, '' from auth.users where lower(email_change) = lower($1) and deleted_at is null",
      {*email});
  if (row.failed()) co_return call.refuse(row);
  if (!row.count()) co_return call.answer("{}");
  if (co_await send_link(call, {type, row.text(0), *email, row.text(0, 1)})) call.answer("{}");
}

}  // namespace kivo::guests::auth
