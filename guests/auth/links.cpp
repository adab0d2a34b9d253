#include "guests/auth/links.h"

#include <algorithm>
#include <array>

#include "guests/auth/calls.h"
#include "guests/auth/guesses.h"
#include "guests/auth/owners.h"
#include "guests/auth/people.h"
#include "guests/auth/post.h"
#include "guests/lib/crypto.h"

namespace kivo::guests::auth {
namespace {

// In the texts, {} stands for what the project calls itself.
struct Words {
  std::string_view type, subject, line, button;
};
constexpr Words words[] = {
    {"signup", "Confirm your address", "Follow this link to confirm your address:", "Confirm address"},
    {"invite", "You have been invited to {}",
     "You have been invited to {}. Follow this link to accept:", "Accept invitation"},
    {"magiclink", "Sign in", "Follow this link to sign in:", "Sign in"},
    {"recovery", "Choose a new password", "Follow this link to choose a new password:", "Choose password"},
    {"email_change", "Confirm the new address",
     "Follow this link to confirm the change of your address:", "Confirm change"},
};

std::string filled(std::string_view text, const std::string& name) {
  std::string full(text);
  if (const size_t gap = full.find("{}"); gap != full.npos) full.replace(gap, 2, name);
  return full;
}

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

// Codes are short. Who reads the database must not find them by trying all.
std::string hash_code(const Service& service, std::string_view email, std::string_view code) {
  return to_hex(hmac_sha256(service.settings.secret, lower_ascii(email) + ' ' + std::string(code)));
}

std::string make_code_digits() {
  std::string code;
  while (code.size() < 6)
    for (const unsigned char byte : random_bytes(8))
      if (byte < 250 && code.size() < 6) code += char('0' + byte % 10);
  return code;
}

#define LINK " id, token_type, user_id, email, data, code_challenge, code_challenge_method, code_hash, place "

// SQL: whether the account still has the address that a link went to. One may be on its way when that
// changes.
#define GOES_TO_ITS_OWNER                                                                              \
  "(token_type = 'email_change' or exists(select from auth.users u where u.id = user_id and " ADDRESS( \
      "u.email") " = one_time_tokens.email))"

Link read_link(const Rows& rows, size_t row) {
  return {.type = rows.text(row, 1),
          .account = rows.text(row, 2),
          .email = rows.text(row, 3),
          .data = rows.at(row, 4) ? rows.text(row, 4) : "{}",
          .challenge = {rows.text(row, 5), rows.text(row, 6)},
          .place = rows.text(row, 8),
          .id = rows.text(row)};
}

// Which kinds of links a type of request takes: "email" fits all that sign in.
std::string kinds(std::string_view type) {
  for (const Words& one : words)
    if (one.type == type) return "{" + std::string(type) + "}";
  return type == "email" ? "{signup,invite,magiclink,recovery}" : "";
}

// Takes a link away, or refuses. Until the transaction is committed it can be used again.
Task<std::optional<Link>> take_link(Call& call, Transaction& change, std::string token, std::string fitting) {
  const std::string hash = to_hex(sha256(token));
  Batch batch;
  batch.add(
      "select from auth.users where id = (select user_id from auth.one_time_tokens where token_hash = $1)"
      " for no key update",
      {hash});
  batch.add(
      "delete from auth.one_time_tokens where token_hash = $1 and token_type = any ($2::text[])"
      " and expires_at > now() and " GOES_TO_ITS_OWNER " returning" LINK,
      {hash, fitting});
  const Rows rows = co_await change.run(std::move(batch));
  if (rows.failed())
    call.refuse(rows);
  else if (!rows.count())
    call.refuse("otp_expired", "This link isn't valid, or not any more");
  else
    co_return read_link(rows, 0);
  co_return std::nullopt;
}

// The same by the code that went along with it. However many others guess, who asked for a code can try that.
Task<std::optional<Link>> take_code(Call& call, Transaction& change, std::string email, std::string code,
                                    std::string fitting) {
  email = lower_ascii(email);
  const auto known = co_await find_person(call, change, email);
  if (!known) co_return std::nullopt;
  const auto wait = co_await patience(call, change, email, known->id);
  if (!wait) co_return std::nullopt;
  const Time common = std::max(wait->common, wait->all);
  // A guess fits more easily where there are many codes, and anybody can have some sent.
  const Rows rows =
      co_await change.ask("select" LINK
                          "from auth.one_time_tokens where email = $1 and token_type = any ($2::text[])"
                          " and expires_at > now() and (place = $3 or $4::bool)"
                          " order by place is not distinct from $3 desc, created_at > clock_timestamp(),"
                          "   created_at desc limit 3",
                          {email, fitting, place_of(call), !common});
  const char* why = "Too many wrong codes";
  if (wait->own && !rows.failed()) {
    call.put_off("over_request_rate_limit", why, wait->own);
    co_return std::nullopt;
  }
  const std::string hash = hash_code(call.service, email, code);
  for (size_t row = 0; !rows.failed() && row < rows.count(); ++row) {
    if (!same_secret(rows.text(row, 7), hash)) continue;
    Batch batch;
    hold_person(batch, rows.text(row, 2));
    batch.add("delete from auth.one_time_tokens where id = $1 and " GOES_TO_ITS_OWNER, {rows.text(row)});
    const Rows taken = co_await change.run(std::move(batch));
    if (!taken.failed() && taken.affected) co_return read_link(rows, row);
  }
  co_await refuse_guess(call, change, email, "otp_expired", "This code isn't valid, or not any more");
  // Whether a code was sent to here, as only who has an account gets one, isn't told.
  if (common && call.response.status == 403) call.put_off("over_request_rate_limit", why, common);
  co_return std::nullopt;
}

MadeLink new_link(const Settings& settings, const Link& link, const std::string& page) {
  MadeLink made{.token = random_name(), .code = make_code_digits(), .address = {}};
  made.address = settings.address + "/verify?token=" + made.token + "&type=" + link.type +
                 "&redirect_to=" + percent_encode(page);
  return made;
}

void keep(Batch& batch, const Service& service, const Link& link, const MadeLink& made) {
  const char* sent = link.type == "recovery" || link.type == "magiclink" ? "recovery_sent_at"
                     : link.type == "email_change"                       ? "email_change_sent_at"
                     : link.type == "invite"                             ? "invited_at"
                                                                         : "confirmation_sent_at";
  // Comes first, as with all that changes an account.
  batch.add("update auth.users set " + std::string(sent) + " = now() where id = $1", {link.account});
  batch.add("delete from auth.one_time_tokens where expires_at < now()");
  batch.add(
      "insert into auth.one_time_tokens (id, user_id, token_type, email, token_hash, code_hash, data,"
      " code_challenge, code_challenge_method, place, expires_at) values ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10,"
      " now() + case $3::text when 'invite' then interval '7 days' else interval '1 day' end)",
      {link.id.empty() ? random_uuid() : link.id, link.account, link.type, lower_ascii(link.email),
       to_hex(sha256(made.token)), hash_code(service, link.email, made.code), link.data, link.challenge.text,
       link.challenge.method, link.place});
}

// How often an address gets a mail. Others than who has just asked may have one sent, too.
std::array<Limit, 2> mail_limits(const Settings& settings, const std::string& email,
                                 const std::string& place) {
  const std::string name = "mail " + lower_ascii(email);
  return {{{name + " " + place, 1, settings.between_mails}, {name, 3, settings.between_mails}}};
}

// The mail server is the project's own affair, so its users don't hear what it says.
Task<bool> send(Call& call, Mail mail, bool for_project = false) {
  const std::string why = co_await send(call.service, std::move(mail), place_of(call));
  if (why.empty()) {
    call.counted.clear();
    co_return true;
  }
  call.refuse("unexpected_failure", "The mail couldn't be sent" + (for_project ? ": " + why : ""));
  co_return false;
}

// Mail programs look at links before anybody follows them, as browsers do. That shall not use one up.
bool may_be_scanner(const Call& call) {
  const bool page = call.request.headers.get("accept").find("text/html") != std::string::npos;
  return call.request.method == "HEAD" || (page && call.parameter("opened").empty());
}

constexpr std::string_view following = R"js(
const form = document.forms[0], name = 'link ' + form.token.value.slice(0, 8)
let twice = Date.now() - localStorage[name] < 10000
onstorage = (event) => (twice ||= event.key === name)
document.onvisibilitychange = () => {
  if (document.hidden) return
  localStorage[name] = Date.now()
  location.replace(twice ? form.dataset.page : '?' + new URLSearchParams(new FormData(form)))
}
document.onvisibilitychange()
)js";

// A page that follows the link once somebody sees it. Other programs are opened by a click alone. Who opens
// it in two tabs comes in by one, and needn't see in the other that it's used up.
Task<> show_button(Call& call) {
  const std::string page = call.redirect();
  const Question question = co_await question_before(call, call.parameter("token"));
  std::string form = "<form data-page=\"" + escaped(page) +
                     "\"><input type=hidden name=opened value=" + question.about + ">",
              button;
  for (const auto& [name, value] : call.parameters)
    if (!value.empty())
      form += "<input type=hidden name=\"" + escaped(name) + "\" value=\"" + escaped(value) + "\">";
  for (const Words& one : words)
    if (one.type == call.parameter("type") || button.empty()) button = one.button;
  call.response.headers.set("Content-Type", "text/html; charset=utf-8");
  call.response.headers.set("Cache-Control", "no-store");
  call.response.headers.set("Referrer-Policy", "no-referrer");
  call.response.headers.set(
      "Content-Security-Policy",
      "default-src 'none'; frame-ancestors 'none'; script-src 'sha256-" + to_base64(sha256(following)) + "'");
  if (!question.text.empty()) form += "<p>" + escaped(question.text) + "</p>";
  if (!question.yes.empty()) form += "<button name=own value=true>" + question.yes + "</button> ";
  form += question.no.empty() ? "<button>" + button + "</button>"
                              : "<button name=own value=false>" + question.no + "</button>";
  call.response.body =
      "<!doctype html><html lang=en><meta name=viewport content=\"width=device-width\"><title>" + button +
      "</title>" + form + "</form>";
  if (page.starts_with("http") && question.text.empty())
    call.response.body += "<script>" + std::string(following) + "</script>";
}

constexpr char half_done[] = "Please follow the link that went to the other address as well";

// Leads back to the page with what went wrong, which stands in the answer already.
void lead_back_with_refusal(Call& call) {
  const std::string body = call.response.body;
  const Json error = *Json::read(body);
  call.lead_to(call.redirect() +
               "#error=access_denied&error_code=" + error["error_code"].text().value_or("") +
               "&error_description=" + percent_encode(error["msg"].text().value_or("")));
  call.response.body.clear();
}

}  // namespace

