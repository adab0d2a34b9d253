/*
 * Drives an emulated machine on one thread. Machine::run creates it, boots or restores it, and
 * then repeats step until outcome_ is set; finish adds the counts. A step computes one slice,
 * moves network data, answers the emulator's events, and only then decides whether the machine is
 * ready, goes to sleep or rests. Other threads reach it through Control alone, which is looked at
 * between slices, so a wish to stop takes effect when the current slice returns.
 */
#include "runtime/compute/machine/machine.h"

#include <algorithm>
#include <cstring>
#include <exception>
#include <thread>

#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/json.h"
#include "common/text.h"
#include "common/thread.h"
#include "runtime/compute/machine/console.h"
#include "runtime/compute/machine/files.h"
#include "runtime/compute/machine/snapshot.h"

namespace kivo::compute {
namespace {

using std::chrono::milliseconds;

// Slices are budgets for one call of the emulator. busy and idle are the statuses after which the
// machine goes on; step takes others as the end of the guest.
constexpr std::int32_t slice = 200'000, traced_slice = 20'000, busy = 0, idle = 1;
// The nap is this short because new network data and changes of Control are noticed only after it.
constexpr milliseconds tick_time{200}, most_idle{1};
constexpr std::chrono::seconds sleep_time{3};    // for the machine to become idle when it is to sleep
constexpr std::chrono::seconds connect_time{1};  // for connections that it is making then
constexpr size_t largest_description = 1 << 30;
constexpr size_t stack = 256 << 20;

// Texts of the emulator may hold anything.
std::string readable(std::string_view bytes) {
  if (is_utf8(bytes)) return std::string(bytes);
  return json::parse(json::to_text(std::string(bytes))).get<std::string>();
}

class Machine {
 public:
  Machine(const engine::Module& module, Fd listener, const MachinePlan& plan, Control& control, Hooks& hooks)
      : plan_(plan),
        control_(control),
        hooks_(hooks),
        description_(files::read(plan.layer / "fs.json", largest_description)),
        network_(std::move(listener), plan.ways, plan.port),
        stages_(hooks, plan.restore_from.has_value(), plan.trace),
        console_(hooks, stages_, plan.restore_from.has_value()) {
    // The id becomes a line of the snapshot's header, where a line break would begin another
    // field.
    if (plan.guest_id.find('\n') != plan.guest_id.npos) throw Error("the guest id must be one line");
    stages_.report(Stage::start, nullptr);
    // Made here and not in the initializer list, so that the stage start is reported before the
    // emulator exists.
    emulator_.emplace(module, plan.memory_mb, plan.rotation_limit);
  }

  Outcome run() {
    create();
    plan_.restore_from ? restore() : boot();
    while (!outcome_) step();
    return finish();
  }

 private:
  // ----------------------------------------------------------------- Start

  void create() {
    const Emulator& emulator = *emulator_;
    if (emulator.integer(Export::create, plan_.memory_mb, identity_.cpus, identity_.flags, 0) != 0)
      emulator.fail(Export::create);
    emulator.call(Export::jit_config, 1, 2048);
    // cpus and flags aren't named and so keep their defaults, the same values that create was
    // given above. The digest of fs.json ties a snapshot to exactly these files.
    identity_ = {.guest = plan_.guest_id,
                 .memory_mb = plan_.memory_mb,
                 .files = crypto::to_hex(crypto::sha256(description_))};
    const std::int32_t status = emulator.with(description_, [&](std::uint32_t address) {
      return emulator.integer(Export::fs_load, address, std::uint32_t(description_.size()));
    });
    if (status != 0) emulator.fail(Export::fs_load);
  }

