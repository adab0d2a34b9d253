// Calls what guests import, in any order and with anything for parameters. No call may
// harm the host, whatever it answers.
#include <fcntl.h>
#include <fuzzer/FuzzedDataProvider.h>
#include <sched.h>
#include <signal.h>

#include <future>
#include <thread>

#include "common/files.h"
#include "common/print.h"
#include "runtime/host/host_calls.h"
#include "runtime/host/image.h"
#include "runtime/host/memory_files.h"

namespace kivo::host {
namespace {

namespace fs = std::filesystem;

const fs::path& home() {
  static const fs::path path = fs::temp_directory_path() / ("fuzz-imports-" + std::to_string(getpid()));
  return path;
}

std::vector<const engine::HostFunction*> all_functions() {
  std::vector<const engine::HostFunction*> found;
  for (Imports table :
       {guest_functions, file_functions, path_functions, poll_functions, socket_functions,
        socket_option_functions, transfer_functions, resolve_functions, connect_functions, process_functions})
    for (const Import& import : table) found.push_back(import.function);
  return found;
}

// A number as a guest might get it wrong: a descriptor, a size, an address near an end...
uint64_t any_parameter(FuzzedDataProvider& data) {
  constexpr uint32_t edges[] = {HostCalls::memory_size, 0, 1u << 31, ~0u};
  switch (data.ConsumeIntegralInRange(0, 4)) {
    case 0:
      return data.ConsumeIntegralInRange(0, 12);
    case 1:
      return data.ConsumeIntegralInRange(0, 128) * 8;
    case 2:
      return data.ConsumeIntegralInRange(0, 64);
    case 3:
      return data.PickValueInArray(edges) - data.ConsumeIntegralInRange(0, 64);
    default:
      return data.ConsumeIntegral<uint64_t>();
  }
}

// Ends a guest that waits for longer than this.
class Patience {
 public:
  explicit Patience(Latch& latch)
      : thread_([this, &latch] {
          ended_.get_future().wait_for(std::chrono::milliseconds(30));
          latch.set({});
        }) {}
  ~Patience() {
    ended_.set_value();
    thread_.join();
  }

 private:
  std::promise<void> ended_;
  std::thread thread_;
};

void give_descriptors(Guest& guest) {
  fs::create_directories(home() / "dir");
  static const auto image = Image::open(write_image(pack_directory(home())));
  auto open_home = [] { return Fd(open(home().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)); };
  guest.descriptors.renumber(1, 2);  // standard error is for reports
  for (auto& descriptor :
       {host_directory(open_home(), "/home", true), host_directory(open_home(), "/read-only", false),
        image_directory(image, "/image"), memory_directory(std::make_shared<MemoryFiles>(), "/memory", true),
        mapped_file(open_home(), "file", "/file")})
    guest.descriptors.insert(descriptor);
}

// All guests have the same two, as making a store takes longer than most of them live.
struct Memories {
  engine::Store store{engine::with_threads};
  const std::shared_ptr<engine::SharedMemory> shared =
      std::make_shared<engine::SharedMemory>(engine::MemoryType{{16, 16}, true});
  const Memory of_threads{store.memory(*shared)}, of_one{HostCalls::new_memory(store)};
};
const Memories& memories() {
  static const Memories* made = new Memories;
  return *made;
}

void run(FuzzedDataProvider& data) {
  static const std::vector<const engine::HostFunction*> functions = all_functions();
  const bool threaded = data.ConsumeBool();
  const auto latch = std::make_shared<Latch>();
  const auto guest = std::make_shared<Guest>(std::vector<std::string>(), Guest::Variables(), latch);
  if (threaded) guest->shared_memory = memories().shared;
  give_descriptors(*guest);

  Call call{*guest, threaded ? memories().of_threads : memories().of_one};
  call.memory.write_bytes(0, std::string(HostCalls::memory_size, '\0'));
  for (uint32_t at = 512; at < 1024; at += 32)
    call.memory.write_bytes(at, "file    dir/new dir     ..      ");
  call.memory.write_bytes(0, data.ConsumeRandomLengthString(640));
  Patience patience(*latch);
  while (data.remaining_bytes() > 0 && !latch->done()) {
    const engine::HostFunction* function =
        functions[data.ConsumeIntegralInRange<size_t>(0, functions.size() - 1)];
    engine::Word parameters[9];
    for (engine::Word& parameter : parameters) parameter = any_parameter(data);
    try {
      function->body(&call, parameters);
    } catch (const Error&) {  // would end the guest
    }
  }
}

}  // namespace
}  // namespace kivo::host

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  signal(SIGPIPE, SIG_IGN);
  // Its guests speak to anyone, but reach no one.
  if (unshare(CLONE_NEWNET) && unshare(CLONE_NEWUSER | CLONE_NEWNET)) {
    kivo::print_line("fuzz-imports: needs a network of its own, which this user cannot have");
    return _exit(1), 1;
  }
  int nothing = open("/dev/null", O_RDWR);
  dup2(nothing, 0);
  dup2(nothing, 1);
  kivo::host::memories();  // made before the handler, these outlive it
  kivo::host::home();
  atexit([] { std::filesystem::remove_all(kivo::host::home()); });
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
  FuzzedDataProvider data(bytes, size);
  kivo::host::run(data);
  return 0;
}
