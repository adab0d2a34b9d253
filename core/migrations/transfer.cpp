/*
 * Moves a captured project into an empty hosted one, in an order that lets a broken attempt be
 * taken up again. What inspect_capture reads into Transfer is what the destination is later
 * compared with. The database travels through the stage folder as a dump, a filtered list of its
 * entries and a script for psql. Flags in the Run, saved around the writes, tell the next attempt
 * whether to skip the import. Files, settings and functions follow, and compare_all has the last
 * look.
 */
#include "core/migrations/transfer.h"

#include <unistd.h>

#include <fstream>
#include <regex>

#include "common/async/blocking.h"
#include "common/async/watched.h"
#include "common/clock.h"
#include "common/error.h"
#include "common/files.h"
#include "core/migrations/accounts.h"
#include "core/migrations/files.h"
#include "core/migrations/functions.h"
#include "core/migrations/inventory.h"
#include "core/migrations/names.h"
#include "core/migrations/settings.h"
#include "core/migrations/tools.h"

namespace kivo::migrations {
namespace fs = std::filesystem;
namespace {

std::string joined(const std::vector<std::string>& lines) {
  std::string text;
  for (const std::string& line : lines) text += line + "\n";
  return text;
}

// One attempt. Each step is a function, in the order in which they run.
struct Transfer {
  Move& move;
  std::shared_ptr<Manager> worker;
  std::string captured;
  fs::path tools;

  // Of the captured project, read before anything is written
  Database database;
  Storage storage;
  Json schemas, contents, accounts;
  std::vector<std::string> customizations;
  std::vector<Json> buckets;

  Run& run() { return move.run; }
  const Selection& selection() { return move.run.plan.selection; }