  void boot() {
    const Emulator& emulator = *emulator_;
    stages_.report(Stage::instantiated, &emulator);
    emulator.call(Export::set_fs_cache, plan_.file_cache_at_boot);
    seed();
    const std::string line = kernel_command_line(plan_.kernel_arguments);
    // A positive status means that the kernel can't be prepared before more files arrive. Their
    // requests are answered and the same call is repeated until it returns 0.
    while (true) {
      const std::int32_t status = emulator.with(line, [&](std::uint32_t address) {
        return emulator.integer(Export::boot_from_fs, address, std::uint32_t(line.size()));
      });
      if (status < 0) emulator.fail(Export::boot_from_fs);
      if (status == 0) break;
      service_events();  // it waits for files
      // Files can take long, so a stop, a wish to sleep or the deadline ends the boot here too;
      // run then skips its loop.
      if (is_over()) return;
    }
    stages_.report(Stage::kernel_prepared, &emulator);
  }

  void restore() {
    const SnapshotHeader saved = restore_snapshot(*plan_.restore_from, identity_, *emulator_);
    emulator_->call(Export::set_fs_cache, plan_.file_cache_when_ready);
    seed();
    // The system's clock, because the save may have been made by another process. If that clock
    // was set back, the difference is negative and catch_up does nothing.
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    catch_up(double(std::chrono::duration_cast<milliseconds>(now).count()) - double(saved.saved_at_ms));
  }

  // A restored machine never goes on with the chance that it was saved with.
  void seed() {
    std::string entropy;
    within("the guest's entropy, 32 bytes of /dev/urandom", [&] { entropy = crypto::random_bytes(32); });
    emulator_->with(entropy, [&](std::uint32_t address) { emulator_->call(Export::seed, address, 32); });
  }

  // The clock of a machine that has slept moves on in steps, so that its timers go off in order.
  void catch_up(double missing) {
    // Ten minutes are made up in steps of 240,000, 240,000 and 120,000 ms. After each the guest
    // gets up to 64 slices, fewer if it becomes idle, to work off the timers that are due. A
    // remainder below 1 ms is dropped.
    constexpr double step = 240'000;
    constexpr int slices = 64;
    while (missing >= 1 && !outcome_) {
      if (is_over()) return;
      const double now = std::min(missing, step);
      emulator_->call(Export::clock_advance, now);
      missing -= now;
      for (int i = 0; i < slices && !is_over(); ++i)
        if (run_slice(slice) != busy) break;
    }
  }

  // For the time before the first step. A wish to sleep ends the machine at once here, without a
  // snapshot, whereas step first tries to save a machine that is ready.
  bool is_over() {
    if (control_.stop)
      end(EndReason::stopped);
    else if (control_.wants_sleep())
      end(EndReason::suspended);
    else if (is_late())
      end(EndReason::deadline);
    return outcome_.has_value();
  }

  // ----------------------------------------------------------------- One pass

  void step() {
    if (control_.stop) return end(EndReason::stopped);
    if (is_late()) return end(EndReason::deadline);
    std::uint8_t requested = Control::requested;
    // Succeeds once for each sleep that was taken back. If the parent has meanwhile asked for
    // sleep again, the exchange fails and the new wish stands.
    if (control_.state.compare_exchange_strong(requested, Control::running)) {
      hooks_.on_request_during_sleep();
      sleep_wanted_.reset();
    }
    if (control_.wants_sleep()) {
      // A machine whose app isn't ready, or that has no place for a snapshot, has nothing to save
      // and ends right away.
      if (!ready_ || !plan_.snapshot_to) return end(EndReason::suspended);
      // Set on the first pass only; the limits of one and three seconds count from here.
      if (!sleep_wanted_) sleep_wanted_ = Clock::now();
    }

    Emulator& emulator = *emulator_;
    const std::int32_t status = run_slice(stages_.traced() ? traced_slice : slice);
    stages_.trace(emulator);
    // next_tick_ begins at the clock's epoch, so the first pass ticks. The guest is told the
    // milliseconds since the start, not those since the last tick.
    if (Clock::now() >= next_tick_) {
      emulator.call(Export::tick,
                    std::chrono::duration<double, std::milli>(Clock::now() - stages_.start()).count());
      next_tick_ = Clock::now() + tick_time;
    }
    network_.pass(emulator, ready_);
    service_events();
    if (console_.app_runs()) network_.probe(emulator);
    // Looked at only after the events, so that what the guest wrote in its last slice still
    // reaches the console.
    if (status != busy && status != idle) return end(EndReason::guest_ended);
    if (!ready_ && network_.app_answers()) become_ready();

    if (sleep_wanted_) {
      // An attempt to connect holds up the sleep for one second at most. After that the machine
      // counts as quiet, and go_to_sleep gives the attempt up.
      const bool connects = network_.connects() && Clock::now() - *sleep_wanted_ < connect_time;
      go_to_sleep(status == idle && !network_.sends() && !connects);
    }
    if (!outcome_ && status == idle) rest();
  }

