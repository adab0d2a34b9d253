#include "core/moves/inspection/reader.h"

#include <boost/url.hpp>

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/async/signal.h"
#include "common/clock.h"
#include "common/failures.h"
#include "common/foreign_json.h"
#include "common/print.h"
#include "core/clerks/clerks.h"
#include "core/hosted/rules.h"
#include "core/records/rules.h"
#include "core/supervision/redaction.h"

namespace kivo::moves {
namespace {

using namespace std::chrono_literals;

clerk::MovedDatabase described(const Database& database) {
  const bool local = database.root_certificate.empty();
  return {database.user, database.password, database.port, local ? "" : database.host,
          database.root_certificate};
}

// Codes of our own are words in small letters.
bool is_sqlstate(const std::string& code) { return !code.empty() && (code[0] < 'a' || code[0] > 'z'); }

constexpr const char* too_long = "The database sends more than a move can take in";

// What a clerk's failure means here.
Error meaning(const Error& failure, const Database& database, std::chrono::seconds patience) {
  const std::string& code = failure.code();
  if (code == "timed_out") return named_error("move_timed_out", " after " + time_span(patience));
  if (code == "too_large") return Error(too_long);
  if (code == "too_much" || code == "cancelled") return failure;
  if (is_sqlstate(code)) return database_error(database, code);
  print_reason(database, failure.message());
  return database_error(database, "");
}

// Three times at most, where it's open whether the database has answered.
template <class Question>
Task<http::Body> ask(clerks::Clerk& clerk, const Database& database, std::string text,
                     std::chrono::seconds patience, int attempts) {
  const Question question = {described(database), std::uint64_t(patience.count())};
  const auto answer = [&]() -> Task<http::Body> {  // the clerk looks at the time itself
    co_return (co_await clerk.ask(question, text, 3 * patience + 10s)).text;
  };
  for (int attempt = 1;; attempt++) {
    std::optional<http::Body> value;
    const auto failure = co_await outcome(store(answer(), value));
    if (!failure) co_return std::move(*value);
    const Error error = meaning(*failure, database, patience);
    if (error.code() != "unanswered" || attempt == attempts) throw error;
    co_await sleep_for(attempt * 500ms);
  }
}

}  // namespace

Error database_error(const Database& database, const std::string& sqlstate) {
  // It has gone, ends, starts, or has no room just now.
  const bool passes =
      sqlstate.empty() || sqlstate.starts_with("08") || sqlstate.starts_with("57P") || sqlstate == "53300";
  std::string told;
  if (database.root_certificate.empty() && sqlstate == "28P01") return named_error("other_password");
  if (database.root_certificate.empty())
    told = sentence_of("own_database_failed") + (sqlstate.empty() ? "" : " (SQLSTATE " + sqlstate + ")");
  else if (sqlstate.empty())
    told = sentence_of("hosted_database_gone");
  else
    told = sentence_of("hosted_database_refused") + sqlstate + ")";
  const char* withheld = sqlstate.empty() ? "credentials and SQL" : "SQL and row contents";
  return Error(told + "; " + withheld + " were not logged", passes ? "unanswered" : "");
}

void print_reason(const Database& database, std::string_view said) {
  const std::string line(said.substr(0, said.find('\n')));
  const std::string shown = supervision::Redaction({database.password}).apply(line, 0, {});
  if (!shown.empty()) print_line("Moving to the hosted platform: " + shown.substr(0, 1000));
}

Database local_database(installation::Installation& installation, const records::ConnectionDetails& details) {
  return {.host = "127.0.0.1",
          .user = "postgres",
          .password = details.database_password,
          .port = details.port,
          .clerks = installation.clerks};
}

Database hosted_database(installation::Installation& installation, const std::string& project_ref,
                         const std::string& address) {
  const std::string checked =
      hosted::validate_database_url(hosted::read_platform(installation), project_ref, address);
  const boost::urls::url url(boost::urls::parse_uri(checked).value());
  const std::filesystem::path certificate = hosted::folder(installation) / "root.crt";
  if (!std::filesystem::is_regular_file(certificate))
    throw named_error("root_certificate_missing", "; write it to " + certificate.string());
  Database database = {.host = std::string(url.encoded_host()),
                       .user = url.user(),
                       .password = url.password(),
                       .root_certificate = certificate,
                       .clerks = installation.clerks};
  if (records::has_control_characters(database.user) || records::has_control_characters(database.password))
    throw Error("Invalid database credential");
  return database;
}

Task<> change(Database database, std::string statements) {
  clerks::Clerk clerk = co_await database.clerks->take();
  co_await kivo::moves::ask<clerk::Change>(clerk, database, std::move(statements), 600s, 1);
}

Task<Reader> Reader::open(Database database) {
  auto clerk = std::make_shared<clerks::Clerk>(co_await database.clerks->take());
  co_await kivo::moves::ask<clerk::Look>(*clerk, database, "", 70s, 3);
  co_return Reader(std::move(database), std::move(clerk));
}

Task<Json> Reader::ask(std::string select, std::chrono::seconds patience) const {
  // The application itself compares such lists: a thousand tables have a tenth of that.
  constexpr std::size_t largest = 8 << 20, most_values = 200'000;
  http::Body answer =
      co_await kivo::moves::ask<clerk::Look>(*clerk_, database_, std::move(select), patience, 3);
  if (answer.size().value_or(0) > largest) throw Error(too_long);
  const std::string text = co_await answer.text();
  co_return co_await blocking([&] { return parse(text, most_values); });
}

Json Reader::parse(std::string_view text, std::size_t most_values) const {
  try {
    return json::parse(text, most_values);
  } catch (const Error& error) {
    throw unclear(error.what());
  }
}

Error Reader::unclear(std::string_view reason) const {
  print_reason(database_, "The database's answer can't be understood: " + std::string(reason));
  return database_.root_certificate.empty() ? named_error("own_database_unclear")
                                            : named_error("hosted_database_unclear");
}

Task<> Reader::ask_lines(std::string select, std::function<void(const Json&)> take) const {
  constexpr std::size_t longest_line = 64 << 10, most_values = 1000;
  http::Body answer = co_await kivo::moves::ask<clerk::Look>(*clerk_, database_, std::move(select), usual, 3);
  if (answer.size().value_or(0) == 0) throw unclear("it is empty");
  std::string rest;
  for (std::string_view piece; !(piece = co_await answer.read()).empty();) {
    rest += piece;
    std::size_t begin = 0;
    for (std::size_t end; (end = rest.find('\n', begin)) != rest.npos; begin = end + 1)
      if (end > begin) take(parse(std::string_view(rest).substr(begin, end - begin), most_values));
    rest.erase(0, begin);
    if (rest.size() > longest_line) throw Error(too_long);
  }
}

}  // namespace kivo::moves