Task<bool> may_send(Call& call, std::vector<std::string> emails, bool for_project) {
  struct Bound {
    Limit limit;
    const char* why;
    bool common = false;   // others use it up as well
    bool address = false;  // how often it gets a mail
  };
  const std::string place = place_of(call);
  std::vector<Bound> bounds;
  std::string all;
  for (const std::string& email : emails) {
    const auto [own, common] = mail_limits(call.service.settings, email, place);
    bounds.push_back({own, "This address got a mail a moment ago", false, true});
    if (!for_project) bounds.push_back({common, "This address has got several mails", true, true});
    all += lower_ascii(email) + " ";
  }
  if (!for_project) {
    const std::string own = "mails for " + call.request.client();
    bounds.push_back({{own, 100, minute}, "You have asked for many mails"});
    // Who asks for his first one needn't wait for others, unless they are very many.
    const size_t most = call.service.limits.wait({own, 1, minute}) ? 1000 : 20'000;
    bounds.push_back({{"mails", most, minute}, "This project has sent many mails", true});
  }
  const Limits& limits = call.service.limits;
  if (std::ranges::any_of(bounds, [&](const Bound& one) { return one.common && limits.wait(one.limit); }) &&
      co_await was_here(call, all))
    std::erase_if(bounds, [](const Bound& one) { return one.common; });
  for (const Bound& one : bounds)
    if (const Time wait = limits.wait(one.limit)) {
      call.put_off("over_email_send_rate_limit", one.why, wait);
      co_return false;
    }
  for (const Bound& one : bounds) {
    call.service.limits.count(one.limit);
    if (one.address) call.counted.push_back(one.limit.name);
  }
  co_return true;
}

