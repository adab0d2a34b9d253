/*
 * Runs one app's machine for this process and turns its end into an exit status. A detached thread
 * reads the parent's requests and writes them into Control, which the machine looks at between its
 * slices; the same thread ends the process when a slice takes too long. Meanwhile run restores the
 * machine or boots it, and after a failed restore it drops the snapshot and boots once more.
 * GuestHooks passes the machine's news on to the plan's say and report.
 */
#include "runtime/compute/machine/guest.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <memory>
#include <tuple>
#include <utility>

#include "common/error.h"
#include "common/thread.h"
#include "runtime/compute/machine/machine.h"

namespace kivo::compute {
namespace {

namespace fs = std::filesystem;
using std::chrono::seconds;

constexpr seconds ready_time{30};

std::string two_decimals(Clock::duration time) {
  char text[40];
  std::snprintf(text, sizeof text, "%.2f", std::chrono::duration<double>(time).count());
  return text;
}

// Each attempt gets hooks of its own, so the time until ready counts from that attempt and not
// from the start of the process.
class GuestHooks : public Hooks {
 public:
  GuestHooks(const GuestPlan& plan, bool restored) : plan_(plan), restored_(restored) {}

  void on_console(const std::string& line, bool trap) override {
    plan_.say_for_app((trap ? "TRAP " : "") + line);
  }
  void on_ready() override {
    plan_.say(std::string("the app accepts connections: ") + (restored_ ? "restore " : "cold boot ") +
              two_decimals(Clock::now() - start_) + "s");
    if (restored_) remove_snapshot(plan_);  // it serves once
    plan_.report(services::Report::Ready);
  }
  // Shifting by 20 rounds down to whole MiB: 3,500,000 bytes are shown as 3.
  void on_saved(const Saved& saved) override {
    plan_.say("saved a snapshot in " + two_decimals(saved.took) + "s (" +
              std::to_string(saved.file_bytes >> 20) + " MiB, " + std::to_string(saved.raw_bytes >> 20) +
              " MiB raw)");
  }
  void on_save_failed(const std::string& message) override {
    plan_.say("the save failed: " + message + "; sleeping without a snapshot");
  }
  void on_request_during_sleep() override {
    plan_.say("a request came during the sleep; serving");
    plan_.report(services::Report::Awake);
  }
  void on_stage(const std::string& statistics) override { plan_.say("mark " + statistics); }

  // A snapshot that is already gone is no error for fs::remove, so nothing is said then.
  static void remove_snapshot(const GuestPlan& plan) {
    std::error_code error;
    fs::remove(plan.snapshot, error);
    if (error) plan.say("cannot remove the snapshot: " + error.message());
  }

