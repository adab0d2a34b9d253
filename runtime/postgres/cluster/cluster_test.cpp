/*
 * Runs guest processes in a cluster and looks at how they end, then tries Program, Pages and
 * Alarms on their own. The launch arguments choose a scenario, which is checked inside the guest,
 * so a test sees only the status from wait(): 0 for success, or the bare signal number of a
 * process that was killed. The two tests with a stuck process share NeverReturns and kill_stuck(),
 * and sit through the 5s that the cluster allows after SIGKILL.
 */
#include "runtime/postgres/cluster/cluster.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <csignal>
#include <filesystem>
#include <thread>

#include "common/files.h"
#include "common/mutex.h"
#include "common/temporary.h"

namespace kivo::cluster {
namespace {

using namespace std::chrono_literals;
using host::Errno;
using testing::HasSubstr, testing::ThrowsMessage;

std::shared_ptr<Program> program() {
  static const engine::Module module = [] {
    const std::string bytes = files::read(GUESTS "/processes.wasm", 1 << 20);
    return engine::Module::compile({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}, settings);
  }();
  return std::make_shared<Program>(module);
}

Launch launch(const std::string& what) {
  Launch launch{.arguments = {"me", what}, .descriptors = {}};
  for (int stream : {0, 1, 2}) launch.descriptors.insert(host::standard_stream(stream));
  return launch;
}

// What the program shows, it checks itself: it ends with the line where something is wrong.
TEST(Cluster, RunsProcesses) {
  Cluster cluster(program());
  // All run in the same cluster, so the second "memory" finds it as four earlier scenarios have
  // left it.
  for (const char* what : {"family", "memory", "signals", "crowd", "memory"})
    EXPECT_EQ(cluster.wait(cluster.start(launch(what))), 0) << what;
}

TEST(Cluster, LoadsLibraries) {
  // Declared first and so destroyed last, after the cluster that loads from this folder and caches
  // in it.
  Temporary folder;
  for (const char* name : {"library.wasm", "second_library.wasm"})
    std::filesystem::copy(std::string(GUESTS "/") + name, folder / name);
  auto directory =
      host::host_directory(Fd(open(folder.path().c_str(), O_RDONLY | O_DIRECTORY)), "/lib", false);
  Cluster cluster(program(),
                  std::make_shared<Libraries>(std::dynamic_pointer_cast<host::Directory>(directory), "/lib",
                                              folder / "cache"));
  EXPECT_EQ(cluster.wait(cluster.start(launch("libraries"))), 0);
}

TEST(Cluster, EndsWhatNeverEnds) {
  Cluster cluster(program());
  const int endless = cluster.start(launch("--forkchild=loops")),
            other = cluster.start(launch("--forkchild=loops"));
  EXPECT_EQ(cluster.wait(endless, Cluster::Clock::now() + 10ms), std::nullopt);
  cluster.signal(endless, 0);
  cluster.signal(endless, SIGTERM);  // which it never looks for
  cluster.signal(endless, SIGKILL);
  EXPECT_EQ(cluster.wait(endless), SIGKILL);
  EXPECT_THROW(cluster.signal(endless, 0), Errno);
  // This process still runs, so it is the number 32 that is refused.
  EXPECT_THROW(cluster.signal(other, 32), Errno);
}  // and the other one with the cluster

// As a call into a file system that has stopped answering.
struct NeverReturns : host::Descriptor {
  NeverReturns() : Descriptor(true, false) {}
  host::FileType type() override { return host::FileType::regular_file; }
  size_t read(host::Call&, std::span<const iovec>) override {
    called = true;
    // Only a changed value ends this, so true has to be stored before the notification.
    answers.wait(false);
    return 0;
  }
  std::atomic<bool> called = false, answers = false;
};

// Starts a process that can't be ended, and tries to.
int kill_stuck(Cluster& cluster, const std::shared_ptr<NeverReturns>& file) {
  Launch stuck = launch("reads");
  stuck.descriptors.replace(0, stuck.descriptors.get(0), file);
  const int process = cluster.start(std::move(stuck));
  while (!file->called) std::this_thread::yield();
  // By now the process is inside read(); an earlier signal could still end it in the ordinary way.
  cluster.signal(process, SIGKILL);
  return process;
}

TEST(ClusterDeathTest, EndsTheProgramWhenAProcessCannotBeKilled) {
  // A plain fork() takes only the calling thread along; in this style the child starts the test
  // program afresh.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(
      {
        Cluster cluster(program());
        cluster.wait(kill_stuck(cluster, std::make_shared<NeverReturns>()));
      },
      testing::ExitedWithCode(70), "did not end within 5s of SIGKILL");
}

TEST(Cluster, FailsInPlaceIfTheProgramHasMoreToDo) {
  auto file = std::make_shared<NeverReturns>();
  Cluster cluster(program(), nullptr, Cluster::Stuck::fails);
  const int other = cluster.start(launch("--forkchild=loops")), stuck = kill_stuck(cluster, file);
  EXPECT_EQ(cluster.failure(), std::nullopt);
  EXPECT_EQ(cluster.wait(stuck), std::nullopt);
  EXPECT_THAT(cluster.failure().value_or(""), HasSubstr("(main) did not end within 5s of SIGKILL"));
  EXPECT_THAT([&] { cluster.start(launch("family")); },
              ThrowsMessage<Error>("cannot start a process: Resource temporarily unavailable"));
  // False, for one process is still in read(). The other does end, but wait() no longer blocks
  // after the failure, so it is asked until it has the status.
  EXPECT_FALSE(cluster.end());
  while (cluster.wait(other) != SIGKILL) std::this_thread::yield();
  // Otherwise the destructor of the cluster would wait for the stuck process for ever.
  file->answers = true;
  file->answers.notify_all();
}

TEST(Program, RefusesWhatIsNoSideModule) {
  using namespace std::string_literals;
  // The 9 counts the length byte and the eight characters of the section's name. The size takes
  // one byte, which holds up to 127 in this encoding, so a note can have at most 118.
  auto load = [](const std::string& note) {
    std::string module = "\0asm\1\0\0\0"s;
    module += "\0"s + char(note.size() + 9) + "\10dylink.0" + note;
    return Program(engine::Module::compile({reinterpret_cast<const uint8_t*>(module.data()), module.size()}));
  };
  const std::string sizes = "\1\4\5\4\3\0"s;
  EXPECT_EQ(load(sizes).data_size, 5u);
  const Program library = load(sizes + "\4\13\2\1m\1a\1\1m\1b\0"s + "\3\5\1\1t\x80\2"s);
  EXPECT_THAT(library.optional, testing::ElementsAre("a"));
  // The Program is made all the same and only keeps the reason, which Libraries throws on loading
  // it.
  EXPECT_EQ(library.no_library, "it exports the thread-local symbol t");
  const std::pair<std::string, const char*> wrong[] = {
      {"\3\1\0"s, "dylink.0 has no memory info"},
      {sizes + sizes, "dylink.0 has subsection 1 twice"},
      {sizes + "\5\0"s, "dylink.0 has a subsection (5) this host does not know"},
      {"\1\5\5\4\3\0\0"s, "dylink.0 subsection 1 has bytes left over"},
      {"\1\4\5\21\3\0"s, "its alignment is more than the server can give"},
      {sizes + "\2\5\2\1c\1m"s, "it needs the libraries c, m, and a side module cannot"},
      {"\1\5\xff\xff\xff\xff\x7f"s, "dylink.0 has a number that does not fit 32 bits"},
      {"\1\1\xff"s, "dylink.0 is cut short"},
  };
  for (const auto& [note, message] : wrong)
    EXPECT_THAT([&] { load(note); }, ThrowsMessage<Error>(message)) << message;
}

TEST(Pages, AreZerosAgainForTheNext) {
  auto memory = std::make_shared<engine::SharedMemory>(engine::MemoryType{{20, 20}, true});
  Pages pages(memory);
  EXPECT_EQ(pages.take(1, 1), 4 * page);
  EXPECT_EQ(pages.take(3 * page, 2), 5 * page);
  memory->data()[5 * page] = 1;
  EXPECT_THROW(pages.give_back(4 * page, 2 * page, 1), Errno);
  EXPECT_THROW(pages.give_back(5 * page + 1, page, 2), Errno);
  pages.give_back(5 * page, page, 2);
  // Page 5 is free but 6 and 7 are not, so two in a row are first found at 8.
  EXPECT_EQ(pages.take(2 * page, 3), 8 * page);
  EXPECT_EQ(pages.take(page, 3), 5 * page);
  EXPECT_EQ(memory->data()[5 * page], 0);
  // Pages 10 to 19 are free, one too few; with 8 and 9 given back there are twelve in a row.
  EXPECT_THROW(pages.take(11 * page, 4), Errno);
  pages.give_back_all(3);
  EXPECT_EQ(pages.take(12 * page, 4), 8 * page);
}

TEST(Pages, AreLeftToOthersByWhoHasMany) {
  Pages pages(std::make_shared<engine::SharedMemory>(engine::MemoryType{{3000, 3000}, true}));
  pages.take(1400 * page, 1, 1);
  // Room is not what is lacking: about 1600 pages are free, and process 2 gets its 200.
  EXPECT_THROW(pages.take(200 * page, 1, 1401), Errno);
  pages.take(200 * page, 2, 1);
}

TEST(Alarms, RingOnceOrAgainAndAgain) {
  Mutex lock;
  ConditionVariable changed;
  std::vector<int> rung;
  Alarms alarms("alarms");
  auto ring = [&](int process) {
    return [&, process] {
      Lock guard(lock);
      rung.push_back(process);
      changed.notify_all();
    };
  };
  alarms.set(1, {1h, 5us}, ring(1));
  EXPECT_GT(alarms.get(1).left, 59min);
  // The setting that is replaced comes back, and the new one has no interval, so it rings once.
  EXPECT_EQ(alarms.set(1, {1ms}, ring(1)).interval, 5us);
  alarms.set(2, {2ms, 1ms}, ring(2));
  // Taken last and so released first, before alarms is destroyed, while a ring may still want the
  // lock.
  Lock guard(lock);
  while (std::count(rung.begin(), rung.end(), 2) < 3) changed.wait(guard);
  EXPECT_EQ(std::count(rung.begin(), rung.end(), 1), 1);
  EXPECT_EQ(alarms.get(1).left, 0s);
}

}  // namespace
}  // namespace kivo::cluster
