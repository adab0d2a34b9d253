/*
 * Moves a database by running PostgreSQL's own programs over files in one stage folder.
 * write_script() dumps the source, lists the dump's entries, drops those that don't belong in the
 * target and has the rest written as a psql script, which run() then sends to the target together
 * with the rights. copy_accounts() goes its own way: it gathers the rows of three auth tables in
 * one script and runs that. The files have fixed names, so two moves mustn't share a stage.
 */
#include "core/moves/database/import.h"

#include <unistd.h>

#include <fstream>

#include "common/async/blocking.h"
#include "common/crypto.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/text.h"
#include "core/moves/database/refusals.h"
#include "core/moves/database/tools.h"
#include "core/moves/inspection/accounts.h"
#include "core/moves/inspection/descriptions.h"
#include "core/moves/inspection/names.h"

namespace kivo::moves {
namespace fs = std::filesystem;
namespace {

Task<std::vector<std::string>> choose_contents(const Reader& reader, const Selection& selection) {
  const std::vector<std::string> names = co_await list_schemas(reader);
  if (names.empty()) throw Error("No application schemas selected");
  std::vector<std::string> arguments;
  for (const std::string& name : names) arguments.push_back("--schema=" + identifier(name));
  if (selection.application_data && !selection.data_tables) co_return arguments;
  const Json relations = co_await reader.ask(in_schemas(is_application(), R"(
      SELECT coalesce(json_agg(json_build_object('schema', nspname, 'name', relname, 'kind', relkind)), '[]')
      FROM pg_class JOIN schemas n ON n.oid = relnamespace WHERE relkind IN ('r', 'p', 'm'))"));
  for (const Json& relation : relations) {
    const Table table = {relation.at("schema"), relation.at("name")};
    const bool is_view = relation.at("kind") == "m";  // without any rows, each is filled with what that gives
    // If application_data is set here, the tables were picked one by one: materialized views then
    // lose their contents whichever were picked, and a table keeps its rows only where the
    // selection includes it.
    if (is_view ? selection.application_data : !selection.includes_table(table))
      arguments.push_back("--exclude-table-data=" + table.quoted());
  }
  co_return arguments;
}

// "5; 2615 2200 SCHEMA - public postgres": the public schema is there already. So are default privileges (826
// is their catalogue), which follow with the permissions; those of other roles aren't ours to set.
bool is_left_out(std::string_view entry) {
  // Each cut takes one word off the front: "5;", "2615", then the object's number, which leaves
  // "SCHEMA - public postgres". The owner must be the last word, so a schema named "public old"
  // stays. Lines that start with a lone semicolon are remarks, which pg_restore skips, and stay
  // too.
  const std::string_view number = cut(entry, ' '), catalogue = cut(entry, ' ');
  cut(entry, ' ');
  constexpr std::string_view schema = "SCHEMA - public ";
  return number != ";" && number.ends_with(';') &&
         (catalogue == "826" || (entry.starts_with(schema) && entry.find(' ', schema.size()) == entry.npos));
}

std::string choose_entries(const fs::path& listing) {
  std::ifstream lines(listing);
  std::string kept;
  for (std::string line; std::getline(lines, line);)
    if (!is_left_out(line)) kept += line + "\n";
  return kept;
}

// For programs. What a project runs at each sign-in could take longer than they wait.
Task<Database> without_triggers(Database database, const Reader& reader) {
  // Only a superuser may set these two as a session starts; for another role the options would
  // make the sign-in fail.
  const Json may = co_await reader.ask("SELECT to_json(rolsuper) FROM pg_roles WHERE rolname=current_user");
  if (may == true) database.program_options = "-c event_triggers=off -c session_preload_libraries=";
  co_return database;
}

// A dump comes without a search path. Functions that rely on the project's own, as those do that name no
// schema, would fail wherever a condition or a column calls them.
void keep_search_path(const fs::path& script) {
  // Both texts are 55 bytes long: the new one drops "pg_catalog.", takes in the variable and ends
  // in two spaces. So it can be written over the old one without moving the rest of the script.
  // psql fills in :'own_path' as a quoted literal from the setting that write_script() returns.
  constexpr std::string_view none = "SELECT pg_catalog.set_config('search_path', '', false);",
                             own = "SELECT set_config('search_path', :'own_path', false);  ";
  static_assert(none.size() == own.size());
  const Fd file = files::private_file(script);
  std::string start(4096, '\0');
  start.resize(std::size_t(std::max<ssize_t>(0, ::pread(file.get(), start.data(), start.size(), 0))));
  const std::size_t place = start.find(none);
  if (place == start.npos ||
      ::pwrite(file.get(), own.data(), own.size(), off_t(place)) != ssize_t(own.size()))
    throw Error("The database's dump has an unknown form");
}

}  // namespace

Task<Import::Script> Import::write_script(Selection selection) const {
  const fs::path dump = stage / "application.dump", list = stage / "application.list",
                 script = stage / "application.sql";
  std::vector<std::string> arguments = {"--format=custom", "--no-publications", "--no-subscriptions",
                                        "--file", dump};
  std::string path;
  Database quiet;
  {
    const Reader reader = co_await Reader::open(source);
    for (std::string& argument : co_await choose_contents(reader, selection))
      arguments.push_back(std::move(argument));
    // What RESET would go back to, so a search path that was set later in this session doesn't
    // count.
    path = co_await reader.ask("SELECT to_json(reset_val) FROM pg_settings WHERE name='search_path'");
    quiet = co_await without_triggers(source, reader);
  }
  co_await run_tool(tools, stage, quiet, "pg_dump", std::move(arguments));
  {
    const Fd output = co_await blocking([&] {
      // private_file() leaves what a file holds, as keep_search_path() needs, so the end of a
      // longer old list could follow a new one.
      fs::remove(list);
      return files::private_file(list);
    });
    co_await run_tool(tools, stage, source, "pg_restore", {"--list", dump}, &output);
  }
  co_await blocking([&] {
    files::atomic_write(list, choose_entries(list));
    files::atomic_write(script, "");
  });
  // --verbose adds the comments with entry numbers and dependencies from which explain_refusals()
  // works.
  arguments = {"--no-owner", "--verbose", "--use-list", list, "--file", script};
  if (!selection.application_data) arguments.push_back("--schema-only");
  arguments.push_back(dump);
  co_await run_tool(tools, stage, source, "pg_restore", std::move(arguments));
  co_await blocking([&] {
    keep_search_path(script);
    fs::remove(dump);
  });
  co_return Script{script, {"-v", "own_path=" + path, "--file", script}};
}

Task<> Import::run(Database target, Script script, std::vector<std::string> rights) const {
  const fs::path file = stage / "rights.sql";
  co_await blocking([&] { files::atomic_write(file, write_entries(rights)); });
  std::vector<std::string> arguments = std::move(script.settings);
  // psql takes its files in this order and in one transaction, so the rights come after the tables
  // they're about, and the first error undoes both.
  arguments.insert(arguments.end(), {"--single-transaction", "--file", file});
  co_await run_tool(tools, stage, target, "psql", std::move(arguments));
}

// The rows go from the one database through a script into the other.
Task<> Import::copy_accounts(Database target) const {
  const fs::path script = stage / "accounts.sql";
  const std::string settings =
      "SET datestyle = 'ISO, YMD'; SET standard_conforming_strings = on; SET statement_timeout = 0";
  {
    const Reader ours = co_await Reader::open(source), theirs = co_await Reader::open(target);
    if (co_await theirs.ask("SELECT to_json(count(*)) FROM auth.users") != 0)
      throw named_error("accounts_appeared", "; start with an empty destination");
    const Database quiet = co_await without_triggers(source, ours);
    const Fd file = co_await blocking([&] {
      fs::remove(script);  // of an attempt that failed
      return files::private_file(script);
    });
    // psql writes its rows through the same open file, so our own text is put after whatever is
    // there by then.
    const auto add = [&](const std::string& text) {
      ::lseek(file.get(), 0, SEEK_END);
      files::write(file, text);
    };
    // Whoever answers for our own database could put orders to psql among the rows.
    const std::string key = crypto::to_hex(crypto::random_bytes(16));
    add("\\restrict " + key + "\n" + settings + ";\nBEGIN;\n");
    for (const std::string table : {"users", "identities", "mfa_factors"}) {
      // The source gives columns.values and the target fills columns.names, so the two have to
      // match place by place.
      const AccountColumns columns = co_await match_account_table(ours, theirs, table);
      add("COPY auth." + table + " (" + columns.names + ") FROM stdin;\n");
      // Both -c share a session, so the settings hold for the COPY; the -q that run_tool() adds
      // keeps the SETs out of the output, which has to be rows alone.
      std::vector<std::string> arguments = {
          "-c", settings, "-c",
          "COPY (SELECT " + columns.values + " FROM auth." + table + " ORDER BY id) TO STDOUT"};
      co_await run_tool(tools, stage, quiet, "psql", std::move(arguments), &file);
      add("\\.\n");
    }
    add("COMMIT;\n\\unrestrict " + key + "\n");
  }
  // An error ends psql before the COMMIT, and then no account stays.
  co_await run_tool(tools, stage, target, "psql", {"--file", script});
  co_await blocking([&] { fs::remove(script); });
}

}  // namespace kivo::moves