  std::int32_t run_slice(std::int32_t budget) {
    // The watching thread measures the slice from this value. Without the 0 afterwards, the time
    // between two slices would count as part of a slice that doesn't return.
    control_.slice_began = std::clock();
    last_status_ = emulator_->run_slice(budget);
    control_.slice_began = 0;
    return last_status_;
  }

  void become_ready() {
    // restore has already set this size for a restored machine.
    if (!plan_.restore_from && plan_.file_cache_when_ready != plan_.file_cache_at_boot)
      emulator_->call(Export::set_fs_cache, plan_.file_cache_when_ready);
    stages_.report(Stage::ready, &*emulator_);
    // From here on is_late is false, and a wish to sleep leads to a save.
    ready_ = true;
    hooks_.on_ready();
  }

  void rest() {
    const double wake = emulator_->number(Export::wake_ms);
    Clock::duration time = most_idle;
    // A negative wake time sets no limit, so the nap lasts the full 1 ms. With wake at 1000.4 and
    // the machine's clock at 1000 it lasts 0.4 ms; a time that has passed gives no nap.
    if (wake >= 0) {
      const std::chrono::duration<double, std::milli> until(std::max(0.0, wake - emulator_->milliseconds()));
      if (until < most_idle) time = std::chrono::duration_cast<Clock::duration>(until);
    }
    const auto begin = Clock::now();
    if (time.count() > 0) std::this_thread::sleep_for(time);
    stages_.times.idle += Clock::now() - begin;
  }

  void go_to_sleep(bool quiet) {
    if (!quiet) {
      // Returns to let the next pass try again, until three seconds are over. It also returns when
      // the wish was taken back during this pass, which the next step then handles.
      if (Clock::now() - *sleep_wanted_ < sleep_time || !control_.wants_sleep()) return;
      end(EndReason::suspended);
      outcome_->stayed_busy = true;
      return;
    }
    hooks_.before_save();
    network_.give_up_connecting(*emulator_);
    try {
      if (const auto saved = save_snapshot(*plan_.snapshot_to, identity_, *emulator_, control_)) {
        hooks_.on_saved(*saved);
        end(EndReason::snapshotted);
      } else {
        // The save was broken off because of a request. The machine goes on, and a later wish to
        // sleep gets its full three seconds.
        sleep_wanted_.reset();  // it is needed again
      }
    } catch (const Error& error) {
      std::string message = error.what();
      std::replace(message.begin(), message.end(), '\n', ' ');
      hooks_.on_save_failed(message);
      end(EndReason::suspended);
    }
  }

  // ----------------------------------------------------------------- Events

  struct Record {
    Event type;
    std::uint32_t id, argument;
    std::string payload;
  };

  void service_events() {
    emulator_->clear_notification();
    std::vector<Record> records;
    // Batches are fetched until one is empty, and their records are copied before any is handled:
    // handling calls the emulator again, which may change the memory that shown looks at.
    while (const auto size = std::uint32_t(emulator_->integer(Export::events)))
      read_records(emulator_->shown(size), records);
    for (const Record& record : records) handle(record);
    stages_.report_marked(&*emulator_);
  }