  Task<> inspect_capture();
  Task<> check_destination();
  Task<fs::path> export_database();
  Task<> copy_accounts(const Database& target);
  Task<> import_database(const Database& target, fs::path dump);
  Task<> verify_database(const Database& target);
  Task<> customize(const Database& target);
  Task<> compare_all(const Database& target);
};

// Runs in each attempt, also in one that skips the import, since the later checks need the fields
// it fills. The fingerprint is compared with the reviewed plan's before any digest is taken.
Task<> Transfer::inspect_capture() {
  const records::ConnectionDetails details = co_await worker->internal_connections(captured);
  database = local_database(details);
  storage = local_storage(details);
  const Reader reader = co_await Reader::open(database);
  const Inventory inventory = co_await take_inventory(reader);
  if (inventory.fingerprint != run().plan.inventory.fingerprint)
    throw Error(
        "Source changed during capture. Prepare a new review; the hosted destination has not been modified "
        "by this run.");
  co_await blocking([&] {
    check_function_sources(*worker, captured, run(),
                           "Function source changed during capture; prepare a new review");
  });
  schemas = co_await describe_schemas(reader);
  if (selection().application_data) contents = co_await digest_contents(reader, selection(), true);
  accounts = co_await digest_accounts(reader);
  customizations = co_await read_customizations(reader);
  for (const Json& bucket : co_await read_buckets(reader))
    if (selection().includes_bucket(bucket.at("id"))) buckets.push_back(bucket);
}

// Runs only while the database part isn't done. Both conditions must hold: a destination that
// still has the reviewed fingerprint is refused all the same if it isn't empty, since the import
// adds to what is there and the later comparisons expect nothing else.
Task<> Transfer::check_destination() {
  co_await move.begin("destination_revalidation");
  const Destination destination = co_await move.reach();
  const HostedSettings settings = co_await move.promptly(read_settings(destination, selection()));
  const Target target = co_await move.promptly(inspect(destination, settings));
  if (target.fingerprint != run().plan.target.fingerprint || !target.empty)
    throw Error("Destination changed since review; prepare a new plan");
}

// Gives the path of a dump in pg_dump's custom format. import_database needs an archive, because
// pg_restore can't list or pick entries from plain SQL.
Task<fs::path> Transfer::export_database() {
  co_await move.begin("exporting");
  const fs::path dump = move.stage() / "application.dump";
  std::vector<std::string> arguments = {"--format=custom", "--no-publications", "--no-subscriptions",
                                        "--file", dump};
  const Reader reader = co_await Reader::open(database);
  const std::vector<std::string> names = co_await list_schemas(reader);
  if (names.empty()) throw Error("No application schemas selected");
  for (const std::string& name : names) arguments.push_back("--schema=" + identifier(name));
  if (selection().data_tables) {
    const Json relations = co_await reader.ask(
        "SELECT "
        "coalesce(json_agg(json_build_object('schema',n.nspname,'name',c.relname,'kind',c.relkind)),'[]'::"
        "json) FROM pg_class c JOIN pg_namespace n ON n.oid=c.relnamespace WHERE c.relkind IN ('r','p','m') "
        "AND " +
        is_application());
    for (const Json& relation : relations) {
      const Table table = {relation.at("schema"), relation.at("name")};
      // Only rows are excluded, not the definition: with public.orders alone selected,
      // public.customers arrives as an empty table. A materialized view is excluded whatever is
      // selected, so it isn't computed from tables whose rows are missing.
      if (relation.at("kind") == "m" || !selection().includes_table(table))
        arguments.push_back("--exclude-table-data=" + table.quoted());
    }
  }
  co_await run_tool(tools, move.stage(), database, "pg_dump", std::move(arguments));
  co_return dump;
}

// The rows go from the one database through a script into the other.
Task<> Transfer::copy_accounts(const Database& target) {
  const fs::path script = move.stage() / "accounts.sql";
  // Both sides get the same settings, so dates and backslashes are read as they were written, and
  // no time limit cuts off a long COPY.
  const std::string settings =
      "SET datestyle = 'ISO, YMD'; SET standard_conforming_strings = on; SET statement_timeout = 0";
  {
    const Reader ours = co_await Reader::open(database), theirs = co_await Reader::open(target);
    if (co_await theirs.ask("SELECT to_json(count(*)) FROM auth.users") != 0)
      throw Error("Hosted Auth accounts appeared after preflight; start with an empty destination");
    const Fd file = co_await blocking([&] { return files::private_file(script); });
    // The tool puts its rows into the same file, so each text goes to the end, wherever the
    // position was left.
    const auto add = [&](const std::string& text) {
      ::lseek(file.get(), 0, SEEK_END);
      files::write(file, text);
    };
    add(settings + ";\nBEGIN;\n");
    for (const std::string table : {"users", "identities", "mfa_factors"}) {
      const AccountColumns columns = co_await match_account_table(ours, theirs, table);
      add("COPY auth." + table + " (" + columns.names + ") FROM stdin;\n");
      std::vector<std::string> arguments = {
          "-c", settings, "-c",
          "COPY (SELECT " + columns.values + " FROM auth." + table + " ORDER BY id) TO STDOUT"};
      co_await run_tool(tools, move.stage(), database, "psql", std::move(arguments), &file);
      // Ends the rows for psql. It has to stand on a line of its own, and does, because COPY ends
      // each row with a line break.
      add("\\.\n");
    }
    // The three tables share one transaction. After an error in one of them PostgreSQL turns this
    // COMMIT into a rollback, so users don't arrive without their identities.
    add("COMMIT;\n");
  }
  co_await run_tool(tools, move.stage(), target, "psql", {"--file", script});
  co_await blocking([&] { fs::remove(script); });
}

// The public schema is there already: the line with exactly that name, and its owner's, goes. So do default
// privileges (826 is their catalogue), which follow with the permissions; those of other roles aren't ours to
// set.
std::string choose_entries(const fs::path& listing) {
  // The whole line has to match. "5; 2615 2200 SCHEMA - public postgres" goes, while "6; 2615
  // 16400 SCHEMA - public_old postgres" stays, because a space must follow the name. Lines that
  // begin with a semicolon stay too; they are comments to pg_restore.
  const std::regex left_out("[0-9]+; (826 .*|[0-9]+ [0-9]+ SCHEMA - public [^ ]+)");
  std::ifstream lines(listing);
  std::string kept;
  for (std::string line; std::getline(lines, line);)
    if (!std::regex_match(line, left_out)) kept += line + "\n";
  return kept;
}

// Turns the dump into a script first and touches the target only then, with psql in a single
// transaction, so an error in the script leaves none of its changes behind. Both calls of
// pg_restore only write files.
Task<> Transfer::import_database(const Database& target, fs::path dump) {
  move.check_stop();
  const fs::path list = move.stage() / "application.list", script = move.stage() / "application.sql";
  {
    const Fd output = co_await blocking([&] { return files::private_file(list); });
    co_await run_tool(tools, move.stage(), database, "pg_restore", {"--list", dump}, &output);
  }
  co_await blocking([&] {
    files::atomic_write(list, choose_entries(list));
    files::atomic_write(script, "");
  });
  std::vector<std::string> arguments = {"--no-owner", "--exit-on-error", "--use-list",
                                        list,         "--file",          script};
  // The dump may hold rows even then, as export_database excludes them only for a choice of
  // tables.
  if (!selection().application_data) arguments.push_back("--schema-only");
  arguments.push_back(dump);
  co_await run_tool(tools, move.stage(), database, "pg_restore", std::move(arguments));
  co_await run_tool(tools, move.stage(), target, "psql", {"--single-transaction", "--file", script});
  const Reader reader = co_await Reader::open(database);
  // Permissions can be granted only on objects that exist, so they follow the restore.
  // verify_database compares them on both sides.
  co_await change(target, joined(co_await read_permissions(reader)));
}

Task<> Transfer::verify_database(const Database& target) {
  co_await move.begin("database_verification");
  const Reader ours = co_await Reader::open(database), theirs = co_await Reader::open(target);
  if (co_await read_permissions(ours) != co_await read_permissions(theirs))
    throw Error("Destination client privileges differ from the source");
  bool equal = co_await describe_schemas(theirs) == schemas;
  if (equal && selection().application_data)
    equal = co_await digest_contents(theirs, selection(), false) == contents;
  if (!equal) throw Error("Destination schema or table contents differ from the captured source");
  const Json arrived = co_await digest_accounts(theirs);
  if (selection().users && arrived != accounts)
    throw Error("Destination account IDs, identities or password hashes differ");
  if (!selection().users && arrived.at("users").at(0) != 0)
    throw Error("Unexpected destination accounts appeared during migration");
  if (!selection().application_data && (co_await take_inventory(theirs)).application_rows != 0)
    throw Error("Structure-only destination unexpectedly contains application rows");
  run().note_verified("Application schema and selected table contents");
  co_await move.save();
}

Task<> Transfer::customize(const Database& target) {
  if (!run().customizations_done) {
    co_await move.begin("customizations");
    // While the customizations are written, database_done is false on disk. If the attempt breaks
    // off here, the next one goes through check_destination, which refuses a target that isn't
    // empty, instead of adding policies or triggers a second time.
    run().database_done = false;
    co_await move.save();
    if (!customizations.empty()) co_await change(target, joined(customizations));
    run().customizations_done = run().database_done = true;
    co_await move.save();
  }
  const Reader reader = co_await move.promptly(Reader::open(target));
  if (co_await move.promptly(read_customizations(reader)) != customizations)
    throw Error("Managed-table policy or trigger verification failed");
}

Task<> Transfer::compare_all(const Database& target) {
  const Reader ours = co_await Reader::open(database), theirs = co_await Reader::open(target);
  const Json arrived = co_await read_buckets(theirs);
  if (!selection().buckets && !arrived.empty())
    throw Error("Unexpected destination buckets appeared during transfer");
  if (arrived != Json(buckets)) throw Error("Bucket definitions differ after transfer");
  // Stays empty where no files are selected, so that a single file in the destination counts as a
  // difference.
  std::vector<Object> expected;
  if (selection().files)
    for (Object& object : co_await read_objects(ours))
      if (selection().includes_bucket(object.bucket)) expected.push_back(std::move(object));
  if (record::to_text(co_await read_objects(theirs)) != record::to_text(expected))
    throw Error(
        "Destination file names, sizes, ownership, MIME types or cache settings differ from the selected "
        "capture");
  bool equal = co_await describe_schemas(theirs) == schemas;
  if (equal && selection().application_data)
    equal = co_await digest_contents(theirs, selection(), false) == contents;
  if (!equal) throw Error("Destination changed during transfer; inspect it before cutover");
}

}  // namespace

Task<> Move::save() {
  co_await blocking([this] { save_run(*manager->installation(), run); });
}

Task<> Move::begin(std::string phase) {
  // Throws before anything changes, so a stopped run keeps the phase it had reached.
  check_stop();
  run.phase = std::move(phase);
  run.updated_at = unix_seconds();
  co_await save();
}

Task<> Move::promptly(Task<> step) const {
  // check_stop ends the work by throwing; when this returns, the step goes on.
  const Checkpoint wanted = [this]() -> Task<> {
    check_stop();
    co_return;
  };
  co_await watched(wanted, std::move(step));
}

// Runs the steps in order. After a failure among the files, database_done is true: the next
// attempt reads the capture again, skips export and import, verifies the database and goes on with
// the files. After one between database_started and database_done, check_destination refuses a
// target that already has content.
Task<> transfer(Move& move, std::shared_ptr<Manager> worker, std::string captured) {
  Transfer step = {.move = move,
                   .worker = std::move(worker),
                   .captured = std::move(captured),
                   .tools = find_tools(move.manager->installation()->runtime.path),
                   .database = {},
                   .storage = {},
                   .schemas = {},
                   .contents = {},
                   .accounts = {},
                   .customizations = {},
                   .buckets = {}};
  Run& run = move.run;
  co_await move.promptly(step.inspect_capture());
  const Destination destination = co_await move.reach();
  if (destination.connection.project_ref != run.plan.target.project_ref)
    throw Error("Destination identity changed");
  const Database& target = destination.database;
  if (!run.database_done) {
    co_await step.check_destination();
    const fs::path dump = co_await step.export_database();
    co_await move.begin("database_import");
    Storage storage;
    if (!step.buckets.empty()) {
      co_await move.begin("buckets");
      storage = co_await move.promptly(open_storage(co_await move.reach(), false));
    }
    run.database_started = true;  // from here on, another attempt needs another project
    co_await move.save();
    co_await create_buckets(move, storage, step.buckets);
    // Accounts go before the application's tables, whose foreign keys may point to auth.users.
    if (run.plan.selection.users) co_await step.copy_accounts(target);
    co_await step.import_database(target, dump);
    run.database_done = true;
    co_await move.save();
  }
  co_await move.promptly(step.verify_database(target));
  co_await copy_files(move, step.database, step.storage);
  // Policies and triggers of managed tables follow the files, so on a first pass these triggers
  // don't run for uploads.
  co_await step.customize(target);
  co_await copy_settings(move, step.worker, step.captured);
  co_await copy_function_secrets(move, step.worker, step.captured);
  co_await copy_functions(move, step.worker, step.captured);
  // Buckets are private until here. compare_all has to come later, or a public bucket would still
  // differ from its definition.
  co_await publish_buckets(move, step.buckets);
  co_await move.promptly(step.compare_all(target));
}

}  // namespace kivo::migrations
