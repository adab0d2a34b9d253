#include "core/moves/review/review.h"

#include <algorithm>

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/async/watched.h"
#include "common/clock.h"
#include "common/error.h"
#include "common/files.h"
#include "common/utf8.h"
#include "core/functions/source.h"
#include "core/moves/belongings/functions.h"
#include "core/moves/belongings/storage.h"
#include "core/moves/database/tools.h"
#include "core/moves/inspection/accounts.h"
#include "core/moves/inspection/inventory.h"
#include "core/moves/rehearsal/rehearsal.h"
#include "core/moves/review/checks.h"
#include "core/moves/review/differences.h"
#include "core/moves/review/selection.h"
#include "core/moves/run/worker.h"
#include "core/records/rules.h"

namespace kivo::moves {
namespace fs = std::filesystem;
namespace {

using records::Project;

void check_request(const Prepare& request) {
  const auto& [connection, selection, review, replacements] = request;
  if (review.copy_smtp != selection.smtp || review.providers != selection.oauth_providers)
    throw Error("Auth review does not match selected settings");
  if (review.copy_email_policy != selection.auth_settings)
    throw Error("Email policy review does not match selected settings");
}

// ------------------------------------------------------------------------------------------- Space

void note_space(std::uint64_t needed, std::uint64_t available, Plan& plan) {
  constexpr std::uint64_t mib = 1 << 20;
  const std::string amount = std::to_string(needed / mib) + " MiB ";
  if (available < needed)
    plan.blockers.push_back({"disk_space",
                             "At least " + amount + "of local staging space is required; " +
                                 std::to_string(available / mib) + " MiB is available.",
                             {}});
  else
    plan.warnings.push_back({"capture_space",
                             "Allow approximately " + amount +
                                 "for an encrypted capture, isolated database and temporary export. Remove "
                                 "the retained capture through migration history when finished.",
                             {}});
}

// ----------------------------------------------------------------------------------------- Rehearsal

// Gives what the move needs of the disk: `needed`, or more. Databases keep long texts in less than a
// hundredth of their length, so that only shows on the way. Beyond `needed`, it may take half of the room.
Task<std::uint64_t> rehearse_import(Loops& loops, projects::Manager& manager, Database source,
                                    Database destination, std::uint64_t needed, Plan& plan) {
  Installation& installation = *manager.installation();
  const std::uint64_t room = free_space(installation);
  std::uint64_t taken = 0;
  std::optional<Rehearsal> rehearsal;
  const auto trouble =
      co_await outcome(with_worker(loops, manager, [&](std::shared_ptr<projects::Manager> worker) -> Task<> {
        const fs::path stage = worker->installation()->registry.data_directory() / "stage";
        files::private_dir(stage);
        const Import import = {
            .tools = find_tools(installation.runtime.path), .stage = stage, .source = source};
        const Checkpoint may_go_on = [&]() -> Task<> {
          if (manager.closing()) throw Error("Application is shutting down");
          taken = std::max(taken, room - std::min(room, free_space(installation)));
          if (taken > std::max(needed, room / 2))
            throw Error("The rehearsal takes too much of the disk", "disk_space");
          co_return;
        };
        co_await watched(may_go_on, store(rehearse(worker, import, plan.selection, destination), rehearsal));
      }));
  if (trouble && trouble->code() == "disk_space") co_return needed + std::max(room, 2 * taken);
  if (trouble) throw *trouble;
  shorten(rehearsal->refused);
  if (!rehearsal->refused.empty())
    plan.blockers.push_back(
        {"refused_objects",
         "The hosted database would refuse these parts of the project, as a rehearsal of the move has shown.",
         rehearsal->refused});
  shorten(rehearsal->reworded);
  if (rehearsal->refused.empty() && !rehearsal->reworded.empty())
    plan.warnings.push_back({"reworded_definitions",
                             "PostgreSQL will write these definitions otherwise in the hosted project, or "
                             "name them otherwise. They mean the same.",
                             rehearsal->reworded});
  if (!rehearsal->rights.refused.empty())
    plan.warnings.push_back({"platform_rights",
                             "These rights on the platform's own tables stay behind, as the hosted project's "
                             "owner may not change them.",
                             rehearsal->rights.refused});
  co_return std::max(needed, taken + needed / 3);  // the move has its capture besides
}

// ---------------------------------------------------------------------------------------- Contents

Json read_baseline(Installation& installation) {
  const fs::path file = hosted::folder(installation) / "managed-schema.json";
  const auto text = files::read_if_present(file, 4 << 20);
  const Json baseline = text ? json::parse(*text) : Json();
  if (!baseline.is_object() || baseline.empty())
    throw Error("Managed schema baseline is not qualified; write it to " + file.string());
  return baseline;
}

Task<> check_transfer(const Reader& source, const Destination& destination, const HostedSettings& hosted,
                      const Selection& selection, Inventory& inventory) {
  bool owner_checked = false;
  for (const Object& object : co_await read_objects(source)) {
    if (!selection.includes_bucket(object.bucket)) continue;
    try {
      check_object(object);
    } catch (const Error& error) {
      inventory.unsupported.push_back("Storage object " + object.bucket + "/" + object.name +
                                      " cannot be copied: " + error.message());
    }
    if (hosted.largest_file && object.size > *hosted.largest_file)
      inventory.unsupported.push_back("Storage object " + object.bucket + "/" + object.name +
                                      " exceeds destination transfer limit");
    if (owner_checked || object.owner_id.value_or("").empty()) continue;
    owner_checked = true;  // one stands for all
    try {
      const Storage storage = co_await open_storage(destination, true);
      co_await check_owner(storage, *object.owner_id);
    } catch (const Error& error) {
      inventory.unsupported.push_back("File owners cannot be preserved with this destination connection: " +
                                      error.message());
    }
  }
}

Task<> check_accounts(Database ours, Database theirs) {
  const Reader source = co_await Reader::open(std::move(ours)),
               destination = co_await Reader::open(std::move(theirs));
  if (co_await count_unsupported_factors(source) > 0)
    throw Error(
        "Only compatible plaintext TOTP factors can be migrated; encrypted factors, phone MFA and passkeys "
        "need an adapter");
  for (const char* table : {"users", "identities", "mfa_factors"})
    co_await match_account_table(source, destination, table);
}

// ---------------------------------------------------------------------------------------- Settings

// Gives the digest of the destination's settings that would change.
std::string check_auth(const Project& project, secrets::Secrets secrets, const Prepare& request,
                       const Json& destination, Plan& plan) {
  records::AuthConfig config = project.auth;
  if (request.auth_replacements) apply(*request.auth_replacements, request.auth_review, config, secrets);
  Json selected = Json::object();
  try {
    const Json patch = make_auth_patch(config, secrets, request.auth_review, destination);
    for (const auto& [name, value] : patch.items()) selected[name] = destination.at(name);
  } catch (const Error& error) {
    plan.blockers.push_back({"auth_settings", error.message(), {}});
  }
  return hash_baseline(selected);
}

void check_function_secrets(const secrets::Secrets& secrets, Plan& plan) {
  for (const std::string& name : plan.selection.function_secrets) {
    const auto secret = secrets.functions.find(name);
    if (secret == secrets.functions.end()) throw Error("Selected function secret is unavailable");
    records::validate_function_secret(name, secret->second);
    const std::string value = lower_case(secret->second);
    const auto holds = [&](const char* address) { return value.find(address) != value.npos; };
    const std::string own[] = {secrets.service_key, secrets.anon_key, secrets.password};
    if (holds("localhost") || holds("127.0.0.1") || holds("[::1]") || std::ranges::count(own, secret->second))
      plan.blockers.push_back({"local_function_secret_" + name,
                               "This custom secret points to the local project. Skip copying it and set its "
                               "hosted replacement in the destination Dashboard.",
                               {name}});
  }
}

// Gives the hash of each selected function, so that no other version is taken along.
std::map<std::string, std::string> check_functions(const functions::Tree& tree, Plan& plan) {
  std::map<std::string, std::string> hashes;
  for (const std::string& name : plan.selection.functions) {
    const Json function = tree.get(name);
    if (!hashes.emplace(name, functions::source_hash(function)).second) continue;
    try {
      check_function(name, function);
    } catch (const Error& error) {
      plan.blockers.push_back({"unsupported_function_" + name,
                               "The hosted platform won't take this function: " + error.message(),
                               {name}});
    }
  }
  return hashes;
}

std::vector<std::string> make_checklist(const Plan& plan, const std::string& address,
                                        std::size_t omitted_functions) {
  std::vector<std::string> list = {
      ("Switch application Voveraze URL and public key only after testing the hosted copy. Update "
       "server-side credentials separately."),
      ("Test anonymous and signed-in RLS permissions, fresh login, and private/public file access with your "
       "application."),
      ("Configure domains, DNS, network restrictions, backups, billing and external integrations in the "
       "hosted project."),
      ("Check the destination plan's total database, Storage and function quotas before cutover; per-file "
       "checks do not reserve account capacity."),
      "SMTP credentials do not verify sender domains or prove delivery. Test an email to a chosen recipient.",
      ("Local gateway CORS settings, Studio snippets, administration accounts and backup history are not "
       "transferred."),
      "The local project remains independent. Writes made after capture are not synchronized."};
  if (plan.selection.data_tables)
    list.push_back(
        "Only selected table rows were copied. Materialized views are created without data; refresh them "
        "after reviewing the hosted subset. Sequence counters retain captured values to prevent ID reuse.");
  if (omitted_functions > 0)
    list.push_back("Redeploy " + std::to_string(omitted_functions) +
                   " omitted Edge Functions and review their custom secrets, local URLs and hosted runtime "
                   "dependencies.");
  if (!plan.selection.functions.empty())
    list.push_back(
        "Test deployed Edge Functions, dependencies, JWT behavior, resource limits and external integrations "
        "before application cutover.");
  const std::string callback = address + "/auth/v1/callback";
  for (const std::string& provider : plan.selection.oauth_providers)
    list.push_back("Register " + callback + " with " + provider +
                   ", then test the provider in Voveraze. Copied providers are enabled.");
  return list;
}

// What a move leaves out of the database and all around it
struct LeftBehind {
  std::vector<std::string> settings, owners, outside;
};

void add_warnings(Plan& plan, std::uint64_t all_files, bool by_account, LeftBehind left) {
  const Selection& chosen = plan.selection;
  const auto warn = [&](const char* code, const char* message, std::vector<std::string> objects = {}) {
    plan.warnings.push_back({code, message, std::move(objects)});
  };
  if (chosen.application_data && all_files > plan.inventory.files &&
      std::ranges::none_of(plan.warnings, [](const Finding& known) { return known.code == "missing_files"; }))
    warn("missing_files",
         "Application rows may refer to omitted files or buckets through URLs or paths that are not database "
         "foreign keys. Review those references before cutover.");
  if (chosen.files && by_account)
    warn("oauth_storage_limit",
         "Voveraze does not expose the global Storage file-size limit to OAuth integrations. Check the "
         "destination limit in its Dashboard before starting; Storage will reject files above it during "
         "transfer.");
  if (chosen.files && plan.inventory.files > 0)
    warn("file_times",
         "Files are created anew in the hosted project, so their times are those of the move. Where your "
         "application goes by them, keep them in a table.");
  const auto warn_of = [&](std::vector<std::string> objects, const char* code, const char* message) {
    shorten(objects);
    if (!objects.empty()) warn(code, message, std::move(objects));
  };
  warn_of(std::move(left.settings), "database_settings",
          "Settings of roles and of the database stay behind. Where your application relies on one of these, "
          "make it in the hosted project by hand.");
  warn_of(std::move(left.owners), "other_owners",
          "All that arrives belongs to postgres. Where your application relies on one of these owners, run "
          "the statement in the hosted project.");
  warn_of(std::move(left.outside), "outside_database",
          "Only the database postgres moves, with the settings that lie in it. What else your application "
          "relies on has to be brought there by hand.");
}

// Sees to it that nothing of a review that failed stays in the secret store.
void save(Installation& installation, Run& run, const std::optional<AuthReplacements>& replacements) {
  if (replacements && (replacements->smtp || !replacements->providers.empty())) {
    const std::string text = record::to_text(*replacements);
    if (text.size() >= 48'000) throw Error("Replacement settings exceed 48 KB");
    run.replacement_settings_ref = records::new_id();
    installation.secrets->put_migration_passphrase(*run.replacement_settings_ref, text);
  }
  run.review_hash = hash_review(run);
  try {
    save_run(installation, run);
  } catch (...) {
    const auto failure = std::current_exception();
    try {
      if (run.replacement_settings_ref)
        installation.secrets->remove_migration_passphrase(*run.replacement_settings_ref);
    } catch (...) {  // the first failure is the one to tell
    }
    std::rethrow_exception(failure);
  }
}

}  // namespace

Task<Run> prepare_review(Loops& loops, std::shared_ptr<projects::Manager> manager, std::string id,
                         Prepare request, Reach reach) {
  const Project project = manager->installation()->registry.get(id);
  if (project.state != records::State::running)
    throw Error("Start the local project to inspect its migration compatibility");
  find_tools(manager->installation()->runtime.path);  // which the move will need
  check_request(request);
  const Json baseline = co_await blocking([&] { return read_baseline(*manager->installation()); });
  const Destination to = co_await reach();
  const HostedSettings hosted = co_await read_settings(to, request.selection);
  const Target target = co_await inspect(to, hosted);

  const Database local = local_database(co_await manager->internal_connections(id));
  const Reader source = co_await Reader::open(local);
  Inventory inventory = co_await take_inventory(source);
  const std::uint64_t all_files = inventory.files;
  Selection selection = request.selection;
  co_await check_selection(source, selection, inventory);
  co_await check_managed_schemas(source, baseline, inventory);
  LeftBehind left;
  {
    const Reader destination = co_await Reader::open(to.database);
    co_await check_differences(source, destination, inventory);
    left.settings = co_await list_omitted_settings(source, destination);
  }
  co_await check_features(source, inventory);
  co_await check_files(source, selection, inventory);
  // Large databases take longer than a token lasts.
  if (selection.files) co_await check_transfer(source, co_await reach(), hosted, selection, inventory);

  Plan plan =
      make_plan(id, project.configuration_revision, std::move(selection), std::move(inventory), target);
  left.owners = co_await list_other_owners(source);
  left.outside = co_await list_left_behind(source);
  add_warnings(plan, all_files, to.by_account, std::move(left));
  const std::uint64_t available = free_space(*manager->installation());
  std::uint64_t needed = co_await blocking([&] { return needed_space(*manager->installation(), id); });
  if (needed <= available)
    needed = co_await rehearse_import(loops, *manager, local, (co_await reach()).database, needed, plan);
  note_space(needed, available, plan);
  if (plan.selection.users) {
    try {
      co_await check_accounts(local, to.database);
    } catch (const Error& error) {
      plan.blockers.push_back({"auth_schema", error.message(), {}});
    }
  }
  Run run;
  co_await blocking([&] {
    const secrets::Secrets secrets = manager->installation()->secrets->get(project.credential_ref);
    const functions::Tree functions = manager->functions(id);
    run.settings_baseline_hash = check_auth(project, secrets, request, hosted.auth, plan);
    run.function_sources = check_functions(functions, plan);
    check_function_secrets(secrets, plan);
    run.checklist =
        make_checklist(plan, to.storage.address, functions.list().size() - run.function_sources.size());
  });
  plan.warnings.push_back(
      {"external_effects",
       "Review SQL functions, triggers and policies for embedded endpoints, credentials and seed-data "
       "assumptions. Automatic inspection cannot prove application readiness.",
       {}});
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
