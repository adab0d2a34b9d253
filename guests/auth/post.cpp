#include "guests/auth/post.h"

#include <set>

#include "guests/auth/owners.h"
#include "guests/auth/people.h"
#include "guests/lib/crypto.h"
#include "guests/lib/turns.h"

namespace kivo::guests::auth {
namespace {

Turns talks(3);

struct Promised {
  std::string id, page;
  Link link;
  bool joins;
};

// Finds the account that a link is for, or adds statements that make one for who joins. There may be none.
Task<> find_account(Transaction& change, Batch& batch, Link& link, bool joins) {
  if (link.type == "email_change") {
    // Several may ask for the same address. Most likely his is the one that he has used here.
    const Rows row = co_await change.ask(
        "select id, email_change, email from auth.users u where " ADDRESS("email_change") " = $1"
        " and email_change <> '' and deleted_at is null"
        " order by exists(select from auth.known_places where user_id = u.id and place = $2) desc,"
        "   email_change_sent_at desc limit 1",
        {link.email, link.place});
    if (!row.count()) co_return;
    link.account = row.text(0);
    link.email = row.text(0, 1);
    link.about = about_change(row.text(0, 2), link.email);
    co_return;
  }
  const Known known = co_await hold_address(change, link.email);
  if (link.type == "signup" && known.confirmed) co_return;
  if (!known.id.empty()) {
    link.account = known.id;
    link.email = known.email;
  } else if (joins) {
    NewPerson person{.email = link.email, .data = link.data};
    add_person(batch, person.unproved());
    link.account = person.id;
  }
}

// False if that may succeed later.
Task<bool> deliver(Service& service, Promised promised) {
  Link& link = promised.link;
  MadeLink made;
  Transaction change(service.database, {.role = "", .claims = "", .address = link.place});
  Batch batch;
  co_await find_account(change, batch, link, promised.joins);
  if (!link.account.empty()) {
    made = add_link(service, batch, link, promised.page);
    co_await change.run(std::move(batch));
  }
  const Rows kept = co_await change.commit();
  if (kept.failed()) {
    std::fprintf(stderr, "a link wasn't made: %s\n", kept.message.c_str());
    co_return !may_pass(kept);
  }
  if (link.account.empty()) co_return true;
  const std::string why = co_await send(service, mail_with(service.settings, link, made), link.place);
  co_return why.empty() || was_refused(why);
}

std::string mark_of(const Service& service) { return to_hex(hmac_sha256(service.settings.secret, "sender")); }

std::set<std::string> under_way;  // promises
Signal news;
bool has_news = false;

Task<> keep_promise(Service& service, Promised promised) {
  const std::string id = promised.id;
  if (!under_way.insert(id).second) co_return;
  // Nobody shall see by his next request whether there is anything to do.
  co_await sleep_until(now() + 5 + static_cast<unsigned char>(random_bytes(1)[0]) % 25);
  if (co_await deliver(service, std::move(promised)))
    co_await service.database.ask("delete from auth.promised_mails where id = $1", {id});
  under_way.erase(id);
}

}  // namespace

Task<std::string> send(Service& service, Mail mail, std::string place) {
  co_await talks.take(place);
  std::string why = co_await send_mail(service.settings.mail, std::move(mail));
  talks.give_back(place);
  if (!why.empty()) std::fprintf(stderr, "a mail wasn't sent: %s\n", why.c_str());
  co_return why;
}

Task<> promise_link(Call& call, Link link, bool joins) {
  const Rows kept = co_await call.service.database.ask(
      call.caller,
      "insert into auth.promised_mails (type, email, data, code_challenge, code_challenge_method, place, page,"
      " joins, sender) values ($1, $2, $3, $4, $5, $6, $7, $8, $9)",
      {link.type, link.email, link.data, link.challenge.text, link.challenge.method, place_of(call),
       call.redirect(), joins, mark_of(call.service)});
  if (kept.failed()) co_return call.refuse(kept);
  call.answer("{}");
  has_news = true;
  news.raise();
}

Task<> keep_promises(Service& service) {
  for (bool starts = true;;) {
    has_news = false;
    Batch batch;
    batch.add("delete from auth.promised_mails where promised_at < now() - interval '1 day' or sender <> $1",
              {mark_of(service)});
    // Each is tried again after as long as it has waited.
    batch.add(
        "update auth.promised_mails set due_at = now() + greatest(now() - promised_at, interval '1 minute')"
        " where due_at <= now() or $1::bool"
        " returning id, type, email, data, code_challenge, code_challenge_method, place, page, joins",
        {starts});
    batch.add("select (1000 * extract(epoch from min(due_at) - now()))::bigint from auth.promised_mails");
    const auto rows = co_await service.database.run(std::move(batch));
    const Rows &due = rows[1], &next = rows[2];
    for (size_t row = 0; !due.failed() && row < due.count(); ++row)
      start_promised(keep_promise(service, {.id = due.text(row),
                                            .page = due.text(row, 7),
                                            .link = {.type = due.text(row, 1),
                                                     .email = due.text(row, 2),
                                                     .data = due.text(row, 3),
                                                     .challenge = {due.text(row, 4), due.text(row, 5)},
                                                     .place = due.text(row, 6)},
                                            .joins = due.text(row, 8) == "t"}));
    starts = starts && next.failed();
    const Time until = next.failed() ? now() + minute
                       : next.at(0)  ? now() + whole_number(next.text(0)).value_or(0)
                                     : never;
    while (!has_news && now() < until) co_await news.wait(until);
  }
}

}  // namespace kivo::guests::auth