std::string about_change(const std::string& old, const std::string& email) {
  return (old.empty() ? "An account without an address" : "The account of " + old) +
         " shall have the address " + email + ". ";
}

MadeLink add_link(const Service& service, Batch& batch, const Link& link, const std::string& page) {
  MadeLink made = new_link(service.settings, link, page);
  keep(batch, service, link, made);
  return made;
}

MadeLink add_link(const Call& call, Batch& batch, const Link& link) {
  return add_link(call.service, batch, link, call.redirect());
}

Mail mail_with(const Settings& settings, const Link& link, const MadeLink& made) {
  const Words* mail = words;
  while (mail->type != link.type) ++mail;
  const std::string &name = settings.mail.sender_name, &site = settings.site,
                    line = link.about + filled(mail->line, name.empty() ? site : name + " (" + site + ")"),
                    code = "Or enter this code: " + made.code,
                    other = "If you didn't ask for this, you can ignore this mail.";
  return {.to = link.email,
          .subject = filled(mail->subject, name.empty() ? site : name),
          .text = line + "\n\n" + made.address + "\n\n" + code + "\n\n" + other + "\n",
          .html = "<p>" + escaped(line) + "</p><p><a href=\"" + escaped(made.address) + "\">" +
                  std::string(mail->button) + "</a></p><p>" + code + "</p><p>" + other + "</p>"};
}

