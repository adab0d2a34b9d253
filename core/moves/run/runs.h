// The record of each move: what was reviewed, how far it got, and what it left to do.
//
// One lies in administration/migrations/ID/run.json of the data directory.
#pragma once

#include <map>

#include "core/installation/installation.h"
#include "core/moves/inspection/plan.h"

namespace kivo::moves {

using installation::Installation;

// Says what a file was when it was copied.
struct Receipt {
  std::string bucket, name;
  std::uint64_t bytes = 0;
  std::string sha256;

  bool operator==(const Receipt&) const = default;
};
BOOST_DESCRIBE_STRUCT(Receipt, (), (bucket, name, bytes, sha256))

struct Run {
  std::string id, connection_id;
  std::uint64_t created_at = 0;  // seconds since 1970
  std::optional<std::uint64_t> captured_at;
  std::uint64_t updated_at = 0;
  std::string status;  // "prepared", "running", "complete", "failed", "cancelled", "interrupted" or "damaged"
  std::string phase;
  std::optional<std::string> error;
  Plan plan;
  AuthReview auth_review;
  std::string review_hash;             // of all that was reviewed
  std::string settings_baseline_hash;  // of the destination's settings that would change
  bool database_started = false, database_done = false, customizations_done = false, settings_done = false,
       settings_started = false;
  std::map<std::string, std::string> function_sources;
  std::string function_secret_baseline_hash;
  bool function_secrets_started = false, function_secrets_done = false;
  std::optional<std::string> function_intent;  // what had begun when the record was written last
  std::vector<Json> deployed_functions;
  std::vector<std::string> buckets_created;
  std::optional<std::string> bucket_intent;
  std::vector<Receipt> uploaded;         // always empty: see add_receipt()
  std::optional<Receipt> upload_intent;  // of moves begun before there was announce()
  std::vector<std::string> verified, checklist;
  bool source_was_running = false, source_resumed = false;
  std::optional<std::string> replacement_settings_ref;  // in the secret store

  // Whether it can go on where it stopped, without doing anything twice.
  bool can_resume() const;

  // Adds to `verified` what isn't there yet: an earlier attempt may have come as far.
  void note_verified(std::string what);

  static constexpr record::Rules rules = {.unknown = record::Unknown::ignored};
};
BOOST_DESCRIBE_STRUCT(Run, (),
                      (id, connection_id, created_at, captured_at, updated_at, status, phase, error, plan,
                       auth_review, review_hash, settings_baseline_hash, database_started, database_done,
                       customizations_done, settings_done, settings_started, function_sources,
                       function_secret_baseline_hash, function_secrets_started, function_secrets_done,
                       function_intent, deployed_functions, buckets_created, bucket_intent, uploaded,
                       upload_intent, verified, checklist, source_was_running, source_resumed,
                       replacement_settings_ref))

// With "canResume", as people see it.
Json view(const Run& run);

// Binds together all that was reviewed.
std::string hash_review(const Run& run);

// Of what the destination has before a move changes it, so that nobody else's change is undone.
std::string hash_baseline(const Json& settings);

// Each of the following waits for the disk: call them on the blocking pool.

void save_run(Installation& installation, const Run& run);
Run read_run(Installation& installation, const std::string& id);

// The newest first. Of all projects, it also has those whose record can't be read: nothing but their
// identifiers and times is known, but their copies take room until somebody removes them.
std::vector<Run> list_runs(Installation& installation, const std::string& project = "");
void remove_run(Installation& installation, const std::string& id);
std::filesystem::path run_folder(Installation& installation, const std::string& id);

// What a project's capture takes on this machine, with everything that is made of it meanwhile.
std::uint64_t needed_space(Installation& installation, const std::string& project);
std::uint64_t free_space(Installation& installation);

// Files that are about to be sent, and those that have arrived. There may be very many, so they are kept
// apart and added one by one, by whoever sends one just now.
void announce(Installation& installation, const std::string& run, const Receipt& receipt);
std::vector<Receipt> read_announced(Installation& installation, const std::string& run);
void add_receipt(Installation& installation, const std::string& run, const Receipt& receipt);
std::vector<Receipt> read_receipts(Installation& installation, const std::string& run);
std::size_t count_receipts(Installation& installation, const std::string& run);  // quickly

// After an end of the application: what was under way is marked as interrupted.
void recover_runs(Installation& installation);

}  // namespace kivo::moves
