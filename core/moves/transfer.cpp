/*
 * Brings a captured project into its destination in an order that lets a later attempt go on. It
 * first reads from the capture what shall arrive, and rehearses the import; the schemas, rights
 * and digests gained so are the measure for the comparisons that follow. Then come the database,
 * files, customizations, settings, functions and the publishing of buckets, and at last a
 * comparison of the whole. Flags in the run's record let an attempt skip what is done, but the
 * inspection, the rehearsal and the comparisons run in each attempt.
 */
#include "core/moves/transfer.h"

#include <algorithm>

#include "common/async/blocking.h"
#include "common/crypto.h"
#include "common/failures.h"
#include "core/moves/belongings/files.h"
#include "core/moves/belongings/functions.h"
#include "core/moves/belongings/settings.h"
#include "core/moves/database/tools.h"
#include "core/moves/inspection/accounts.h"
#include "core/moves/inspection/inventory.h"
#include "core/moves/rehearsal/rehearsal.h"
#include "core/moves/run/steps.h"

namespace kivo::moves {
namespace fs = std::filesystem;
namespace {

std::string joined(const std::vector<std::string>& lines) {
  std::string text;
  for (const std::string& line : lines) text += line + "\n";
  return text;
}

// Who was given a right first makes no difference.
bool are_equal(std::vector<std::string> permissions, std::vector<std::string> others) {
  std::ranges::sort(permissions);
  std::ranges::sort(others);
  return permissions == others;
}

// One attempt. Each step is a function, in the order in which they run.
struct Transfer {
  // A reference: what the steps note in the run is in the caller's record at once, and on the disk
  // after move.save().
  Move& move;
  std::shared_ptr<Manager> worker;
  std::string captured;
  Import import;  // of the captured project's database

  // What shall arrive, known before anything is written
  Storage storage;
  Json contents, accounts;
  std::vector<Json> buckets;
  std::vector<std::string> permissions, customizations;
  // How the destination shall look after the import. Its schemas and customizations are compared
  // with this, and not with those of the capture.
  Rehearsal rehearsal;

  Run& run() { return move.run; }
  const Selection& selection() { return move.run.plan.selection; }

