/*
 * Creates buckets at the destination, copies the selected files and publishes the buckets.
 * Creating and copying leave checkpoints in the run: an intent is saved before the request and
 * cleared once the outcome is recorded, so that a later run can tell what may have happened. The
 * move is held by reference and must outlive these tasks.
 */
#include "core/migrations/belongings/files.h"

#include <algorithm>
#include <map>

#include "common/async/blocking.h"
#include "common/clock.h"
#include "common/error.h"
#include "core/migrations/run/steps.h"

namespace kivo::migrations {

Task<> create_buckets(Move& move, Storage target, std::vector<Json> buckets) {
  Run& run = move.run;
  for (const Json& bucket : buckets) {
    const std::string id = bucket.at("id");
    if (std::ranges::count(run.buckets_created, id)) continue;
    move.check_stop();
    // Saved before the request. If that fails or the program ends meanwhile, the intent stays and
    // Run::can_resume() refuses, since the bucket may or may not exist.
    run.bucket_intent = id;
    co_await move.save();
    co_await create_bucket(target, bucket);
    run.buckets_created.push_back(id);
    run.bucket_intent.reset();
    co_await move.save();
  }
}

Task<> copy_files(Move& move, Database captured, Storage source) {
  Run& run = move.run;
  if (!run.plan.selection.files) co_return;
  co_await move.begin("files");
  const Reader reader = co_await Reader::open(captured);
  std::map<std::pair<std::string, std::string>, Receipt> arrived;
  for (Receipt& receipt :
       co_await blocking([&] { return read_receipts(*move.manager->installation(), run.id); }))
    arrived[{receipt.bucket, receipt.name}] = receipt;
  const Copying copying = {.folder = move.folder(),
                           .stage = move.stage(),
                           .check_stop = move.check_stop,
                           .announce = [&](const Receipt& receipt) {
                             run.upload_intent = receipt;
                             save_run(*move.manager->installation(), run);
                           }};
  Storage target;
  std::uint64_t renewed = 0;
  for (const Object& object : co_await read_objects(reader)) {
    if (!run.plan.selection.includes_bucket(object.bucket)) continue;
    move.check_stop();
    // Zero makes the first file open the destination. Later files share it for ten minutes: opened
    // at 1000, it still serves at 1600 and is replaced at 1601, between two files and not within
    // one.
    if (unix_seconds() > renewed + 600) {
      const Destination destination = co_await move.reach();
      target = co_await move.promptly(open_storage(destination, run.plan.inventory.user_owned_files > 0));
      target.line = https::open_line();
      renewed = unix_seconds();
    }
    if (const auto known = arrived.find({object.bucket, object.name}); known != arrived.end()) {
      co_await move.promptly(verify_file(target, object, known->second));
      if (run.upload_intent == known->second) run.upload_intent.reset();  // we ended before saying so
      continue;
    }
    // One whose end was never seen may have arrived all the same.
    std::optional<Receipt> receipt;
    const auto copy = [&]() -> Task<> {
      // Read anew on each call, as an earlier attempt may have announced an upload and then
      // failed. If read_back() finds the file, it is only verified against the announced receipt;
      // otherwise it is copied.
      receipt = run.upload_intent;
      if (receipt && (receipt->bucket != object.bucket || receipt->name != object.name))
        throw Error("Upload checkpoint does not match capture");
      if (receipt && co_await read_back(target, object))
        co_await verify_file(target, object, *receipt);
      else
        receipt = co_await copy_file(source, target, object, copying);
    };
    co_await move.promptly(take_step(copy, []() -> Task<bool> { co_return false; }));
    // The receipt goes first. Should the program end before the save below, the next run finds
    // both receipt and intent, verifies the file and drops the intent.
    co_await blocking([&] { add_receipt(*move.manager->installation(), run.id, *receipt); });
    run.upload_intent.reset();  // not before, or the file would be sent again
    co_await move.save();
  }
  run.note_verified("Every selected Storage file downloaded and SHA-256 verified");
}

Task<> publish_buckets(Move& move, std::vector<Json> buckets) {
  if (!move.run.plan.selection.buckets) co_return;
  co_await move.begin("publishing_buckets");
  // No file is stored here, so the key for owners isn't asked for.
  const Storage target = co_await move.promptly(open_storage(co_await move.reach(), false));
  for (const Json& bucket : buckets) co_await move.promptly(publish_bucket(target, bucket));
}

}  // namespace kivo::migrations