Task<bool> send_link(Call& call, Link link, MadeLink made) {
  co_return co_await send(call, mail_with(call.service.settings, link, made), link.type == "invite");
}

Task<bool> send_link(Call& call, Link link) {
  link.place = place_of(call);
  Batch batch;
  const MadeLink made = add_link(call, batch, link);
  const auto kept = co_await call.service.database.run(std::move(batch.as(call.caller)));
  if (!kept.back().failed()) co_return co_await send_link(call, link, made);
  call.refuse(kept.back());
  co_return false;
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
  if (may_be_scanner(call)) co_return co_await show_button(call);
  Transaction change(call.service.database, call.caller);
  auto link = co_await take_link(call, change, token, fitting);
  const Use how = link ? co_await use_link(call, change, *link) : Use::refused;
  if (how == Use::half) co_return call.lead_to(call.redirect() + "#message=" + percent_encode(half_done));
  const std::string page = how == Use::done ? co_await lead_in(call, change, link->account, "otp", link->type,
                                                               link->challenge, call.redirect())
                                            : "";
  if (page.empty()) co_return lead_back_with_refusal(call);
  call.lead_to(page);
}

Task<> verify_by_code(Call& call) {
  const std::string type = call.text("type"), fitting = kinds(type), email = call.text("email"),
                    code = call.text("token"), token = call.text("token_hash");
  if (fitting.empty()) co_return call.refuse("validation_failed", "type is missing, or not known");
  if (token.empty() == (code.empty() || email.empty()))
    co_return call.refuse("validation_failed", "Either token_hash is needed, or email and token");
  if (token.empty() && !read_address(call)) co_return;

  Transaction change(call.service.database, call.caller);
  auto link = token.empty() ? co_await take_code(call, change, email, code, fitting)
                            : co_await take_link(call, change, token, fitting);
  if (link && token.empty()) link->id.clear();  // others have had codes sent, too
  // Who only signs in keeps his password, whoever had a mail sent to choose another.
  if (link && type == "email" && link->type == "recovery") link->type = "magiclink";
  const Use how = link ? co_await use_link(call, change, *link) : Use::refused;
  if (how == Use::half) call.answer(json::object({{"msg", half_done}}));
  if (how == Use::done) co_await begin_session(call, change, link->account, "otp");
}

}  // namespace kivo::guests::auth
