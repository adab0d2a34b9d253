/*
 * Sets up what a guest starts with and answers its calls for arguments, environment, clocks and
 * exit. The constructor refuses texts with a NUL, on which the later copying into guest memory
 * relies. Guests first ask for count and size, then pass two addresses to be filled. Any end goes
 * through finish, which publishes the outcome and then stops the stores.
 */
#include "runtime/host/guest.h"

#include "runtime/host/imports.h"
#include "runtime/host/quoted.h"
#include "runtime/host/threads.h"

namespace kivo::host {

// `signals` shares the latch that `finished` has taken over, so `finished` has to be declared
// before it.
Guest::Guest(std::vector<std::string> given, const Variables& variables, std::shared_ptr<Latch> latch)
    : arguments(std::move(given)),
      start(std::chrono::steady_clock::now()),
      finished(std::move(latch)),
      signals(std::make_shared<Signals>(finished)) {
  for (const auto& [name, value] : variables) environment.push_back(name + "=" + value);
  // Guests read these as C strings, which a NUL inside would cut short.
  for (const auto* list : {&arguments, &environment})
    for (const std::string& text : *list)
      if (text.find('\0') != std::string::npos)
        throw Error("argument or environment entry contains NUL: " + in_quotes(text));
  for (int stream : {0, 1, 2}) descriptors.insert(standard_stream(stream));
}

Guest::~Guest() = default;

// The outcome is set before the stores are stopped, so that a thread ended by the stop finds it in
// place. The lock keeps the list of stores still meanwhile.
void Guest::finish(Outcome outcome) {
  finished->set(std::move(outcome));
  Lock lock(stores_lock);
  for (engine::Store* store : stores) store->stop();
}

namespace {

using Texts = std::vector<std::string>;

// Counts a NUL for each text: "ls" and "-a" take 6 bytes.
uint64_t size_of(const Texts& texts) {
  uint64_t size = 0;
  for (const std::string& text : texts) size += text.size() + 1;
  return size;
}

void sizes_get(Memory& memory, const Texts& texts, uint32_t count_out, uint32_t size_out) {
  memory.check(count_out, 4, 4);
  memory.check(size_out, 4, 4);
  memory.write(count_out, uint32_t(texts.size()));
  memory.write(size_out, uint32_t(size_of(texts)));
}

// Fills `array` with 32-bit addresses and `buffer` with the texts, end to end. With "ls" and "-a"
// and a buffer at 100, the addresses are 100 and 103. Both ranges are checked in full first, so a
// bad one leaves nothing half written.
void get(Memory& memory, const Texts& texts, uint32_t array, uint32_t buffer) {
  memory.check(array, 4 * uint64_t(texts.size()), 4);
  memory.check(buffer, size_of(texts));
  for (const std::string& text : texts) {
    memory.write(array, buffer);
    memory.write_bytes(buffer, {text.c_str(), text.size() + 1});
    array += 4;
    buffer += uint32_t(text.size()) + 1;
  }
}

void args_sizes_get(Call& call, uint32_t count_out, uint32_t size_out) {
  sizes_get(call.memory, call.guest.arguments, count_out, size_out);
}
void args_get(Call& call, uint32_t array, uint32_t buffer) {
  get(call.memory, call.guest.arguments, array, buffer);
}
void environ_sizes_get(Call& call, uint32_t count_out, uint32_t size_out) {
  sizes_get(call.memory, call.guest.environment, count_out, size_out);
}
void environ_get(Call& call, uint32_t array, uint32_t buffer) {
  get(call.memory, call.guest.environment, array, buffer);
}

enum Clock : uint32_t { realtime, monotonic, process_time, thread_time };

// The clocks of processor time are known but not offered, hence badf; numbers beyond them are
// invalid.
void check_clock(uint32_t clock) {
  if (clock == process_time || clock == thread_time) throw Errno::badf;
  if (clock > thread_time) throw Errno::inval;
}

void clock_res_get(Call& call, uint32_t clock, uint32_t out) {
  check_clock(clock);
  call.memory.write<uint64_t>(out, 1);
}

void clock_time_get(Call& call, uint32_t clock, uint64_t /*precision*/, uint32_t out) {
  check_clock(clock);
  // The monotonic clock counts from the guest's start, not the machine's.
  auto time = clock == realtime ? std::chrono::system_clock::now().time_since_epoch()
                                : std::chrono::steady_clock::now() - call.guest.start;
  if (time.count() < 0) throw Errno::inval;  // a wall clock set before 1970
  call.memory.write(out, uint64_t(std::chrono::nanoseconds(time).count()));
}

void proc_exit(Call& call, int32_t status) {
  // finish stops the guest's other threads; the throw then unwinds this one, so the call never
  // returns to the guest.
  call.guest.finish({.status = status});
  throw Exit(status);
}

constexpr const char* wasi = "wasi_snapshot_preview1";
constexpr Import functions[] = {
    {wasi, "args_get", answers<args_get>},           {wasi, "args_sizes_get", answers<args_sizes_get>},
    {wasi, "environ_get", answers<environ_get>},     {wasi, "environ_sizes_get", answers<environ_sizes_get>},
    {wasi, "clock_res_get", answers<clock_res_get>}, {wasi, "clock_time_get", answers<clock_time_get>},
    {wasi, "proc_exit", plain<proc_exit>},
};

}  // namespace

const Imports guest_functions = functions;

}  // namespace kivo::host
