// What processes ask about themselves and each other.
#include <algorithm>

#include "common/text.h"
#include "runtime/postgres/cluster/cluster.h"

namespace kivo::cluster {

using host::Call, host::Errno, host::Import, host::answers, host::plain, host::values;

namespace {

uint32_t ctl(Call& call) { return control_block(self(call).seat); }
int getpid(Call& call) { return self(call).id; }
int getppid(Call& call) { return self(call).cluster.parent_of(self(call)); }

uint32_t cwd(Call& call, uint32_t buffer, uint32_t size) {
  const std::string directory = call.guest.working_directory.value_or("");
  // No zero is written behind the name, so an exact fit is enough. The guest goes by the length
  // returned, which is 0 when no directory is set.
  if (size < directory.size()) throw Errno::range;
  call.memory.write_bytes(buffer, directory);
  return uint32_t(directory.size());
}

std::string read_text(Call& call, uint32_t address, uint32_t size) {
  std::string text = call.memory.read_bytes(address, size);
  if (!is_utf8(text)) throw Errno::ilseq;
  return text;
}

// The arguments lie in one block, each with a zero behind it.
int spawn(Call& call, uint32_t block, uint32_t size, uint32_t directory, uint32_t directory_size) {
  const std::string given = read_text(call, block, size);
  // The last byte must be zero, since the loop below reads each argument up to its zero and would
  // otherwise run past the block.
  if (given.empty() || given.back()) throw Errno::inval;
  std::vector<std::string> arguments;
  // Steps over each argument and its zero: "a", 0, "bc", 0 is read at 0 and 2, and ends at 5. Two
  // zeros in a row give an empty argument.
  for (size_t at = 0; at < given.size(); at += arguments.back().size() + 1)
    arguments.emplace_back(&given[at]);
  std::optional<std::string> where;
  if (directory_size) where = read_text(call, directory, directory_size);
  return self(call).cluster.start_child(self(call), std::move(arguments), std::move(where));
}

// 0 while none has ended: whoever wants to wait asks again.
int waitpid(Call& call, int child, uint32_t status) {
  // Leaves -1 and positive numbers. The others mean process groups in POSIX, which are not offered
  // here.
  if (!child || child < -1) throw Errno::inval;
  // Before a child is taken, so that a bad address doesn't cost the guest its status.
  if (status) call.memory.check(status, 4, 4);
  auto ended = self(call).cluster.take_ended_child(self(call), child);
  if (!ended) return 0;
  if (status) call.memory.write<int32_t>(status, ended->second);
  return ended->first;
}

void kill(Call& call, int process, int signal) { self(call).cluster.signal(process, signal); }

// Doesn't return to the guest: the exception unwinds its code and carries the signal along.
void die(Call&, int signal) { throw Killed(signal); }

// Without an argument of 64 bits, which the engine passes slowly, unlike clock_time_get.
void time(Call& call, int monotonic, uint32_t out) {
  timespec now;
  clock_gettime(monotonic ? CLOCK_MONOTONIC : CLOCK_REALTIME, &now);
  // Nanoseconds in one number: 2 s and 5 ns give 2000000005.
  call.memory.write<uint64_t>(out, uint64_t(now.tv_sec) * 1'000'000'000 + uint64_t(now.tv_nsec));
}

// Two numbers of 8 bytes: the time left, then the interval.
constexpr uint32_t timer_size = 16;

void write_timer(Call& call, uint32_t address, Alarms::Setting setting) {
  // A null address means that the guest doesn't want the setting.
  if (!address) return;
  call.memory.write<uint64_t>(address, uint64_t(setting.left.count()));
  call.memory.write<uint64_t>(address + 8, uint64_t(setting.interval.count()));
}

void setitimer(Call& call, uint64_t value, uint64_t interval, uint32_t old) {
  // Before the timer changes, so that a call with a bad `old` has no effect.
  if (old) call.memory.check(old, timer_size, 8);
  // The count is signed, so a larger value would turn negative. It becomes the longest time
  // instead.
  auto time = [](uint64_t given) { return Alarms::Time(std::min<uint64_t>(given, INT64_MAX)); };
  write_timer(call, old, self(call).cluster.set_timer(self(call), {time(value), time(interval)}));
}

void getitimer(Call& call, uint32_t address) {
  if (address) call.memory.check(address, timer_size, 8);
  write_timer(call, address, self(call).cluster.timer(self(call)));
}

int native_stack_left(Call& call) {
  // Its address stands for the current depth. The stack grows down, so its distance from `stack`
  // is what has been used: 3 MiB of the 8 leave 5. Past the end the answer is 0, not a negative
  // number.
  char here;
  return int(std::max<ptrdiff_t>(0, ptrdiff_t(native_stack_size) - (self(call).stack - &here)));
}

uint32_t dup(Call& call, uint32_t fd) { return call.guest.descriptors.duplicate(fd); }

// `plain` serves the two that throw no Errno: die, which throws Killed, and native_stack_left,
// which can't fail.
constexpr Import functions[] = {
    {"kivo_proc", "ctl", values<ctl>},
    {"kivo_proc", "getpid", values<getpid>},
    {"kivo_proc", "getppid", values<getppid>},
    {"kivo_proc", "cwd", values<cwd>},
    {"kivo_proc", "spawn", values<spawn>},
    {"kivo_proc", "waitpid", values<waitpid>},
    {"kivo_proc", "kill", answers<kill>},
    {"kivo_proc", "die", plain<die>},
    {"kivo_proc", "time", answers<time>},
    {"kivo_proc", "setitimer", answers<setitimer>},
    {"kivo_proc", "getitimer", answers<getitimer>},
    {"kivo_proc", "native_stack_left", plain<native_stack_left>},
    {"kivo_fd", "dup", values<dup>},
};

}  // namespace

const host::Imports process_functions = functions;

}  // namespace kivo::cluster
