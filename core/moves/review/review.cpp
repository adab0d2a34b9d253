/*
 * Prepares a move and stores it as a run with the status "prepared". The request and the local
 * files are checked first; then both databases and the platform's settings are read, and the
 * import is rehearsed if the disk has room. Trouble goes two ways: some is thrown and ends the
 * review, while what only keeps something from moving is gathered in `Facts`, from which
 * add_findings() fills the plan. The review's hash is made last, once all that it covers is in the
 * run.
 */
#include "core/moves/review/review.h"

#include <algorithm>

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/async/permits.h"
#include "common/async/watched.h"
#include "common/clock.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/utf8.h"
#include "core/moves/belongings/functions.h"
#include "core/moves/belongings/storage.h"
#include "core/moves/database/tools.h"
#include "core/moves/inspection/accounts.h"
#include "core/moves/inspection/inventory.h"
#include "core/moves/rehearsal/rehearsal.h"
#include "core/moves/review/checks.h"
#include "core/moves/review/differences.h"
#include "core/moves/review/findings.h"
#include "core/moves/review/selection.h"
#include "core/moves/run/worker.h"
#include "core/projects/functions.h"
#include "core/records/rules.h"

namespace kivo::moves {
namespace fs = std::filesystem;
namespace {

using records::Project;

// The same choices stand in the request twice, and both are stored with the run. They must agree,
// or the plan would name settings that the auth patch leaves out.
void check_request(const Prepare& request) {
  const auto& [connection, selection, review, replacements] = request;
  if (review.copy_smtp != selection.smtp || review.providers != selection.oauth_providers)
    throw Error("Auth review does not match selected settings");
  if (review.copy_email_policy != selection.auth_settings)
    throw Error("Email policy review does not match selected settings");
}

// ----------------------------------------------------------------------------------------- Rehearsal

// Tries the move where there is room for it. Databases keep long texts in less than a hundredth of their
// length, so how much it takes only shows on the way. Beyond what's expected, that may be half of the room.
Task<> rehearse_import(Loops& loops, projects::Manager& manager, Database source, Database destination,
                       const Selection& selection, Facts& facts) {
  Installation& installation = *manager.installation();
  const std::uint64_t room = free_space(installation), expected = facts.needed_space;
  std::uint64_t taken = 0;
  const auto trouble =
      co_await outcome(with_worker(loops, manager, [&](std::shared_ptr<projects::Manager> worker) -> Task<> {
        const fs::path stage = worker->installation()->registry.data_directory() / "stage";
        files::private_dir(stage);
        const Import import = {
            .tools = find_tools(installation.runtime.path), .stage = stage, .source = source};
        const Checkpoint may_go_on = [&]() -> Task<> {
          if (manager.closing()) throw Error("Application is shutting down");
          // The peak counts, since space may be given back before the end. Other programs may free
          // space, too: min() then gives 0 instead of letting the unsigned difference wrap around.
          // With 100 GB of room, 70 GB free make 30 taken; 110 GB free make 0, and `taken` stays
          // at 30.
          taken = std::max(taken, room - std::min(room, free_space(installation)));
          // With 100 GB of room and 20 GB expected, the limit is 50 GB; with 80 GB expected, it is
          // 80 GB.
          if (taken > std::max(expected, room / 2))
            throw Error("The rehearsal takes too much of the disk", "disk_space");
          co_return;
        };
        co_await watched(may_go_on, store(rehearse(worker, import, selection, destination), facts.rehearsal));
      }));
  // Only the disk limit becomes an estimate; other trouble ends the review. With 100 GB of room,
  // 30 expected and 40 taken, max(30, 40 + 10) gives 50 GB. Broken off at 60 taken, 30 + max(100,
  // 120) gives 150 GB: more than the room, as `expected` is never 0.
  if (trouble && trouble->code() != "disk_space") throw *trouble;
  // The move has its capture besides.
  facts.needed_space =
      trouble ? expected + std::max(room, 2 * taken) : std::max(expected, taken + expected / 3);
}

// ---------------------------------------------------------------------------------------- Contents

Json read_baseline(Installation& installation) {
  const fs::path file = hosted::folder(installation) / "managed-schema.json";
  const auto text = files::read_if_present(file, 4 << 20);
  // No file gives a null here, which fails the same test as a baseline that is empty or no object.
  const Json baseline = text ? json::parse(*text) : Json();
  if (!baseline.is_object() || baseline.empty())
    throw named_error("baseline_missing", "; write it to " + file.string());
  return baseline;
}

// Throws at the first obstacle. prepare_review() makes its message the reason why accounts can't
// move, and goes on.
Task<> check_accounts(Database ours, Database theirs) {
  const Reader source = co_await Reader::open(std::move(ours)),
               destination = co_await Reader::open(std::move(theirs));
  if (co_await count_unsupported_factors(source) > 0)
    throw Error("Some users sign in with a phone or a passkey as well, which can’t be moved.");
  for (const char* table : {"users", "identities", "mfa_factors"})
    co_await match_account_table(source, destination, table);
}

// ---------------------------------------------------------------------------------------- Settings

// Gives the digest of the destination's settings that would change.
std::string check_auth(const Project& project, secrets::Secrets secrets, const Prepare& request,
                       const Json& destination, Facts& facts) {
  records::AuthConfig config = project.auth;
  if (request.auth_replacements) apply(*request.auth_replacements, request.auth_review, config, secrets);
  Json selected = Json::object();
  try {
    const Json patch = make_auth_patch(config, secrets, request.auth_review, destination);
    // Keeps the destination's present values, and only those the patch would change: if it sets
    // two of fifty settings, a change to the others leaves the digest as it is.
    for (const auto& [name, value] : patch.items()) selected[name] = destination.at(name);
  } catch (const Error& error) {
    // Doesn't end the review. If the patch can't be made, the digest is that of an empty object.
    facts.auth_settings = error.message();
  }
  return hash_baseline(selected);
}

void check_function_secrets(const secrets::Secrets& secrets, const Selection& selection, Facts& facts) {
  for (const std::string& name : selection.function_secrets) {
    const auto secret = secrets.functions.find(name);
    if (secret == secrets.functions.end()) throw Error("Selected function secret is unavailable");
    records::validate_function_secret(name, secret->second);
    // Addresses are looked for anywhere in the value and in any case, so "LOCALHOST:5432" is
    // found. The project's own keys are compared with the whole value, its case unchanged.
    const std::string value = lower_case(secret->second);
    const auto holds = [&](const char* address) { return value.find(address) != value.npos; };
    const std::string own[] = {secrets.service_key, secrets.anon_key, secrets.password};
    if (holds("localhost") || holds("127.0.0.1") || holds("[::1]") || std::ranges::count(own, secret->second))
      facts.local_secrets.push_back(name);
  }
}

// Gives the hash of each selected function, so that no other version is taken along.
Task<std::map<std::string, std::string>> check_functions(const projects::Manager& manager,
                                                         std::string project, const Selection& selection,
                                                         Facts& facts) {
  std::map<std::string, std::string> hashes;
  for (const std::string& name : selection.functions) {
    const Json function = co_await projects::unpack_function(manager, project, name);
    // Noted before the check, so a function that can't move has its hash here as well. The
    // checklist relies on an entry for each selected function.
    hashes[name] = function.at("sourceHash");
    try {
      check_function(name, function);
    } catch (const Error& error) {
      facts.functions[name] = error.message();
    }
  }
  co_return hashes;
}

// Sees to it that nothing of a review that failed stays in the secret store.
void save(Installation& installation, Run& run, const std::optional<AuthReplacements>& replacements) {
  if (replacements && (replacements->smtp || !replacements->providers.empty())) {
    const std::string text = record::to_text(*replacements);
    if (text.size() >= 48'000) throw Error("Replacement settings exceed 48 KB");
    run.replacement_settings_ref = records::new_id();
    // The secret goes first, so that a stored run doesn't name one that isn't there. The hash
    // below covers its reference.
    installation.secrets->put_text(*run.replacement_settings_ref, text);
  }
  run.review_hash = hash_review(run);
  try {
    save_run(installation, run);
  } catch (...) {
    const auto failure = std::current_exception();
    try {
      if (run.replacement_settings_ref) installation.secrets->remove_text(*run.replacement_settings_ref);
    } catch (...) {  // the first failure is the one to tell
    }
    std::rethrow_exception(failure);
  }
}

}  // namespace

Task<Run> prepare_review(Loops& loops, std::shared_ptr<projects::Manager> manager, std::string id,
                         Prepare request, Reach reach) {
  static Permits reviews(INT_MAX, 1);
  // Held until the coroutine ends, so that reviews of one project don't overlap.
  const auto place = co_await reviews.take(id);
  const Project project = manager->installation()->registry.get(id);
  if (project.state != records::State::running)
    throw named_error("start_to_review", " its migration compatibility");
  find_tools(manager->installation()->runtime.path);  // which the move will need
  check_request(request);
  const Json baseline = co_await blocking([&] { return read_baseline(*manager->installation()); });
  const Destination to = co_await reach();
  const HostedSettings hosted = co_await read_settings(to, request.selection);
  const Target target = co_await inspect(to, hosted);

  const Database local = local_database(*manager->installation(), co_await manager->internal_connections(id));
  const Reader source = co_await Reader::open(local);
  Plan plan = {.source_id = id,
               .source_revision = project.configuration_revision,
               .selection = request.selection,
               .inventory = {},
               .target = target,
               .blockers = {},
               .warnings = {}};
  // References into the plan: what the checks complete or count lands there directly. Not to be
  // used once the plan has been moved into the run.
  Selection& selection = plan.selection;
  Inventory& inventory = plan.inventory;
  Facts facts = {.by_account = to.by_account};
  // Has a name because a coroutine lambda finds its captures through the lambda object, which must
  // outlive the awaited task.
  const auto look = [&]() -> Task<> {
    inventory = co_await take_inventory(source);
    // check_selection() counts anew for the chosen buckets, so the total is kept first: of 500
    // files, `inventory.files` may then say 120.
    facts.all_files = inventory.files;
    // `complete` has the tables that foreign keys call for, too, and serves the rehearsal; the
    // plan keeps the user's choice with its partitions.
    const Selection complete = co_await check_selection(source, selection, inventory);
    co_await check_managed_schemas(source, baseline, inventory);
    {
      const Reader destination = co_await Reader::open(to.database);
      co_await check_differences(source, destination, inventory);
      facts.database_settings = co_await list_omitted_settings(source, destination);
    }
    co_await check_things(source, selection, inventory);
    // Large databases take longer than a token lasts.
    if (selection.files) co_await check_files(source, co_await reach(), hosted, selection, inventory);
    facts.owners = co_await list_other_owners(source);
    facts.outside_database = co_await list_left_behind(source);

    facts.free_space = free_space(*manager->installation());
    facts.needed_space = co_await blocking([&] { return needed_space(*manager->installation(), id); });
    if (facts.needed_space <= facts.free_space)
      co_await rehearse_import(loops, *manager, local, (co_await reach()).database, complete, facts);
  };
  co_await source.understood(look());
  if (selection.users)
    if (const auto trouble = co_await outcome(check_accounts(local, to.database)))
      facts.accounts = trouble->message();
  Run run;
  run.function_sources = co_await check_functions(*manager, id, selection, facts);
  co_await blocking([&] {
    const secrets::Secrets secrets = manager->installation()->secrets->get(project.credential_ref);
    run.settings_baseline_hash = check_auth(project, secrets, request, hosted.auth, facts);
    check_function_secrets(secrets, selection, facts);
    // With 7 functions here and 2 selected, 5 are left out.
    run.checklist = make_checklist(selection, to.storage.address,
                                   manager->functions(id).list().size() - run.function_sources.size());
  });
  // Needs all the facts, and has to come before the plan is moved and hashed.
  add_findings(facts, plan);
  run.id = records::new_id();
  run.connection_id = request.connection_id;
  run.created_at = run.updated_at = unix_seconds();
  run.status = "prepared";
  run.phase = "review";
  run.plan = std::move(plan);
  run.auth_review = request.auth_review;
  run.function_secret_baseline_hash = hash_baseline(hosted.function_secrets);
  co_await blocking([&] { save(*manager->installation(), run, request.auth_replacements); });
  co_return run;
}

}  // namespace kivo::moves
