// What only the service's key may do: to all accounts.
#include "guests/auth/calls.h"
#include "guests/auth/links.h"
#include "guests/auth/owners.h"
#include "guests/auth/passwords.h"
#include "guests/auth/people.h"
#include "guests/auth/sessions.h"
#include "guests/lib/crypto.h"

namespace kivo::guests::auth {
namespace {

// "24h", "1h30m", "300s" as seconds.
std::optional<std::int64_t> read_duration(std::string_view text) {
  std::int64_t seconds = 0;
  if (text.empty()) return {};
  while (!text.empty()) {
    const size_t unit = text.find_first_not_of("0123456789");
    const auto number = whole_number(text.substr(0, unit), 1000000000);
    if (!number || unit == text.npos) return {};
    const size_t at = std::string_view("smh").find(text[unit]);
    if (at == std::string_view::npos) return {};
    constexpr std::int64_t sizes[] = {1, 60, 3600};
    seconds += *number * sizes[at];
    text.remove_prefix(unit + 1);
  }
  return seconds;
}

// What a body wishes for an account. Members that are missing or null change nothing.
struct Wish {
  std::optional<std::string> email, password, role, data, app_data;
  bool confirm = false, unban = false;
  std::optional<std::int64_t> ban;
};

Task<std::optional<Wish>> read_wish(const Call& call) {
  Wish wish;
  if (call.has("email") && !(wish.email = read_address(call))) co_return std::nullopt;
  if (call.has("role") && (wish.role = call.text("role"))->empty()) {
    call.refuse("validation_failed", "role has to be a role of the database");
    co_return std::nullopt;
  }
  if (call.has("user_metadata") && !(wish.data = read_data(call, "user_metadata"))) co_return std::nullopt;
  if (call.has("app_metadata") && !(wish.app_data = read_data(call, "app_metadata"))) co_return std::nullopt;
  if (call.has("email_confirm") && !call.body["email_confirm"].is_bool()) {
    call.refuse("validation_failed", "email_confirm has to be true or false");
    co_return std::nullopt;
  }
  wish.confirm = call.body["email_confirm"].is_true();
  if (call.has("ban_duration")) {
    wish.unban = call.text("ban_duration") == "none";
    if (!wish.unban && !(wish.ban = read_duration(call.text("ban_duration")))) {
      call.refuse("validation_failed", "ban_duration is none, or a time such as 24h");
      co_return std::nullopt;
    }
  }
  if (call.has("password")) {
    if (!accept_password(call, call.text("password"))) co_return std::nullopt;
    wish.password = co_await hash_password(call, call.text("password"));
  }
  co_return std::move(wish);
}

// Commits the change, which may have begun before. False after a refusal.
Task<bool> apply(Call& call, Transaction& change, std::string id, Wish wish) {
  Batch batch;
  hold_person(batch, id);
  if (wish.email) free_address(batch, *wish.email, id);
  batch.add(
      "with changed as (update auth.users set updated_at = now(), email = coalesce($2, email),"
      "    encrypted_password = coalesce($3, encrypted_password, case when $5::bool and email_confirmed_at is null"
      // Who has asked for another mail there may be another one than who has signed up.
      "      and recovery_sent_at is null"
      "      then (select min(password) from auth.sign_ups s where s.email = " ADDRESS("users.email")
      "        and seen_at >= users.created_at"
      "        and (place = '' or exists(select from auth.identities where user_id = $1 and identity_data ? 'data'))"
      "        having count(distinct password) = 1) end), role = coalesce($4, role),"
      "    email_change = case when $2 is null and $3 is null then email_change else '' end,"
      "    email_confirmed_at = case when $5::bool then coalesce(email_confirmed_at, now())"
      "      else email_confirmed_at end,"
      "    banned_until = case when $6::bool then null when $7::bigint is not null"
      "      then now() + make_interval(secs => $7::bigint) else banned_until end,"
      "    raw_user_meta_data = coalesce(raw_user_meta_data, '{}') || coalesce($8::jsonb, '{}'),"
      "    raw_app_meta_data = coalesce(raw_app_meta_data, '{}') || coalesce($9::jsonb, '{}')"
      "    where id = $1 and deleted_at is null returning *),"
      // From now on all that is known is the project's word, but a password that somebody else has brought:
      // where the address is confirmed with that, it's trusted without a proof.
      "  named as (update auth.identities i set updated_at = now(), identity_data = i.identity_data - 'data' ||"
      "    jsonb_build_object('email', c.email, 'email_verified', c.email_confirmed_at is not null) ||"
      "    case when $3 is not null or not identity_data ? 'data' then '{}'::jsonb"
      "      when c.email_confirmed_at is null then '{\"data\":{}}' else '{\"unproved\":true}' end"
      "    from changed c where i.user_id = c.id and i.provider = 'email' and c.email is not null),"
      // Who had the old password or address is out.
      "  ended as (delete from auth.sessions s using changed c where s.user_id = c.id and $3 is not null),"
      "  begun as (delete from auth.flow_state f using changed c where f.user_id = c.id and $3 is not null),"
      "  unsent as (delete from auth.one_time_tokens t using changed c where t.user_id = c.id"
      "    and ($2 is not null or $3 is not null))"
      // Here the table has the row as it was before.
      " select greatest(octet_length(c.raw_user_meta_data::text), octet_length(c.raw_app_meta_data::text)) >"
      "   greatest($10, octet_length(o.raw_user_meta_data::text), octet_length(o.raw_app_meta_data::text))"
      "   from changed c join auth.users o using (id)",
      {id, wish.email, wish.password, wish.role, wish.confirm, wish.unban, wish.ban, wish.data, wish.app_data,
       largest_data});
  const Rows done = co_await change.run(std::move(batch));
  if (done.failed())
    call.refuse(done);
  else if (!done.count())
    call.refuse("user_not_found", "There is no such user");
  else if (done.text(0) == "t")
    call.refuse("validation_failed", too_much_data);
  else if (const Rows kept = co_await change.commit(); kept.failed())
    call.refuse(kept);
  else
    co_return true;
  co_return false;
}

Task<> answer_person(Call& call, std::string id) {
  Rows shown = co_await show_person(call.service, id);
  if (shown.failed()) co_return call.refuse(shown);
  if (!shown.count()) co_return call.refuse("user_not_found", "There is no such user");
  call.answer(shown.take());
}

// How many people there are. Counting many takes long, so it's done anew after ten seconds, or a change here.
struct {
  std::int64_t number = 0;
  Time until = 0;
} total;

// The account of an address that nobody has proved, made if there is none. None after a refusal.
Task<std::optional<std::string>> find_or_make(Call& call, Transaction& change, NewPerson person) {
  const auto known = co_await hold_address(call, change, person.email);
  if (!known) co_return std::nullopt;
  if (known->confirmed) {
    call.refuse("email_exists", "A user with this address exists already");
    co_return std::nullopt;
  }
  Batch batch;
  if (known->id.empty())
    add_person(batch, person);
  else
    claim_person(batch, known->id, person.data);
  const Rows done = co_await change.run(std::move(batch));
  if (!done.failed()) co_return known->id.empty() ? person.id : known->id;
  call.refuse(done);
  co_return std::nullopt;
}

}  // namespace

Task<> list_people(Call& call) {
  auto read = [&](const char* name, std::int64_t usual, std::int64_t most) -> std::optional<std::int64_t> {
    const std::string text = call.parameter(name);
    return text.empty() ? usual : whole_number(text, most);
  };
  const auto page = read("page", 1, 1000000000), size = read("per_page", 50, 1000);
  if (!page || !size || !*page || !*size)
    co_return call.refuse("validation_failed", "page begins with 1, and per_page is 1000 at most");
  const Rows rows = co_await call.service.database.read(
      {.presence = call.request.presence},
      "select coalesce(jsonb_agg(" + shown_person +
          " order by u.created_at desc, u.id), '[]'),"
          " case when $3::bigint > 0 then $3::bigint else"
          "   (select count(*) from auth.users where deleted_at is null) end from (select * from auth.users"
          " where deleted_at is null order by created_at desc, id limit $1 offset $2) u",
      {*size, (*page - 1) * *size, now() < total.until ? total.number : 0});
  if (rows.failed()) co_return call.refuse(rows);
  const std::int64_t all = whole_number(rows.text(0, 1)).value_or(0),
                     last = all ? (all + *size - 1) / *size : 1;
  if (all > 10000 && now() >= total.until) total = {all, now() + 10 * second};
  auto link = [&](std::int64_t to, const char* what) {
    return "<?page=" + std::to_string(to) + "&per_page=" + std::to_string(*size) + ">; rel=\"" + what + "\"";
  };
  call.response.headers.set("X-Total-Count", std::to_string(all));
  call.response.headers.set("Link",
                            (*page < last ? link(*page + 1, "next") + ", " : "") + link(last, "last"));
  call.answer(json::object({{"users", json::Source(rows.text(0))}, {"aud", "authenticated"}}));
}

Task<> create_person(Call& call) {
  const auto wish = co_await read_wish(call);
  if (!wish) co_return;
  if (!wish->email) co_return call.refuse("validation_failed", "email is missing");
  const auto id = call.text("id").empty() ? "" : read_id(call.text("id"));
  if (!id) co_return call.refuse("validation_failed", "id has to be a UUID");
  NewPerson person{.id = *id,
                   .email = *wish->email,
                   .password = wish->password.value_or(""),
                   .confirmed = wish->confirm,
                   .role = wish->role.value_or("authenticated"),
                   .data = wish->data.value_or("{}"),
                   .app_data = wish->app_data.value_or("{}")};
  Transaction change(call.service.database, call.caller);
  Batch batch;
  free_address(batch, person.email);
  add_person(batch, person);
  co_await change.run(std::move(batch));
  if (!co_await apply(call, change, person.id, {.ban = wish->ban})) co_return;
  total.until = 0;
  co_await answer_person(call, person.id);
}

Task<> get_person(Call& call) { co_await answer_person(call, call.places[0]); }

Task<> change_person(Call& call) {
  const auto wish = co_await read_wish(call);
  if (!wish) co_return;
  Transaction change(call.service.database, call.caller);
  if (!co_await apply(call, change, call.places[0], *wish)) co_return;
  co_await answer_person(call, call.places[0]);
}

Task<> delete_person(Call& call) {
  if (call.body["should_soft_delete"].is_true())
    co_return call.refuse("not_supported", "should_soft_delete isn't supported: users are deleted whole");
  const Rows done = co_await call.service.database.ask(call.caller, "delete from auth.users where id = $1",
                                                       {call.places[0]});
  if (done.code == "23503") co_return call.refuse("validation_failed", done.message);
  if (done.failed()) co_return call.refuse(done);
  if (!done.affected) co_return call.refuse("user_not_found", "There is no such user");
  total.until = 0;
  call.answer("{}");
}

Task<> invite_person(Call& call) {
  const auto email = read_address(call);
  const auto data = email ? read_data(call) : std::nullopt;
  if (!data) co_return;
  if (call.service.settings.mail.host.empty())
    co_return call.refuse("not_supported", "This project has no mail server");
  if (!co_await may_send(call, {*email}, true)) co_return;
  Transaction change(call.service.database, call.caller);
  const auto id = co_await find_or_make(call, change, {.email = *email, .data = *data});
  if (!id) co_return;
  const Link link{.type = "invite", .account = *id, .email = *email, .place = place_of(call)};
  Batch batch;
  const MadeLink made = add_link(call, batch, link);
  co_await change.run(std::move(batch));
  const Rows done = co_await change.commit();
  if (done.failed()) co_return call.refuse(done);
  if (co_await send_link(call, link, made)) co_await answer_person(call, *id);
}

Task<> generate_link(Call& call) {
  std::string type = call.text("type");
  const auto email = read_address(call);
  const auto data = email ? read_data(call) : std::nullopt;
  if (!data) co_return;
  if (!is_among(type, "signup invite magiclink recovery email_change"))
    co_return call.refuse("validation_failed", "type is signup, invite, magiclink, recovery or email_change");
  if (const std::string page = call.text("redirect_to"); !page.empty())
    call.parameters.push_back({"redirect_to", page});

  Link link{.type = type, .email = *email, .id = random_uuid()};
  Batch batch;
  if (type == "signup") {
    if (!accept_password(call, call.text("password"))) co_return;
    note_sign_up(batch, link, co_await hash_sign_up(call, *email, call.text("password")));
  }
  Transaction change(call.service.database, call.caller);
  std::optional<std::string> id;
  if (type == "signup" || type == "invite") {
    id = co_await find_or_make(call, change, {.email = *email, .data = *data});
  } else {
    const auto known = co_await hold_address(call, change, *email);
    if (!known) co_return;
    if (known->id.empty()) co_return call.refuse("user_not_found", "There is no such user");
    id = known->id;
  }
  if (!id) co_return;
  link.account = *id;
  if (type == "email_change") {
    const auto address = read_address(call, "new_email");
    if (!address) co_return;
    link.email = *address;
    batch.add("delete from auth.one_time_tokens where user_id = $1 and token_type = 'email_change'", {*id});
    batch.add("update auth.users set email_change = $2, email_change_confirm_status = 1 where id = $1",
              {*id, link.email});
  }
  const MadeLink made = add_link(call, batch, link);
  co_await change.run(std::move(batch));
  const Rows kept = co_await change.commit();
  if (kept.failed()) co_return call.refuse(kept);
  co_await answer_person(call, *id);
  if (call.response.status != 200) co_return;
  std::string& json = call.response.body;
  json.pop_back();
  json += "," + json::object({{"action_link", made.address},
                              {"email_otp", made.code},
                              {"hashed_token", made.token},
                              {"verification_type", type},
                              {"redirect_to", call.redirect()}})
                    .substr(1);
}

Task<> list_factors(Call& call) {
  Rows rows = co_await call.service.database.read(
      {.presence = call.request.presence},
      "select coalesce(jsonb_agg(jsonb_build_object('id', id, 'factor_type', factor_type, 'friendly_name',"
      " friendly_name, 'status', status, 'created_at', created_at, 'updated_at', updated_at)"
      " order by created_at), '[]') from auth.mfa_factors where user_id = $1",
      {call.places[0]});
  if (rows.failed()) co_return call.refuse(rows);
  call.answer(rows.take());
}

Task<> delete_factor(Call& call) {
  const Rows done = co_await forget_factor(call, call.places[0], call.places[1], true);
  if (done.failed()) co_return call.refuse(done);
  if (!done.count()) co_return call.refuse("not_found", "There is no such factor");
  call.answer(json::object({{"id", call.places[1]}}));
}

}  // namespace kivo::guests::auth
