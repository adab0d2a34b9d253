/*
 * Runs small WebAssembly guests and checks what a host can count on: values, traps and exceptions
 * that cross over, tables, memories, stopping, process exit and saved code. Tests on the fixture
 * share its store, table and linker and make their guest on first use; gtest builds a new fixture
 * for each test. Host functions report back through the store's data pointer or by throwing
 * `Ended` through the guest's frames. The remaining tests set up their own threads, process or
 * folder.
 */
#include "runtime/engine/engine.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <bit>
#include <csignal>
#include <fstream>

#include "common/crypto.h"
#include "common/files.h"
#include "common/thread.h"

namespace kivo::engine {
namespace {

using testing::HasSubstr, testing::ThrowsMessage;

std::vector<uint8_t> guest_bytes(const std::string& name) {
  std::string bytes = files::read(GUESTS "/" + name + ".wasm", 1 << 20);
  return {bytes.begin(), bytes.end()};
}

Module compile(const std::string& name, const Settings& settings) {
  return Module::compile(guest_bytes(name), settings);
}

// Has no base class, so a handler for Trap or Error can't take it for one of the engine's own
// failures.
struct Ended {
  int status;
};

constexpr Type i32[] = {Type::i32}, f64[] = {Type::f64};
constexpr Type mixed[] = {Type::i32, Type::i64, Type::f32, Type::f64};
constexpr HostFunction end = {i32, {}, [](void*, const Word* words) -> Word { throw Ended(int(words[0])); }};
// `data` is the pointer that the store was made with, so this fits only stores whose data is an
// int. Narrow arguments sit in the low half of their Word: the i32 gets its sign back through
// int32_t, the f32 is rebuilt from its 32 bits.
constexpr HostFunction blend = {mixed, f64, [](void* data, const Word* words) {
                                  ++*static_cast<int*>(data);
                                  double sum = double(int32_t(words[0])) + double(int64_t(words[1])) +
                                               std::bit_cast<float>(uint32_t(words[2])) +
                                               std::bit_cast<double>(words[3]);
                                  return std::bit_cast<Word>(sum);
                                }};

// Other exceptions pass through. A call that returns normally throws too, so that it can't be
// mistaken for some kind of trap.
template <class Call>
Trap::Kind trap_of(Call call) {
  try {
    call();
  } catch (const Trap& trap) {
    return trap.kind();
  }
  throw std::runtime_error("no trap");
}

class EngineTest : public testing::Test {
 protected:
  EngineTest() {
    linker.define("host", "end", &end);
    linker.define("host", "blend", &blend);
    // The guest imports this very table, so what a test puts into it is what the guest calls.
    linker.define("env", "__indirect_function_table", table);
  }
  // The whole signature has to match the export, not just the name; RefusesWhatDoesNotFit relies
  // on that.
  Function function(const char* name, std::vector<Type> parameters, std::vector<Type> results) {
    return guest().function(name, {std::move(parameters), std::move(results)});
  }
  const Instance& guest() {
    if (!guest_) guest_ = store.instantiate(compile("functions", plain), linker);
    return *guest_;
  }

  // Stands before the store, which is given its address.
  int host_calls = 0;
  Store store{{.guest_stack = 1 << 20, .threads = false, .exceptions = true}, &host_calls};
  Table table = store.new_table({.element = Type::funcref, .size = {.minimum = 1}});
  Linker linker;

