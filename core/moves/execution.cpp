/*
 * Carries out a reviewed move under a file lock that one run holds at a time. execute waits for
 * the lock, reads the stored run again and hands it to attempt, which captures the source into one
 * encrypted file and then transfers from that file through a worker. What a later attempt has to
 * know stands in move.run and is saved along the way: source_was_running, source_resumed and
 * captured_at. Once captured_at is saved, later attempts reuse the file and don't stop the source
 * again. release_source changes the same record, so it takes the same lock.
 */
#include "core/moves/execution.h"

#include <fcntl.h>

#include <boost/asio/this_coro.hpp>

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/async/signal.h"
#include "common/clock.h"
#include "common/crypto.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/print.h"
#include "core/backups/backups.h"
#include "core/moves/belongings/functions.h"
#include "core/moves/database/tools.h"
#include "core/moves/inspection/inventory.h"
#include "core/moves/transfer.h"

namespace kivo::moves {
namespace fs = std::filesystem;
using namespace std::chrono_literals;
namespace {

// One move at a time, whoever carries it out. Nothing while another holds it.
Fd lock_moves(Manager& manager) {
  const fs::path folder = manager.installation()->administration() / "migrations";
  files::private_dir(folder);
  Fd lock = files::private_file(folder / "execution.lock");
  // Doesn't wait: an empty Fd tells the caller that the lock is taken. execute then tries again,
  // release_source refuses.
  return files::try_lock(lock) ? std::move(lock) : Fd();
}

// --------------------------------------------------------------------------------------------- Capture

Task<> check_both_sides(Move& move) {
  // Runs while the source is still up, so a move that no longer fits its plan fails before
  // anything is stopped. Local checks come first, then the source's database, then the hosted
  // project.
  const Plan& plan = move.run.plan;
  co_await move.begin("revalidating");
  const records::Project project = move.manager->installation()->registry.get(plan.source_id);
  co_await check_function_sources(*move.manager, project.id, move.run, "; prepare a new review");
  if (project.state != records::State::running) throw named_error("start_to_capture");
  co_await move.begin("source_revalidation");
  const Reader reader = co_await Reader::open(
      local_database(*move.manager->installation(), co_await move.manager->internal_connections(project.id)));
  const Inventory inventory = co_await move.promptly(take_inventory(reader));
  co_await move.begin("destination_revalidation");
  const Destination destination = co_await move.reach();
  // A connection could lead to another project than the one reviewed, so its ref is compared
  // before anything is read there.
  if (destination.connection.project_ref != plan.target.project_ref)
    throw Error("Destination identity changed");
  const HostedSettings settings = co_await move.promptly(read_settings(destination, plan.selection));
  const Target target = co_await move.promptly(inspect(destination, settings));
  check_unchanged(plan, project.configuration_revision, inventory.fingerprint, target);
}

Task<> restart_source(Move& move) {
  // The flag follows the start: if the start throws, source_resumed stays false and the next
  // attempt tries again.
  co_await move.manager->start(move.run.plan.source_id);
  move.run.source_resumed = true;
  co_await move.save();
}

// Stops the project. If it ran, it's started again whatever becomes of the capture.
Task<> capture(Move& move, fs::path file) {
  // Free space must exceed the need: with 5 GB needed and exactly 5 GB free, this refuses. Nothing
  // has been stopped or stored by then.
  if (co_await blocking([&] {
        return needed_space(*move.manager->installation(), move.run.plan.source_id) >=
               free_space(*move.manager->installation());
      }))
    throw named_error("staging_space", "; free disk space before resuming");
  co_await check_both_sides(move);
  const std::string passphrase = crypto::to_base64url(crypto::random_bytes(32)),
                    source = move.run.plan.source_id;
  // Stored under the run's id before any archive exists, because open_capture reads it back from
  // there, perhaps in a later process. The other way round, a kill in between could leave an
  // archive without its key.
  co_await blocking([&] { move.manager->installation()->secrets->put_text(move.run.id, passphrase); });
  co_await move.begin("capturing");
  std::optional<Error> failure;
  try {
    const auto turn = co_await move.manager->turn(source);  // nobody starts it in between
    // Read again under the turn, since the state may have changed after check_both_sides. It's
    // saved before the stop, so the record knows that the project ran before it goes down.
    move.run.source_was_running =
        move.manager->installation()->registry.get(source).state == records::State::running;
    co_await move.save();
    co_await move.manager->stop(turn);
    const fs::path unfinished = move.stage() / "capture.age";  // which goes if we're killed meanwhile
    Fd output = co_await blocking([&] { return files::private_file(unfinished); });
    co_await backups::export_project(turn, move.manager, passphrase, std::move(output),
                                     [](const std::string&) {});
    // The final name appears only once the archive is whole. A rename doesn't copy, so stage and
    // folder have to be on one filesystem.
    co_await blocking([&] { fs::rename(unfinished, file); });
    // Set after the rename, so a record with captured_at has its file. A kill between the rename
    // and the save leaves a file without it, which attempt answers with capture_interrupted.
    move.run.captured_at = unix_seconds();
    co_await move.save();
  } catch (const std::exception&) {
    // Kept for later, as a handler can't co_await and the source may have to be started first.
    failure = Error::current();
    std::error_code ignored;
    // File and captured_at go together, also where only the last save failed. A file left here
    // would make the next attempt refuse.
    fs::remove(file, ignored);
    move.run.captured_at.reset();
  }
  // Nothing to restart if the project was stopped before, or if the capture succeeded and the plan
  // keeps it stopped. A failed capture restarts a project that ran even when the plan would keep
  // it stopped. The turn has ended with the try block by now.
  if (!move.run.source_was_running || (!failure && move.run.plan.selection.keep_source_stopped)) {
    if (failure) throw *failure;
    co_return;
  }
  // Held as a value so that the capture's own failure is the one reported when both go wrong.
  const auto trouble = co_await outcome(restart_source(move));
  if (failure) throw *failure;
  // The capture remains valid here: captured_at is saved, so the next attempt only starts the
  // source and goes on.
  if (trouble)
    within(sentence_of("captured_but_stopped") + ". Restart it before resuming", [&] { throw *trouble; });
}

// -------------------------------------------------------------------------------------------- Snapshot

Task<std::string> open_capture(Move& move, std::shared_ptr<Manager> worker, fs::path capture) {
  // The passphrase has to be the one that capture stored, while the database password is made anew
  // each time the capture is opened.
  backups::RestoreRequest request = {.organization_id = {},
                                     .name = "Migration snapshot",
                                     .passphrase = co_await blocking([&] {
                                       return move.manager->installation()->secrets->get_text(move.run.id);
                                     }),
                                     .database_password = crypto::to_base64url(crypto::random_bytes(32)),
                                     .snapshot = true};
  // O_NOFOLLOW refuses a symbolic link in place of the archive, and O_CLOEXEC keeps the descriptor
  // from programs started meanwhile.
  Fd archive(::open(capture.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
  if (!archive) throw Error::system("cannot open " + capture.string());
  std::string captured;
  try {
    captured = (co_await backups::restore_project(worker, std::move(request), std::move(archive),
                                                  [](const std::string&) {}))
                   .id;
  } catch (const std::exception&) {
    throw Error::because("Cannot open captured migration source");
  }
  co_await worker->start(captured);
  co_return captured;
}

// The id that open_capture gives belongs to the worker's manager, not to move.manager, so both are
// handed on together.
Task<> transfer_captured(Move& move, std::shared_ptr<Manager> worker, fs::path capture) {
  const std::string captured = co_await move.promptly(open_capture(move, worker, capture));
  co_await move.begin("inspecting_capture");
  co_await transfer(move, worker, captured);
}

// ------------------------------------------------------------------------------------------------- Run

Task<> attempt(Loops& loops, Move& move) {
  // Lies outside the stage, which is emptied at the start of each attempt, so that a finished
  // capture survives for the next one.
  const fs::path file = move.folder() / "capture.age";
  find_tools(move.manager->installation()->runtime.path);
  co_await blocking([&] {
    fs::remove_all(move.stage());
    files::private_dir(move.stage());
  });
  // Without captured_at, an existing file stops the attempt: capturing again would put a new
  // passphrase under the run's id, and the old archive could no longer be opened. With
  // captured_at, the file is reused, and the source is started if an earlier attempt couldn't do
  // so.
  if (!move.run.captured_at) {
    if (fs::exists(file))
      throw named_error("capture_interrupted",
                        ". Preserve or remove it through migration history and prepare a new review; its key "
                        "will not be replaced.");
    co_await capture(move, file);
  } else if (move.run.source_was_running && !move.run.source_resumed &&
             !move.run.plan.selection.keep_source_stopped) {
    if (const auto trouble = co_await outcome(restart_source(move)))
      within(sentence_of("start_to_resume") + " migration", [&] { throw *trouble; });
  }
  co_await move.begin("opening_capture");
  co_await with_worker(loops, *move.manager, [&](std::shared_ptr<Manager> worker) {
    return transfer_captured(move, std::move(worker), file);
  });
}

// What people are told: the outermost message, and what the database said.
std::string told(const Error& error) {
  // The first matching inner message is appended: "Copy failed" caused by "Migration database
  // refused" becomes "Copy failed: Migration database refused". An outermost message that matches
  // isn't repeated.
  for (const std::string& message : error.chain())
    if (message.starts_with("Migration database ") && message != error.message())
      return error.message() + ": " + message;
  return error.message();
}

}  // namespace

Task<Run> execute(Loops& loops, Move move) {
  Fd lock;  // which release_source holds until the source runs
  // Polled rather than waited for, so that a stop can end the waiting. The record is untouched
  // until then.
  while (!(lock = co_await blocking([&] { return lock_moves(*move.manager); }))) {
    move.check_stop();
    co_await sleep_for(50ms);
  }
  Run& run = move.run;
  const std::string reviewed = run.review_hash;
  run = co_await blocking(
      [&] { return read_run(*move.manager->installation(), run.id); });  // another attempt may have ended
  // The stored run must carry the hash that the caller came with, and its contents must still give
  // that hash. Either one differing means that something else was reviewed.
  if (run.review_hash != reviewed || run.review_hash != hash_review(run)) throw named_error("review_changed");
  if (run.status != "prepared" && !run.can_resume())
    throw Error(
        "This phase cannot be replayed safely. Inspect the partial destination and prepare a new run with an "
        "empty project.");
  if (!run.plan.blockers.empty()) throw Error("Resolve preflight blockers first");
  move.check_stop();
  // From here on the record says "running" until one of the three endings below replaces it.
  run.status = "running";
  run.error.reset();
  co_await move.save();

  auto failure = co_await outcome(attempt(loops, move));
  // Aborted or not, the record says how it ended.
  co_await boost::asio::this_coro::throw_if_cancelled(false);
  // For instance, a stop may show up first as a broken connection. check_stop then throws
  // "cancelled", which replaces that error, and the run ends as cancelled instead of failed.
  if (failure) {  // whatever broke off when the move was to stop did so because of that
    try {
      move.check_stop();
    } catch (const Error& stop) {
      if (stop.code() == "cancelled") failure = stop;
    }
  }
  // On failure the phase isn't touched, so it still names the step that was reached.
  run.status = !failure ? "complete" : failure->code() == "cancelled" ? "cancelled" : "failed";
  if (failure)
    run.error = told(*failure);
  else
    run.phase = "verified";
  run.updated_at = unix_seconds();
  co_await blocking([&] {
    std::error_code trouble;  // the next start tries again
    fs::remove_all(move.stage(), trouble);
  });
  co_await move.save();  // last: the disk may have been full
  co_return run;
}

Leftovers recover(Manager& manager) {
  recover_runs(*manager.installation());
  return find_leftovers(manager);
}

Task<Run> release_source(std::shared_ptr<Manager> manager, std::string id) {
  // Held to the end, so that no move saves the same record between the reading and the saving
  // here.
  const Fd lock = co_await blocking([&] { return lock_moves(*manager); });
  if (!lock) throw named_error("wait_for_move", " before restarting the source");
  Run run = co_await blocking([&] { return read_run(*manager->installation(), id); });
  if (!run.captured_at || !run.plan.selection.keep_source_stopped)
    throw Error("This migration did not retain a stopped source");
  // A second call changes nothing and gives the record as it is. If the start below throws, the
  // flag stays unset and the call can be repeated.
  if (run.source_resumed) co_return run;
  co_await manager->start(run.plan.source_id);
  run.source_resumed = true;
  run.updated_at = unix_seconds();
  co_await blocking([&] { save_run(*manager->installation(), run); });
  co_return run;
}

}  // namespace kivo::moves