  Task<> inspect_capture();
  Task<> rehearse_import(const Database& target);
  Task<> check_destination();
  Task<> import_database(const Database& target);
  Task<bool> is_complete(const Reader& theirs);
  Task<> verify_database(const Database& target);
  Task<bool> is_customized(const Reader& theirs);
  Task<> customize(const Database& target);
  Task<> compare_all(const Database& target);
};

// Fills the fields that the later steps compare with, so it has to run first. It throws where the
// capture is no longer what was reviewed, before this attempt has written to the destination.
Task<> Transfer::inspect_capture() {
  const records::ConnectionDetails details = co_await worker->internal_connections(captured);
  import.source = local_database(*worker->installation(), details);
  storage = local_storage(details);
  const Reader reader = co_await Reader::open(import.source);
  const Inventory inventory = co_await take_inventory(reader);
  if (inventory.fingerprint != run().plan.inventory.fingerprint)
    throw named_error("changed_during_capture",
                      ". Prepare a new review; the hosted destination has not been modified by this run.");
  co_await check_function_sources(*worker, captured, run(), " during capture; prepare a new review");
  contents = co_await digest_contents(reader, selection(), true);
  accounts = co_await digest_accounts(reader);
  permissions = co_await read_permissions(reader);
  customizations = co_await read_customizations(reader);
  for (const Json& bucket : co_await read_buckets(reader))
    if (selection().includes_bucket(bucket.at("id"))) buckets.push_back(bucket);
}

// The review has tried it with all rows. Without them, it shows how everything will look.
Task<> Transfer::rehearse_import(const Database& target) {
  rehearsal = co_await rehearse(worker, import, {}, target);
  // One refusal is enough to stop, and only the first is told.
  if (!rehearsal.refused.empty())
    throw named_error("import_refused", "; prepare a new review: " + rehearsal.refused.front());
  const Reader reader = co_await Reader::open(import.source);
  const Json ours = co_await describe_schemas(reader);
  // Reduces each schema to its name and its relations. Later checks measure the destination by the
  // rehearsal, so a table that the capture has and the dump lacks would escape them: with tables a
  // and b in the capture and only a in the rehearsal, the lists differ here and the move ends.
  const auto lists_of = [](const Json& schemas) {
    Json lists = Json::array();
    for (const Json& schema : schemas) lists.push_back({schema.at("schema"), schema.at("relations")});
    return lists;
  };
  if (lists_of(ours) != lists_of(rehearsal.schemas))
    throw Error("A part of the database doesn't stand in its dump, so nothing was moved");
}

// Looks once more just before the first change, as time has passed since the review. The
// destination must be as it was planned and also empty. That can't hold once an import has begun,
// so transfer() calls this only while `database_done` is false.
Task<> Transfer::check_destination() {
  co_await move.begin("destination_revalidation");
  const Destination destination = co_await move.reach();
  const HostedSettings settings = co_await move.promptly(read_settings(destination, selection()));
  const Target target = co_await move.promptly(inspect(destination, settings));
  if (target.fingerprint != run().plan.target.fingerprint || !target.empty)
    throw named_error("destination_changed_since", "; prepare a new plan");
}

Task<> Transfer::import_database(const Database& target) {
  co_await move.begin("exporting");
  const Import::Script script = co_await import.write_script(selection());
  co_await move.begin("database_import");
  // The destination's storage, while the member with this name is the capture's. Without buckets
  // it stays as constructed, and create_buckets() gets an empty list with it.
  Storage storage;
  if (!buckets.empty()) {
    co_await move.begin("buckets");
    storage = co_await move.promptly(open_storage(co_await move.reach(), false));
  }
  run().database_started = true;  // from here on, another attempt needs another project
  co_await move.save();
  co_await create_buckets(move, storage, buckets);
  // If the answer to the copying gets lost, equal digests of the accounts show that it came about,
  // and it isn't repeated.
  if (selection().users)
    co_await take_step([&] { return import.copy_accounts(target); },
                       [&]() -> Task<bool> {
                         const Reader theirs = co_await Reader::open(target);
                         co_return co_await digest_accounts(theirs) == accounts;
                       });
  move.check_stop();
  // After an unanswered first import, take_step() waits a second and looks: if permissions and
  // schemas are as expected, there is no second import. Rows aren't compared here;
  // verify_database() does that next.
  co_await take_step([&] { return import.run(target, script, permissions); },
                     [&]() -> Task<bool> {
                       const Reader theirs = co_await Reader::open(target);
                       if (!are_equal(co_await read_permissions(theirs), permissions)) co_return false;
                       co_return co_await describe_schemas(theirs) == rehearsal.schemas;
                     });
  run().database_done = true;
  co_await move.save();
}

// Schemas are measured by the rehearsal, contents by the capture. It's asked right after the
// import and again at the very end.
Task<bool> Transfer::is_complete(const Reader& theirs) {
  if (co_await describe_schemas(theirs) != rehearsal.schemas) co_return false;
  co_return co_await digest_contents(theirs, selection(), false) == contents;
}

// Runs also in an attempt that found the database done, perhaps with customizations already made.
// So these must leave what read_permissions() reports as it was.
Task<> Transfer::verify_database(const Database& target) {
  co_await move.begin("database_verification");
  const Reader theirs = co_await Reader::open(target);
  if (!are_equal(co_await read_permissions(theirs), permissions))
    throw named_error("rights_differ", " from the source");
  if (!co_await is_complete(theirs)) throw named_error("contents_differ", " from the captured source");
  const Json arrived = co_await digest_accounts(theirs);
  if (selection().users && arrived != accounts) throw named_error("accounts_differ");
  // Without users in the selection, the digest of the capture is no measure: the first number
  // under "users" has to be 0 instead.
  if (!selection().users && arrived.at("users").at(0) != 0)
    throw Error("Unexpected destination accounts appeared during migration");
  run().note_verified("Application schema and selected table contents");
  co_await move.save();
}

Task<bool> Transfer::is_customized(const Reader& theirs) {
  if (co_await read_customizations(theirs) != rehearsal.customizations) co_return false;
  co_return co_await rehearsal.rights.hold(theirs);
}

Task<> Transfer::customize(const Database& target) {
  if (!run().customizations_done) {
    co_await move.begin("customizations");
    std::vector<std::string> statements = rehearsal.rights.statements();
    statements.insert(statements.end(), customizations.begin(), customizations.end());
    // While the statements run, the database counts as unfinished. If the attempt ends here, the
    // record says so, and another one would come to check_destination(), which refuses a
    // destination that isn't empty.
    run().database_done = false;
    co_await move.save();
    co_await take_step([&] { return change(target, joined(statements)); },
                       [&]() -> Task<bool> {
                         const Reader theirs = co_await Reader::open(target);
                         co_return co_await is_customized(theirs);
                       });
    // Both go into the record with one save, so it never tells that the customizations are done
    // and the database isn't.
    run().customizations_done = run().database_done = true;
    co_await move.save();
  }
  // Also where an earlier attempt made the customizations, since they may have been changed in the
  // meantime.
  const Reader reader = co_await move.promptly(Reader::open(target));
  if (!co_await move.promptly(is_customized(reader))) throw named_error("policies_differ");
}

Task<> Transfer::compare_all(const Database& target) {
  const Reader ours = co_await Reader::open(import.source), theirs = co_await Reader::open(target);
  const Json arrived = co_await read_buckets(theirs);
  if (!selection().buckets && !arrived.empty())
    throw Error("Unexpected destination buckets appeared during transfer");
  // Compared as lists, so the order counts too: `buckets` keeps the one in which read_buckets()
  // gave them.
  if (arrived != Json(buckets)) throw named_error("buckets_differ");
  // Objects are hashed one after the other, so that no list of them has to be held. Both sides
  // must come in the same order.
  crypto::Sha256 expected, found;
  co_await read_objects(ours, [&](const Object& object) {
    if (selection().files && selection().includes_bucket(object.bucket))
      expected.add(record::to_text(object));
  });
  // Nothing is left out on this side, so that a surplus object shows. Where no files were
  // selected, the expected hash is that of nothing, and one object here makes the two differ.
  co_await read_objects(theirs, [&](const Object& object) { found.add(record::to_text(object)); });
  if (found.finish() != expected.finish()) throw named_error("files_differ", " from the selected capture");
  // The contents matched before the files were copied; this finds what has changed in the database
  // since then.
  if (!co_await is_complete(theirs))
    throw named_error("destination_disturbed", "; inspect it before cutover");
}

}  // namespace

Task<> transfer(Move& move, std::shared_ptr<Manager> worker, std::string captured) {
  Transfer step = {.move = move,
                   .worker = std::move(worker),
                   .captured = std::move(captured),
                   .import = {.tools = find_tools(move.manager->installation()->runtime.path),
                              .stage = move.stage(),
                              .source = {}},
                   .storage = {},
                   .contents = {},
                   .accounts = {},
                   .buckets = {},
                   .permissions = {},
                   .customizations = {},
                   .rehearsal = {}};
  Run& run = move.run;
  co_await move.promptly(step.inspect_capture());
  const Destination destination = co_await move.reach();
  // The connection may lead elsewhere than at the time of the review, and nothing may be written
  // to another project.
  if (destination.connection.project_ref != run.plan.target.project_ref)
    throw Error("Destination identity changed");
  // Refers into `destination`, which therefore has to live until the last step.
  const Database& target = destination.database;
  co_await move.promptly(step.rehearse_import(target));
  // Skipped as a whole once the import is recorded as done: a repetition would find the
  // destination filled.
  if (!run.database_done) {
    co_await step.check_destination();
    co_await step.import_database(target);
  }
  co_await move.promptly(step.verify_database(target));
  co_await copy_files(move, step.import.source, step.storage);
  co_await step.customize(target);
  co_await copy_settings(move, step.worker, step.captured);
  co_await copy_function_secrets(move, step.worker, step.captured);
  co_await copy_functions(move, step.worker, step.captured);
  co_await publish_buckets(move, step.buckets);
  co_await move.promptly(step.compare_all(target));
}

}  // namespace kivo::moves
