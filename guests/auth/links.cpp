#include "guests/auth/links.h"

#include "guests/auth/people.h"
#include "guests/lib/crypto.h"

namespace kivo::guests::auth {
namespace {

struct Words {
  std::string_view type, subject, line, button;
};
constexpr Words words[] = {
    {"signup", "Confirm your address", "Follow this link to confirm your address:", "Confirm address"},
    {"invite", "You have been invited",
     "You have been invited. Follow this link to accept:", "Accept invitation"},
    {"magiclink", "Sign in", "Follow this link to sign in:", "Sign in"},
    {"recovery", "Choose a new password", "Follow this link to choose a new password:", "Choose password"},
    {"email_change", "Confirm the new address",
     "Follow this link to confirm the change of your address:", "Confirm change"},
};

std::string escaped(std::string_view text) {
  std::string html;
  for (const char c : text) {
    if (c == '&')
      html += "&amp;";
    else if (c == '<')
      html += "&lt;";
    else if (c == '"')
      html += "&quot;";
    else
      html += c;
  }
  return html;
}

Mail write(const Link& link, const MadeLink& made) {
  const Words* mail = words;
  while (mail->type != link.type) ++mail;
  const std::string line(mail->line), code = "Or enter this code: " + made.code,
                                      other = "If you didn't ask for this, you can ignore this mail.";
  return {.to = link.email,
          .subject = std::string(mail->subject),
          .text = line + "\n\n" + made.address + "\n\n" + code + "\n\n" + other + "\n",
          .html = "<p>" + line + "</p><p><a href=\"" + escaped(made.address) + "\">" +
                  std::string(mail->button) + "</a></p><p>" + code + "</p><p>" + other + "</p>"};
}

// Codes are short. Who reads the database must not find them by trying all.
std::string hash_code(const Service& service, std::string_view email, std::string_view code) {
  return to_hex(hmac_sha256(service.settings.secret, std::string(email) + ' ' + std::string(code)));
}

std::string make_code_digits() {
  std::string code;
  while (code.size() < 6)
    for (const unsigned char byte : random_bytes(8))
      if (byte < 250 && code.size() < 6) code += char('0' + byte % 10);
  return code;
}

// A link that was found, to be used up.
struct Found {
  std::string id, type, account;
  Challenge challenge;
};

constexpr char columns[] = " id, token_type, user_id, code_challenge, code_challenge_method, code_hash";

Found read_found(const Rows& rows, size_t row = 0) {
  return {rows.text(row), rows.text(row, 1), rows.text(row, 2), {rows.text(row, 3), rows.text(row, 4)}};
}

// Which kinds of links a type of request takes: "email" fits all that sign in.
std::string kinds(std::string_view type) {
  for (const Words& one : words)
    if (one.type == type) return "{" + std::string(type) + "}";
  return type == "email" ? "{signup,invite,magiclink,recovery}" : "";
}

// Takes the link away and does what it is for. False if somebody was quicker, or after a failure: both are
// answered. An account whose address wasn't proved before may have been made by somebody else: it keeps only
// the password that came with this link.
Task<bool> use_up(Call& call, Found link) {
  const Rows rows = co_await call.service.database.ask(
      "with link as (delete from auth.one_time_tokens where id = $1 returning *),"
      "  others as (delete from auth.one_time_tokens o using link where o.user_id = link.user_id"
      "    and o.id <> link.id and o.token_type <> 'email_change'),"
      "  proved as (update auth.identities i set updated_at = now(),"
      "    identity_data = i.identity_data || '{\"email_verified\":true}'"
      "    from link where i.user_id = link.user_id and i.provider = 'email')"
      " update auth.users u set updated_at = now(), email_confirmed_at = coalesce(u.email_confirmed_at, now()),"
      "   encrypted_password = case when u.email_confirmed_at is null then link.password"
      "     else u.encrypted_password end"
      " from link where u.id = link.user_id returning u.id",
      {link.id});
  if (rows.failed())
    call.refuse(rows);
  else if (!rows.count())
    call.refuse("otp_expired", "This link or code was used already");
  else
    co_return true;
  co_return false;
}

// Gives "done", or "half" when the other address has to agree too; "" after a failure, which is answered.
// Who has agreed stands in email_change_confirm_status: 1 the old address, or it needn't, 2 the new one. What
// was sent to the old address before is of no use any more.
Task<std::string> change_address(Call& call, Found link) {
  const Rows rows = co_await call.service.database.ask(
      "with link as (delete from auth.one_time_tokens where id = $1 returning *),"
      "  open as (select u.id, lower(link.email) = lower(u.email_change) as fresh,"
      "      u.email_change_confirm_status is distinct from"
      "        case when lower(link.email) = lower(u.email_change) then 1 else 2 end as more"
      "    from auth.users u, link where u.id = link.user_id and u.email_change <> ''"
      "      and lower(link.email) in (lower(u.email), lower(u.email_change)) for update of u),"
      "  changed as (update auth.users u set updated_at = now(),"
      "    email = case when more then u.email else u.email_change end,"
      "    email_confirmed_at = case when more then u.email_confirmed_at else now() end,"
      "    email_change = case when more then u.email_change else '' end,"
      "    email_change_confirm_status = case when not more then 0 when fresh then 2 else 1 end"
      "    from open where u.id = open.id returning u.id, u.email, more),"
      "  ended as (delete from auth.one_time_tokens o using changed where o.user_id = changed.id"
      "    and o.id <> $1 and not more),"
      "  named as (update auth.identities i set updated_at = now(), identity_data = i.identity_data ||"
      "    jsonb_build_object('email', changed.email, 'email_verified', true)"
      "    from changed where i.user_id = changed.id and i.provider = 'email' and not more)"
      " select case when more then 'half' else 'done' end from changed",
      {link.id});
  if (rows.failed())
    call.refuse(rows);
  else if (!rows.count())
    call.refuse("otp_expired", "This link or code was used already");
  else
    co_return rows.text(0);
  co_return "";
}

Task<bool> send(Call& call, Mail mail) {
  const std::string to = mail.to, why = co_await send_mail(call.service.settings.mail, std::move(mail));
  if (why.empty()) co_return true;
  std::fprintf(stderr, "a mail wasn't sent: %s\n", why.c_str());
  call.service.limits.forget("mail " + to);
  call.refuse("unexpected_failure", "The mail couldn't be sent");
  co_return false;
}

constexpr char half_done[] = "Please follow the link that went to the other address as well";

// Leads back to the page with what went wrong, which stands in the answer already.
void lead_back_with_refusal(Call& call) {
  const std::string body = call.response.body;
  const Json error = *Json::read(body);
  call.lead_to(call.redirect() +
               "#error=access_denied&error_code=" + error["error_code"].text().value_or("") +
               "&error_description=" + percent_encoded(error["msg"].text().value_or("")));
  call.response.body.clear();
}

}  // namespace

bool may_send(Call& call, const std::string& email) {
  if (call.service.limits.allow("mail " + email, 1, call.service.settings.between_mails)) return true;
  call.refuse("over_email_send_rate_limit", "This address got a mail a moment ago. Please wait a minute");
  return false;
}

Task<std::optional<MadeLink>> make_link(Call& call, Link link) {
  const std::string redirect = call.redirect();
  MadeLink made{.token = random_name(), .code = make_code_digits(), .address = {}};
  made.address = call.service.settings.address + "/verify?token=" + made.token + "&type=" + link.type +
                 "&redirect_to=" + percent_encoded(redirect);
  const char* sent = link.type == "recovery" || link.type == "magiclink" ? "recovery_sent_at"
                     : link.type == "email_change"                       ? "email_change_sent_at"
                     : link.type == "invite"                             ? "invited_at"
                                                                         : "confirmation_sent_at";
  Batch batch;
  batch.add("delete from auth.one_time_tokens where expires_at < now()");
  batch.add(
      "insert into auth.one_time_tokens (user_id, token_type, email, token_hash, code_hash, password,"
      " code_challenge, code_challenge_method, expires_at) values ($1, $2, $3, $4, $5, nullif($6, ''), $7, $8,"
      " now() + case $2::text when 'invite' then interval '7 days' else interval '1 day' end)",
      {link.account, link.type, link.email, to_hex(sha256(made.token)),
       hash_code(call.service, link.email, made.code), link.password, link.challenge.text,
       link.challenge.method});
  batch.add("update auth.users set " + std::string(sent) + " = now() where id = $1", {link.account});
  const auto results = co_await call.service.database.run(std::move(batch));
  if (!results.back().failed()) co_return std::move(made);
  call.refuse(results.back());
  co_return std::nullopt;
}

Task<bool> send_link(Call& call, Link link) {
  const auto made = co_await make_link(call, link);
  co_return made&& co_await send(call, write(link, *made));
}

Task<bool> tell_owner(Call& call, std::string email) {
  co_return co_await send(
      call,
      {.to = email,
       .subject = "You have an account already",
       .text =
           "Somebody, perhaps you, wanted to sign up with this address. It has an account already, so you "
           "can sign in:\n\n" +
           call.service.settings.site + "\n\nIf that wasn't you, you can ignore this mail.\n",
       .html = ""});
}

Task<> verify_by_link(Call& call) {
  const std::string type = call.parameter("type"), token = call.parameter("token");
  const std::string fitting = kinds(type);
  if (fitting.empty() || token.empty())
    co_return call.refuse("validation_failed", "token or type is missing");
  const Rows rows = co_await call.service.database.ask(
      std::string("select") + columns +
          " from auth.one_time_tokens where token_hash = $1 and token_type = any ($2::text[])"
          " and expires_at > now()",
      {to_hex(sha256(token)), fitting});
  if (rows.failed()) {
    call.refuse(rows);
    co_return lead_back_with_refusal(call);
  }
  if (!rows.count()) {
    call.refuse("otp_expired", "This link isn't valid, or not any more");
    co_return lead_back_with_refusal(call);
  }
  const Found link = read_found(rows);
  if (link.type == "email_change") {
    const std::string state = co_await change_address(call, link);
    if (state.empty()) co_return lead_back_with_refusal(call);
    if (state == "half") co_return call.lead_to(call.redirect() + "#message=" + percent_encoded(half_done));
  } else if (!co_await use_up(call, link)) {
    co_return lead_back_with_refusal(call);
  }
  if (!link.challenge.text.empty()) {
    const std::string code = co_await make_code(call.service, link.account, "otp", link.challenge),
                      page = call.redirect();
    co_return call.lead_to(page + (page.find('?') == page.npos ? "?" : "&") + "code=" + code);
  }
  const std::string session = co_await session_for_page(call, link.account, "otp", link.type);
  if (session.empty()) co_return lead_back_with_refusal(call);
  call.lead_to(call.redirect() + "#" + session);
}

Task<> verify_by_code(Call& call) {
  const std::string type = call.text("type"), fitting = kinds(type), email = lower_case(call.text("email")),
                    code = call.text("token"), token = call.text("token_hash");
  if (fitting.empty()) co_return call.refuse("validation_failed", "type is missing, or not known");
  if (token.empty() == (code.empty() || email.empty()))
    co_return call.refuse("validation_failed", "Either token_hash is needed, or email and token");

  std::optional<Found> link;
  Rows rows;
  if (!token.empty()) {
    rows = co_await call.service.database.ask(
        std::string("select") + columns +
            " from auth.one_time_tokens where token_hash = $1 and token_type = any ($2::text[])"
            " and expires_at > now()",
        {to_hex(sha256(token)), fitting});
    if (!rows.failed() && rows.count()) link = read_found(rows);
  } else {
    // Each code may be tried five times, right or wrong.
    rows = co_await call.service.database.ask(
        std::string("update auth.one_time_tokens set tries = tries + 1 where email = $1"
                    " and token_type = any ($2::text[]) and expires_at > now() and tries < 5 returning") +
            columns,
        {email, fitting});
    const std::string hash = hash_code(call.service, email, code);
    for (size_t row = 0; !rows.failed() && row < rows.count(); ++row)
      if (same_secret(rows.text(row, 5), hash)) link = read_found(rows, row);
  }
  if (rows.failed()) co_return call.refuse(rows);
  if (!link) co_return call.refuse("otp_expired", "This code isn't valid, or not any more");

  if (link->type == "email_change") {
    const std::string state = co_await change_address(call, *link);
    if (state.empty()) co_return;
    if (state == "half") co_return call.answer(json::object({{"msg", half_done}}));
  } else if (!co_await use_up(call, *link)) {
    co_return;
  }
  co_await begin_session(call, link->account, "otp");
}

}  // namespace kivo::guests::auth