 private:
  const GuestPlan& plan_;
  const bool restored_;
  const Clock::time_point start_ = Clock::now();
};

// What saves that were broken off have left.
void remove_drafts(const fs::path& snapshot) {
  // For a snapshot named "state", whatever lies beside it and starts with "state.tmp-" is removed.
  // A folder that can't be opened yields no entries.
  const std::string start = snapshot.filename().string() + ".tmp-";
  std::error_code ignored;
  for (const auto& entry : fs::directory_iterator(snapshot.parent_path(), ignored))
    if (entry.path().filename().string().starts_with(start)) fs::remove(entry, ignored);
}

// Sleep is set whatever the state was. StayAwake only takes back a sleep that is still wanted: in
// the state running it changes nothing, so the machine doesn't report a request that it had no
// sleep to interrupt for.
void obey(services::Request request, Control& control) {
  std::uint8_t asleep = Control::to_sleep;
  if (request == services::Request::Sleep) control.state = Control::to_sleep;
  if (request == services::Request::StayAwake)
    control.state.compare_exchange_strong(asleep, Control::requested);
}

// Passes on what the parent asks, as long as there is one. A slice that doesn't return can't look at that,
// and takes the whole process with it. What counts is how long it computes: on a busy machine it may have to
// wait for a processor.
void watch(const GuestPlan& plan, Control& control) {
  pollfd asked{plan.control.get(), POLLIN, 0};
  std::clock_t slice = 0;
  for (auto since = Clock::now();;) {
    // Waits 100 ms at most, so the slice is checked about ten times a second even when the parent
    // is silent.
    if (poll(&asked, 1, 100) > 0) {
      services::Request request;
      const ssize_t count = ::read(plan.control.get(), &request, 1);
      if (count > 0) obey(request, control);
      // End of file means that the parent is gone. With a descriptor of -1 poll ignores the entry
      // and merely waits; otherwise the closed pipe would wake it at once, again and again.
      if (count == 0 || (count < 0 && errno != EINTR)) {
        control.stop = true;
        asked.fd = -1;
      }
    }
    const std::clock_t latest = control.slice_began;
    // The start time also identifies the slice. No slice, or another one than last time, starts
    // the measurement by the wall clock anew.
    if (latest == 0 || std::exchange(slice, latest) != latest) {
      since = Clock::now();
      continue;
    }
    const bool ordered = control.stop || control.wants_sleep();
    const std::chrono::milliseconds limit(ordered ? 2500 : 30'000);
    const std::chrono::duration<double> computed(double(std::clock() - slice) / CLOCKS_PER_SEC);
    // Either measure can end it: 2.5 s of computing or 25 s in all once it was told to stop or
    // sleep, else 30 s or 300 s. A slice that got 1 s of processor time within 20 s goes on.
    if (computed < limit && Clock::now() - since < 10 * limit) continue;
    plan.say("the machine doesn't come back from its work; ending it");
    // The machine's thread can't be joined while it is stuck, so the process ends without running
    // destructors. An end that was ordered counts as success.
    _exit(ordered ? 0 : 1);
  }
}

std::string one_line(std::string text) {
  std::replace(text.begin(), text.end(), '\n', ' ');
  return text;
}

// Until the machine ends by itself or as it was asked to. One that can't go on from its snapshot boots.
Outcome run(const GuestPlan& plan, const engine::Module& emulator, MachinePlan machine, Control& control) {
  std::error_code error;
  if (fs::is_regular_file(plan.snapshot, error)) machine.restore_from = plan.snapshot;
  while (true) {
    // The machine takes ownership of its listener. A duplicate for each attempt keeps the plan's
    // own open for a cold boot after a failed restore.
    Fd listener(fcntl(plan.listener.get(), F_DUPFD_CLOEXEC, 3));
    if (!listener) throw Error::system("cannot use the app's listener");
    GuestHooks hooks(plan, machine.restore_from.has_value());
    std::string reason;
    try {
      Outcome outcome = run_on_machine_thread(emulator, std::move(listener), machine, control, hooks);
      if (outcome.reason == EndReason::deadline) reason = "the app was not ready in 30s";
      if (outcome.reason == EndReason::guest_ended)
        reason = "the machine stopped (" + std::to_string(outcome.last_status) + ")";
      // A cold machine's outcome is final, and so is a restored one's unless it missed the
      // deadline or its guest ended. The loop runs twice at most, because restore_from is empty
      // after the first failure.
      if (reason.empty() || !machine.restore_from) return outcome;
    } catch (const Error& failure) {
      if (!machine.restore_from) throw;
      reason = one_line(failure.what());
    }
    plan.say("dropping the snapshot (" + reason + "); booting cold");
    GuestHooks::remove_snapshot(plan);
    machine.restore_from.reset();
  }
}

}  // namespace

int run_machine_guest(GuestPlan given, const services::Artifact& artifact,
                      const std::optional<fs::path>& cache_dir) {
  // Shared with a thread that lives as long as the process.
  const auto shared = std::make_shared<std::pair<const GuestPlan, Control>>(
      std::piecewise_construct, std::forward_as_tuple(std::move(given)), std::forward_as_tuple());
  const GuestPlan& plan = shared->first;
  Control& control = shared->second;
  remove_drafts(plan.snapshot);
  const engine::Module emulator = services::load_module(artifact, machine_settings, cache_dir);
  const MachinePlan machine{
      .layer = plan.layer,
      .ways = plan.ways,
      .guest_id = std::string(artifact.digest.substr(0, 16)),  // others can't take its state
      .restore_from = {},
      .snapshot_to = plan.snapshot,
      .trace = {},
      .kernel_arguments = {},
      .ready_time = ready_time,
      .memory_mb = plan.memory_mb};
  // The lambda's copy of shared keeps the plan and Control alive for the thread after this
  // function has returned.
  Thread("parent", [shared] { watch(shared->first, shared->second); }).detach();
  const Outcome outcome = run(plan, emulator, machine, control);

  if (outcome.stayed_busy) plan.say("busy for 3s; sleeping without a snapshot");
  // The reason is printed as its number in EndReason, so 3 is snapshotted and 4 is suspended.
  // Reordering that enum changes what this line says.
  plan.say("exit " + std::to_string(int(outcome.reason)) + ", traps " + std::to_string(outcome.traps) +
           ", rotations " + std::to_string(outcome.rotations) + ", jit failures " +
           std::to_string(outcome.translation_failures) +
           ", NetStats { inbound: " + std::to_string(outcome.connections.inbound) +
           ", outbound: " + std::to_string(outcome.connections.outbound) +
           ", refused: " + std::to_string(outcome.connections.refused) + " }");
  if (outcome.first_trap) plan.say("first trap: " + *outcome.first_trap);
  // Stopping and sleeping, with a snapshot or without, are successes. A missed deadline and a
  // guest that ended by itself are failures.
  return outcome.reason == EndReason::deadline || outcome.reason == EndReason::guest_ended ? 1 : 0;
}

}  // namespace kivo::compute