  static void read_records(std::string_view batch, std::vector<Record>& records) {
    // One byte of type and three numbers of four bytes. A record with a payload of 5 bytes takes
    // 18.
    constexpr size_t head = 13;
    while (!batch.empty()) {
      std::uint32_t numbers[3];  // id, argument, size of the payload
      if (batch.size() < head) throw Panic{"a cut event"};
      std::memcpy(numbers, batch.data() + 1, sizeof numbers);
      // The check above has to come first, or this subtraction could wrap around.
      if (batch.size() - head < numbers[2]) throw Panic{"a cut event"};
      records.push_back(
          {Event(batch[0]), numbers[0], numbers[1], std::string(batch.substr(head, numbers[2]))});
      batch.remove_prefix(head + numbers[2]);
    }
  }

  // A type that isn't listed is passed over without an error.
  void handle(const Record& record) {
    switch (record.type) {
      case Event::console:
        return console_.read(record.payload);
      case Event::blob:
        return provide_blob(*emulator_, plan_.layer / "blobs", readable(record.payload), stages_.times);
      case Event::connect:
        return network_.connect_out(*emulator_, record.id, readable(record.payload),
                                    std::uint16_t(record.argument));
      case Event::established:
      case Event::data:
      case Event::finished:
      case Event::closed:
        return network_.handle(*emulator_, record.type, record.id, record.payload);
    }
  }

  // ----------------------------------------------------------------- End

  bool is_late() const {
    return !ready_ && plan_.ready_time && Clock::now() - stages_.start() >= *plan_.ready_time;
  }

  // Begins a new Outcome, so fields such as stayed_busy must be set after this call.
  void end(EndReason reason) { outcome_.emplace().reason = reason; }

  Outcome finish() {
    console_.finish();
    stages_.flush();
    outcome_->last_status = last_status_;
    outcome_->first_trap = console_.first_trap();
    outcome_->traps = console_.traps();
    outcome_->rotations = emulator_->times().rotations;
    outcome_->translation_failures = emulator_->translations().failed;
    outcome_->connections = network_.counts();
    return *outcome_;
  }

  // Plan, control and hooks are borrowed and must outlive the machine.
  const MachinePlan& plan_;
  Control& control_;
  Hooks& hooks_;
  const std::string description_;
  MachineNetwork network_;
  Stages stages_;
  Console console_;
  std::optional<Emulator> emulator_;
  Identity identity_;
  bool ready_ = false;
  std::int32_t last_status_ = 0;
  Clock::time_point next_tick_{};
  std::optional<Clock::time_point> sleep_wanted_;  // since when
  std::optional<Outcome> outcome_;                 // once it is over
};

}  // namespace

std::string kernel_command_line(const std::string& arguments) {
  // Further arguments follow after one space: "debug" makes the line end in "init_on_free=1
  // debug".
  return "rw root=host9p rootfstype=9p rootflags=trans=virtio,cache=loose,ignoreqv console=ttyS0 "
         "init=/.kivo/init quiet init_on_free=1" +
         (arguments.empty() ? "" : " " + arguments);
}

Outcome run_machine(const engine::Module& emulator, Fd listener, const MachinePlan& plan, Control& control,
                    Hooks& hooks) {
  return Machine(emulator, std::move(listener), plan, control, hooks).run();
}

Outcome run_on_machine_thread(const engine::Module& emulator, Fd listener, const MachinePlan& plan,
                              Control& control, Hooks& hooks) {
  // An exception that left the thread's function would end the process, so it is carried over in
  // failure and thrown again on the calling thread. The locals may be captured by reference
  // because join comes before they are read or go away.
  Outcome outcome;
  std::exception_ptr failure;
  auto body = [&] {
    try {
      outcome = run_machine(emulator, std::move(listener), plan, control, hooks);
    } catch (const Panic&) {
      failure = std::make_exception_ptr(Error("the machine's thread panicked"));
    } catch (...) {
      failure = std::current_exception();
    }
  };
  Thread("compute-vm", body, stack).join();
  if (failure) std::rethrow_exception(failure);
  return outcome;
}

}  // namespace kivo::compute
