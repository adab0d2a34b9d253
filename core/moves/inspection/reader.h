// Looking into the databases on both sides of a move.
#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>

#include "common/async/task.h"
#include "common/error.h"
#include "common/json.h"
#include "core/hosted/platform.h"
#include "core/records/project.h"

namespace kivo::clerks {
class Clerk;
class Clerks;
}  // namespace kivo::clerks

namespace kivo::moves {

struct Database {
  std::string host, user, password;
  std::uint16_t port = 5432;

  // Who has to vouch for the server, which is then asked over TLS only. Empty for one on this machine.
  std::filesystem::path root_certificate = {};

  std::shared_ptr<clerks::Clerks> clerks = {};  // who ask it
  std::string program_options = {};             // for PostgreSQL's programs: "-c event_triggers=off"
};

// What to say when this server has ended something with this code, or without one because it has gone. The
// error's code is "unanswered" where the same may succeed a moment later, and nobody knows whether it already
// has.
Error database_error(const Database& database, const std::string& sqlstate);

// Prints for the application's log what a program or a clerk gave as its reason: what it began with, without
// the password.
void print_reason(const Database& database, std::string_view said);

Database local_database(installation::Installation& installation, const records::ConnectionDetails& details);

// That of a hosted project, by the address of its connection. The platform's root certificate lies beside its
// addresses, as root.crt.
Database hosted_database(installation::Installation& installation, const std::string& project_ref,
                         const std::string& url);

// A database at one moment: whatever others change meanwhile, all answers fit together. It changes nothing,
// and equal contents give equal answers, however the server is set up.
class Reader {
 public:
  static constexpr std::chrono::seconds for_tables = std::chrono::minutes(11);

  static Task<Reader> open(Database database);

  // What a SELECT gives that has one JSON value. One that reads whole tables needs more patience. If the
  // connection breaks, another one is made, and with it begins a later moment. No error holds SQL, contents
  // or credentials.
  Task<Json> ask(std::string select, std::chrono::seconds patience = usual) const;

  // The same for a long list, of which nobody keeps more than he needs: the value is a text with a JSON value
  // in each line, of which `take` gets one after another.
  Task<> ask_lines(std::string select, std::function<void(const Json&)> take) const;

  // Awaits what reads answers of this database alone. Where it can make nothing of them, the error says whose
  // they are.
  template <class T>
  Task<T> understood(Task<T> reading) const {
    try {
      co_return co_await std::move(reading);
    } catch (const Json::exception& error) {
      throw unclear(error.what());
    } catch (const Error& error) {
      if (error.code() != "invalid_record") throw;
      throw unclear(error.what());
    }
  }

 private:
  static constexpr std::chrono::seconds usual = std::chrono::seconds(70);
  Reader(Database database, std::shared_ptr<clerks::Clerk> clerk)
      : database_(std::move(database)), clerk_(std::move(clerk)) {}

  Json parse(std::string_view text, std::size_t most_values) const;
  Error unclear(std::string_view reason) const;  // which only the log holds

  Database database_;
  std::shared_ptr<clerks::Clerk> clerk_;  // has the session
};

// Runs statements as one transaction. They are only ever SQL, whatever stands in them: no client program
// reads them.
Task<> change(Database database, std::string statements);

}  // namespace kivo::moves
