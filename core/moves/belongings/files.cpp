/*
 * Creates the buckets, copies the selected files with several tasks at once, and publishes the
 * buckets at the end. The tasks share one Copies: they take files from its queue, use the same
 * target access and stop after the first failure. Receipts on disk let a later attempt verify what
 * has arrived instead of sending it again. An announced receipt means that a file may be there, an
 * added one that its copy was seen to end.
 */
#include "core/moves/belongings/files.h"

#include <algorithm>
#include <atomic>
#include <boost/asio/experimental/awaitable_operators.hpp>
#include <deque>
#include <map>

#include "common/async/blocking.h"
#include "common/async/lock.h"
#include "common/async/outcome.h"
#include "common/clock.h"
#include "common/error.h"
#include "core/moves/run/steps.h"

namespace kivo::moves {
namespace {

// Each file waits most of the time for the other side.
constexpr int at_a_time = 6;

using Receipts = std::map<std::pair<std::string, std::string>, Receipt>;

// Where a file has several receipts, the last in the list counts.
Receipts by_name(const std::vector<Receipt>& list) {
  Receipts receipts;
  for (const Receipt& receipt : list) receipts[{receipt.bucket, receipt.name}] = receipt;
  return receipts;
}

// Files that several tasks of one thread take in turn. After a failure each task ends where it can.
struct Copies {
  Move& move;
  const Storage source;
  std::deque<Object> left = {};
  Receipts arrived = {}, announced = {};
  // Goes down as tasks end, so that the last one knows it is alone.
  int tasks = at_a_time;

  Storage target = {};
  std::uint64_t renewed = 0;
  ReadWriteLock renewal = {};

  std::optional<Error> failure = {};  // the first
  std::atomic<bool> failed = false;   // for other threads

  void check_stop() const;
  Task<Storage> reach_target();
  Task<> copy(const Object& object, Storage to);
  Task<> take_turns();
};

void Copies::check_stop() const {
  if (failed) throw Error("Another file couldn't be copied");
  move.check_stop();
}

// Opening the target waits for the network, so the lock keeps other tasks from opening it too;
// they find it renewed when their turn comes. With renewed at 1000, the access is used until 1600
// and opened anew from 1601. The caller gets a copy, to which it can give its own line.
Task<Storage> Copies::reach_target() {
  const auto turn = co_await renewal.write();
  if (unix_seconds() > renewed + 600) {
    const Destination destination = co_await move.reach();
    target = co_await move.promptly(open_storage(destination, move.run.plan.inventory.user_owned_files > 0));
    renewed = unix_seconds();
  }
  co_return target;
}

Task<> Copies::copy(const Object& object, Storage to) {
  installation::Installation& installation = *move.manager->installation();
  const auto name = std::pair(object.bucket, object.name);
  const auto unsure = []() -> Task<bool> { co_return false; };  // each attempt has a look itself
  if (const auto known = arrived.find(name); known != arrived.end()) {
    co_await move.promptly(take_step([&] { return verify_file(to, object, known->second); }, unsure));
    co_return;
  }
  // One whose end was never seen may have arrived all the same.
  std::optional<Receipt> receipt;
  if (const auto sent = announced.find(name); sent != announced.end()) receipt = sent->second;
  const Copying copying = {.folder = move.folder(),
                           .stage = move.stage(),
                           .check_stop = [this] { check_stop(); },
                           .announce =
                               [&](const Receipt& about) {
                                 announce(installation, move.run.id, about);
                                 receipt = about;
                               }};
  // Decides anew on each try. If an announced file is there, it only has to match its receipt;
  // otherwise it is copied, and announce sets the receipt before anything is sent.
  const auto attempt = [&]() -> Task<> {
    if (receipt && co_await read_back(to, object))
      co_await verify_file(to, object, *receipt);
    else
      receipt = co_await copy_file(source, to, object, copying);
  };
  const auto trouble = co_await outcome(move.promptly(take_step(attempt, unsure)));
  // Kept after a failure too, because the file may return to the queue and the next task must know
  // that it could have arrived.
  if (receipt) announced[name] = *receipt;
  if (trouble) check_stop();  // which says so if that was the reason
  if (trouble) throw Error(trouble->message() + ": " + object.bucket + "/" + object.name, trouble->code());
  co_await blocking([&] { add_receipt(installation, move.run.id, *receipt); });
}

Task<> Copies::take_turns() {
  const https::Line line = https::open_line();
  int in_vain = 0;  // files in a row, while no other task is left
  const auto copy_one = [&](const Object& object) -> Task<> {
    check_stop();
    Storage to = co_await reach_target();
    to.line = line;
    co_await copy(object, std::move(to));
  };
  while (!failed && !left.empty()) {
    const Object object = std::move(left.front());
    left.pop_front();
    const bool alone = tasks == 1;
    const auto trouble = co_await outcome(copy_one(object));
    if (!trouble) {
      in_vain = 0;
      continue;
    }
    // An unanswered file goes back into the queue, and the task ends if others are left. Six tasks
    // can shrink to one this way; that one goes on until two files in a row get no answer while it
    // is alone. Other errors end the copying at once.
    if (trouble->code() != "unanswered" || (alone && ++in_vain == 2)) throw *trouble;
    left.push_back(object);  // the platform may take more from fewer, or later
    if (tasks > 1) break;
  }
  tasks--;
}

// Splits off one task at a time, so 6 becomes 1 and 5, and so on. With &&, an exception in one
// task would cancel the others, so the first failure is stored in copies instead and copy_files
// throws it once all have ended.
Task<> side_by_side(int count, Copies& copies) {
  using namespace boost::asio::experimental::awaitable_operators;
  if (count > 1) {
    co_await (side_by_side(1, copies) && side_by_side(count - 1, copies));
    co_return;
  }
  const auto trouble = co_await outcome(copies.take_turns());
  if (!trouble || copies.failed) co_return;
  copies.failure = trouble;
  copies.failed = true;
}

}  // namespace

Task<> create_buckets(Move& move, Storage target, std::vector<Json> buckets) {
  Run& run = move.run;
  for (const Json& bucket : buckets) {
    const std::string id = bucket.at("id");
    if (std::ranges::count(run.buckets_created, id)) continue;
    move.check_stop();
    // Saved before the request, so that a run that breaks off in between still names the bucket
    // that may exist.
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
  Copies copies = {.move = move, .source = std::move(source)};
  {
    // The block closes the reader before the copying starts.
    const Reader reader = co_await Reader::open(captured);
    co_await read_objects(reader, [&](Object object) {
      if (run.plan.selection.includes_bucket(object.bucket)) copies.left.push_back(std::move(object));
    });
  }
  co_await blocking([&] {
    copies.arrived = by_name(read_receipts(*move.manager->installation(), run.id));
    copies.announced = by_name(read_announced(*move.manager->installation(), run.id));
    // Takes the place of an announced receipt for the same file.
    if (const auto& sent = run.upload_intent) copies.announced[{sent->bucket, sent->name}] = *sent;
  });
  co_await side_by_side(at_a_time, copies);
  if (copies.failure) throw *copies.failure;
  run.note_verified("Every selected Storage file downloaded and SHA-256 verified");
}

Task<> publish_buckets(Move& move, std::vector<Json> buckets) {
  if (!move.run.plan.selection.buckets) co_return;
  co_await move.begin("publishing_buckets");
  const Storage target = co_await move.promptly(open_storage(co_await move.reach(), false));
  for (const Json& bucket : buckets) co_await move.promptly(publish_bucket(target, bucket));
}

}  // namespace kivo::moves