 private:
  // Declared last and so destroyed first, before the linker, table and store that it was made
  // with.
  std::optional<Instance> guest_;
};

TEST_F(EngineTest, NumbersOfAllTypesPassBothWays) {
  auto call = function("call_blend", {std::begin(mixed), std::end(mixed)}, {Type::f64});
  // The i32 arrives as 0xfffffffd with zeros above it, so the sum is right only if its sign is
  // restored. Each term and the total, -(2^40) - 0.25, fit a double exactly, which is why
  // comparing with EXPECT_EQ works.
  Word sum =
      call(uint32_t(-3), Word(int64_t(-1) << 40), std::bit_cast<uint32_t>(0.5f), std::bit_cast<Word>(2.25));
  EXPECT_EQ(std::bit_cast<double>(sum), -3.0 - double(int64_t(1) << 40) + 2.75);
  EXPECT_EQ(host_calls, 1);

  Word odd_nan = 0x7ff8dead'beefcafe;
  EXPECT_NE(std::bit_cast<double>(call(1, 2, 3, odd_nan)), 0);  // arrives as some NaN

  // Doubles near 2^62 are 1024 apart, so a detour through one would lose the low bits and miss
  // 2^62 + 2.
  Word large = (Word(1) << 62) + 1;  // more than a double holds
  EXPECT_EQ(function("large", {Type::i64}, {Type::i64})(large), large + 1);
}

TEST_F(EngineTest, EndingsAreToldApart) {
  auto load = function("load", {Type::i32}, {Type::i32});
  EXPECT_EQ(trap_of([&] { function("give_up", {}, {})(); }), Trap::Kind::unreachable);
  // Taken as unsigned, the address is 16 bytes short of 4 GiB, far beyond the guest's memory.
  EXPECT_EQ(trap_of([&] { load(0xfffffff0); }), Trap::Kind::out_of_bounds);
  EXPECT_EQ(trap_of([&] { function("descend", {Type::i32}, {Type::i32})(100'000'000); }),
            Trap::Kind::stack_overflow);
  // Written out because EXPECT_THROW can't look at the status. FAIL leaves the test if the call
  // returns after all.
  try {
    function("call_end", {Type::i32}, {Type::i32})(7);
    FAIL();
  } catch (const Ended& ended) {
    EXPECT_EQ(ended.status, 7);
  }
  EXPECT_EQ(load(0), 0);  // the instance still works
}

TEST_F(EngineTest, NoHandlerOfTheGuestSeesTheHostEndIt) {
  // Compiled with all features, as `plain` refuses this module. The count of zero below shows that
  // the guest's own handler didn't run while Ended passed it.
  Instance handler = store.instantiate(compile("handler", with_all), linker);
  EXPECT_THROW(handler.function("guarded_end", {{Type::i32}, {}})(1), Ended);
  EXPECT_EQ(handler.function("times_caught", {{}, {Type::i32}})(), 0);
}

TEST_F(EngineTest, RefusesWhatDoesNotFit) {
  auto instantiate = [&](const HostFunction* function) {
    // `function` is copied because the outer call has returned by the time the matcher runs this;
    // a reference to it would dangle.
    return [&, function] {
      Linker other;
      other.define("env", "__indirect_function_table", table);
      other.define("host", "end", &end);
      if (function) other.define("host", "blend", function);
      store.instantiate(compile("functions", plain), other);
    };
  };
  EXPECT_THAT(instantiate(nullptr), ThrowsMessage<Error>(HasSubstr("`host::blend` has not been defined")));
  // `end` takes one i32 and returns nothing, while the guest imports `blend` with four parameters
  // and a result.
  EXPECT_THAT(instantiate(&end),
              ThrowsMessage<Error>(HasSubstr("incompatible import type for `host::blend`")));
  EXPECT_THAT([&] { function("absent", {}, {}); },
              ThrowsMessage<Error>("failed to find function export `absent`"));
  EXPECT_THAT([&] { function("large", {}, {}); },
              ThrowsMessage<Error>("failed to convert function `large` to given type"));
  // The fixture has defined this name already, and a second definition is an error even with the
  // same function.
  EXPECT_THROW(linker.define("host", "end", &end), Error);
  EXPECT_THROW(compile("sleeper", plain), Error);  // needs a shared memory
  EXPECT_THROW(compile("handler", plain), Error);  // needs exceptions
  auto cut = guest_bytes("functions");
  // Sizes 0 and 7 end within the 8 bytes of the header; without its last byte, the last section is
  // shorter than the size it states.
  for (size_t size : {size_t(0), size_t(7), cut.size() / 2, cut.size() - 1})
    EXPECT_THROW(Module::compile(std::span(cut).first(size)), Error) << size;
}

TEST_F(EngineTest, FunctionsKeepTheirTypeInTables) {
  // What `grow` returns serves as the index of the added slot. The guest then calls through that
  // slot, once with the right signature and once with another, which has to trap.
  uint32_t slot = table.grow(1);
  table.set(slot, function("call_blend", {Type::i32, Type::i64, Type::f32, Type::f64}, {Type::f64}));
  EXPECT_EQ(std::bit_cast<double>(function("apply", {Type::i32}, {Type::f64})(slot)), 10);
  EXPECT_THROW(function("apply_wrongly", {Type::i32}, {Type::i32})(slot), Trap);
}

TEST_F(EngineTest, MemoriesGrowInPlace) {
  auto memory = std::get<Memory>(*guest().find("memory"));
  uint8_t* data = memory.data();
  size_t size = memory.size();
  function("grow", {Type::i32}, {Type::i32})(100);
  // Hosts may hold on to the pointer while a guest runs, so growth must not move the memory.
  EXPECT_EQ(memory.data(), data);
  EXPECT_EQ(memory.size(), size + 100 * 65536);
  // Goes through the old pointer to a place beyond the old end: 1000 bytes into the 6,553,600 new
  // ones. New pages are zeroed, so the guest reads back just 42.
  data[size + 1000] = 42;
  EXPECT_EQ(function("load", {Type::i32}, {Type::i32})(size + 1000), 42);
}

TEST_F(EngineTest, GlobalsOfTheHost) {
  Global global = store.new_global({.value = Type::i64, .changes = true}, Word(-5));
  EXPECT_EQ(int64_t(global.get()), -5);
  global.set(Word(1) << 60);
  EXPECT_EQ(global.get(), Word(1) << 60);
}

// (module (import "host" "end" (func (param i32))) (start 1) (func i32.const 9 call 0))
TEST_F(EngineTest, StartsModulesThatAskForIt) {
  const uint8_t bytes[] = {0, 'a', 's', 'm', 1, 0,   0,   0,   1,   8, 2,    0x60, 1,    0x7f, 0,   0x60, 0,
                           0, 2,   12,  1,   4, 'h', 'o', 's', 't', 3, 'e',  'n',  'd',  0,    0,   3,    2,
                           1, 1,   8,   1,   1, 10,  8,   1,   6,   0, 0x41, 9,    0x10, 0,    0x0b};
  // Instantiating must not run the start function: `Ended` would escape here and fail the test. It
  // is due only at `start`.
  Instance instance = store.instantiate(Module::compile(bytes), linker);
  EXPECT_THROW(instance.start(), Ended);
}

TEST(SharedMemoryTest, HostWakesGuestsAndEndsThem) {
  constexpr uint32_t word = 4096;
  const FunctionType sleep = {{Type::i32, Type::i32}, {Type::i32}};
  Module program = compile("sleeper", with_threads);
  // A shared memory has to state a maximum; 65536 pages are the full 4 GiB.
  auto memory = std::make_shared<const SharedMemory>(MemoryType{{2, 65536}, true});
  auto* seen = reinterpret_cast<std::atomic<int>*>(memory->data() + word);
  std::atomic<Store*> running[2] = {};
  std::atomic<int> stopped = 0;
  // Gives each thread a linker and store of its own; only the compiled program and the memory are
  // shared. The store lives until `call` returns.
  auto run = [&](auto call) {
    Linker linker;
    linker.define("env", "memory", memory);
    Store store(with_threads);
    call(store, store.instantiate(program, linker));
  };
  auto run_for_ever = [&](int which, const char* name, const FunctionType& type) {
    run([&](Store& store, const Instance& guest) {
      // Published before the guest's function is called, so a stop may arrive before it has begun
      // and must still end it.
      running[which] = &store;
      try {
        // Fills all parameters with 4160, an address that the host neither writes nor wakes, so
        // only `stop` can end these calls.
        guest.function(name, type).call(std::vector<Word>(type.parameters.size(), word + 64));
      } catch (const Stopped&) {
        ++stopped;
      }
    });
  };
  Thread woken(
      "woken",
      [&] { run([&](Store&, const Instance& guest) { guest.function("sleep_until", sleep)(word, 3); }); },
      16 << 20);
  Thread sleeper(
      "sleeper", [&] { run_for_ever(0, "sleep_until", sleep); }, 16 << 20);
  Thread spinner(
      "spinner",
      [&] {
        run_for_ever(1, "spin", {{Type::i32}, {}});
      },
      16 << 20);
  for (int value : {1, 2, 3}) {
    *seen = value;
    // Comes after the store above, so that a guest which wakes up sees the new value.
    memory->wake(word);
  }
  // Joined before any store is stopped: the wakes alone have to finish this guest.
  woken.join();
  // Each entry is null until its thread has an instance, hence the wait before stopping it.
  for (auto& store : running) {
    while (!store) std::this_thread::yield();
    store.load()->stop();
  }
  sleeper.join();
  spinner.join();
  EXPECT_EQ(stopped, 2);
}

TEST(ExitTest, NeedsNoPatienceWithTheEngine) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a process that has yet to start the engine
  // Exits while another thread makes and destroys stores, at several delays to hit different
  // stages. The code 5 shows that the process neither crashed nor hung on the way out.
  auto leave_after = [](int milliseconds) {
    auto start_guests = [] {
      try {
        for (;;) Store store(plain);
      } catch (const Error&) {  // the engine went first
      }
    };
    // Detached because the loop ends only when making a store fails, which a join would wait for.
    Thread("busy", start_guests, 128 << 20).detach();
    usleep(milliseconds * 1000);
    exit(5);
  };
  for (int milliseconds : {1, 5, 10, 20, 40, 80})
    EXPECT_EXIT(leave_after(milliseconds), testing::ExitedWithCode(5), "");
}

TEST(CacheTest, KeepsCodeForItsOwnerAndTrustsNoDamage) {
  const std::filesystem::path folder = testing::TempDir() + "code-" + std::to_string(getpid());
  auto bytes = guest_bytes("functions");
  auto load = [&] { return Module::compile(bytes, plain, folder); };
  // Takes the first entry, so it is meaningful only while the folder holds a single file.
  auto file = [&] { return std::filesystem::directory_iterator(folder)->path(); };
  auto saved = [&] { return files::read(file(), 1 << 20); };
  load();
  EXPECT_EQ(std::filesystem::status(file()).permissions(), std::filesystem::perms(0600));

  // Whoever knows a module's digest needs no more than the code.
  auto no_module = []() -> std::string { throw Error("it isn't needed"); };
  // Has to be formed just as Module::compile forms it, or the lookup below would miss the saved
  // file and call `no_module`.
  const std::string digest =
      crypto::to_hex(crypto::sha256({reinterpret_cast<const char*>(bytes.data()), bytes.size()}));
  const Module known = Module::load(digest, no_module, plain, folder), whole = Module::compile(bytes);
  EXPECT_EQ(known.exports().size(), whole.exports().size());
  EXPECT_EQ(known.imports().size(), whole.imports().size());
  // The settings are part of the key, so this finds no file, asks for the module and gets the
  // error.
  EXPECT_THROW(Module::load(digest, no_module, with_all, folder), Error);

  const std::string code = saved();
  std::string changed = code;
  changed[changed.size() / 2] ^= 1;
  // Named like a draft of this very file: without `.tmp` and `.1`, its stem is that of `path`.
  const std::filesystem::path path = file(), draft = path.parent_path() / (path.stem().string() + ".1.tmp");
  // One flipped bit, a cut just behind the digest and size, and an empty file each have to be
  // noticed and replaced.
  for (const std::string& damaged : {changed, code.substr(0, 40), std::string()}) {
    std::ofstream(path) << damaged;
    std::ofstream(draft) << "by a process that was killed";
    load();
    EXPECT_FALSE(exists(draft));
    const std::string renewed = saved();  // no two are quite the same
    EXPECT_EQ(renewed.size(), code.size());
    // This load has to use the file as it is. Compiling again would have left different bytes.
    load();
    EXPECT_TRUE(saved() == renewed);
  }

  std::filesystem::remove(path);
  // A directory in the file's place makes both reading and replacing it fail; the module must
  // still compile.
  std::filesystem::create_directory(path);
  EXPECT_NO_THROW(load()) << "without a file that can be read";

  std::filesystem::remove(path);
  rlimit unlimited;
  getrlimit(RLIMIT_FSIZE, &unlimited);
  const rlimit full{100, unlimited.rlim_max};
  // Writing past the limit of 100 bytes raises this signal, which would kill the process. Ignored,
  // it leaves a failed write that the cache can cope with.
  std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &full);
  EXPECT_NO_THROW(load()) << "without room for the code";
  setrlimit(RLIMIT_FSIZE, &unlimited);
  EXPECT_TRUE(std::filesystem::is_empty(folder));
  std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace kivo::engine
