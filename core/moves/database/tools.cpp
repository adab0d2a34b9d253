/*
 * Runs pg_dump, pg_restore and psql as child processes that get their connection from environment
 * variables and a password file in the stage. run() does the work for both public functions: it
 * starts the program, stops it after an hour, when it says too much or when the disk fills up, and
 * collects what it printed as errors. run_tool() turns a failure into an error with the database's
 * code, while try_scripts() hands the text back. File names are fixed, so a stage serves one
 * program at a time.
 */
#include "core/moves/database/tools.h"

#include <algorithm>
#include <sstream>

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/async/signal.h"
#include "common/async/watched.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/process.h"

namespace kivo::moves {
namespace fs = std::filesystem;
namespace {

using namespace std::chrono_literals;

// In place of what the programs would look for in the user's home, and may not be allowed to.
constexpr const char* no_file = "/dev/null/none";

constexpr std::uintmax_t spared = 128 << 20;  // of the disk, for all projects that run

// The password file parts its fields with colons, so "a:b" has to be written as "a\:b", and a
// backslash as two.
std::string escaped(const std::string& text) {
  std::string result;
  for (const char sign : text) {
    if (sign == ':' || sign == '\\') result += '\\';
    result += sign;
  }
  return result;
}

std::map<std::string, std::string> environment(const Database& database, const fs::path& password) {
  const bool local = database.root_certificate.empty();
  std::map<std::string, std::string> variables = {
      {"PATH", "/usr/bin:/bin"},    {"LC_ALL", "C"},
      {"PGHOST", database.host},    {"PGPORT", std::to_string(database.port)},
      {"PGUSER", database.user},    {"PGDATABASE", "postgres"},
      {"PGPASSFILE", password},     {"PGCONNECT_TIMEOUT", "20"},
      {"PGCLIENTENCODING", "UTF8"}, {"PGSSLMODE", local ? "disable" : "verify-full"}};
  // Without a root certificate the connection is plain and program_options apply; with one, both
  // the certificate and the host's name are checked, and program_options aren't passed on.
  if (local) {
    variables["PGOPTIONS"] = database.program_options;
    variables["PGREQUIREAUTH"] = "scram-sha-256";  // whoever asks for the password itself isn't told
  } else {
    variables["PGSSLROOTCERT"] = database.root_certificate;
    variables["PGSSLCERT"] = variables["PGSSLCRL"] = no_file;
  }
  return variables;
}

// "ERROR:  42P01" gives the code.
std::string find_code(const std::string& said) {
  std::istringstream words(said);
  for (std::string word; words >> word;) {
    while (word.ends_with(':')) word.pop_back();
    const auto is_part = [](char sign) {
      return (sign >= 'A' && sign <= 'Z') || (sign >= '0' && sign <= '9');
    };
    // "ERROR" and "FATAL" are five capitals as well, so a code must have a digit.
    if (word.size() == 5 && std::ranges::all_of(word, is_part) &&
        word.find_first_of("0123456789") != word.npos)
      return word;
  }
  return "";
}

struct Ended {
  bool well = false, said_too_much = false;
  std::string said;
};

// Servers say how often a password is to be hashed, and PostgreSQL's programs do so for hours. We don't:
// where this returns, they sign in quickly, too.
Task<> try_sign_in(Database database) { co_await Reader::open(std::move(database)); }

Task<Ended> run(fs::path tools, fs::path stage, Database database, std::string program,
                std::vector<std::string> arguments, const Fd* output) {
  if (program != "pg_restore") co_await try_sign_in(database);
  const fs::path password = stage / "password", said = stage / "said";
  // Whoever answers a program decides how much it says. Only pg_restore is alone with its files.
  const std::uintmax_t most_said = program == "pg_restore" ? 64 << 20 : 65'536;
  // These go first because psql lets a later -v win, by which try_scripts() turns ON_ERROR_STOP
  // off again. VERBOSITY=sqlstate reduces errors to the code that find_code() and
  // explain_refusals() read. A silent connection is given up after some 25 seconds: 10 until the
  // first probe, then 3 probes 5 seconds apart.
  if (program == "psql")  // which would wait for hours where the network has gone
    arguments.insert(arguments.begin(),
                     {"-X", "-A", "-t", "-q", "-v", "ON_ERROR_STOP=1", "-v", "VERBOSITY=sqlstate", "-d",
                      "keepalives_idle=10 keepalives_interval=5 keepalives_count=3 tcp_user_timeout=60000"});
  Fd errors;
  const Child child = co_await blocking([&] {
    files::atomic_write(password, escaped(database.host) + ":" + std::to_string(database.port) +
                                      ":postgres:" + escaped(database.user) + ":" +
                                      escaped(database.password) + "\n");
    fs::remove(said);
    errors = files::private_file(said);
    std::map<int, int> descriptors = {{2, errors.get()}};
    if (output) descriptors[1] = output->get();
    return start({.program = tools / program,
                  .arguments = arguments,
                  .environment = environment(database, password),
                  .directory = stage,
                  .descriptors = descriptors,
                  .session = true,
                  .dies_with_us = true,
                  .account = {}});
  });
  const bool writes_here = database.root_certificate.empty();
  const Checkpoint may_go_on = [&]() -> Task<> {
    if (fs::file_size(said) > most_said) throw Error("It says too much", "too_large");
    if (writes_here && fs::space(stage).available < spared)
      throw Error("The disk of this computer is almost full", "disk_space");
    co_return;
  };
  std::optional<ExitStatus> status;
  // outcome() hands back a failure instead of throwing it, so the program is killed and the
  // password removed before anything is thrown below.
  const auto failure = co_await outcome(at_most(1h, watched(may_go_on, store(child.ended(), status))));
  child.kill();
  fs::remove(password);
  if (failure && failure->code() == "timed_out") throw named_error("move_timed_out", " after an hour");
  if (failure && failure->code() != "too_large") throw *failure;
  // status is set only where nothing failed. Of the failures just too_large gets here, since the
  // part that can be read may still be of use.
  Ended ended = {.well = !failure && status->success(), .said_too_much = failure.has_value(), .said = {}};
  if (ended.well && fs::file_size(said) == 0) co_return ended;
  ended.said.resize(65'536);
  // Reads from the start, whatever position the program left, and at most 64 KiB, even of the 64
  // MiB allowed to pg_restore.
  ended.said.resize(std::max<ssize_t>(0, ::pread(errors.get(), ended.said.data(), ended.said.size(), 0)));
  if (!ended.well) print_reason(database, ended.said);
  co_return ended;
}

}  // namespace

fs::path find_tools(const fs::path& runtime) {
  const fs::path beside = runtime.parent_path();
  // The first folder with all three programs is taken; one that lacks any of them is passed over.
  for (const fs::path& tools :
       {beside / "../Resources/migration-tools/bin", beside / "migration-tools/bin"}) {
    const auto is_there = [&](const char* program) { return fs::is_regular_file(tools / program); };
    if (is_there("pg_dump") && is_there("pg_restore") && is_there("psql")) return tools;
  }
  throw named_error("tools_missing");
}

Task<> run_tool(fs::path tools, fs::path stage, Database database, std::string program,
                std::vector<std::string> arguments, const Fd* output) {
  const Ended ended =
      co_await run(std::move(tools), std::move(stage), database, program, std::move(arguments), output);
  if (ended.said_too_much) throw Error("Migration diagnostic output exceeds limit");
  if (!ended.well) throw database_error(database, find_code(ended.said));
}

Task<std::string> try_scripts(fs::path tools, fs::path stage, Database database,
                              std::vector<std::string> arguments) {
  arguments.insert(arguments.begin(), {"-v", "ON_ERROR_STOP=0"});
  Ended ended =
      co_await run(std::move(tools), std::move(stage), database, "psql", std::move(arguments), nullptr);
  // With ON_ERROR_STOP off, psql ends well although statements failed, so this is about psql
  // itself or its connection. Too much output isn't an error here: the first 64 KiB are given.
  if (!ended.well && !ended.said_too_much) throw database_error(database, find_code(ended.said));
  co_return std::move(ended.said);
}

}  // namespace kivo::moves
