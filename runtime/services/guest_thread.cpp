#include "runtime/services/guest_thread.h"

#include <fcntl.h>

#include <algorithm>
#include <boost/asio/post.hpp>
#include <utility>

#include "common/error.h"
#include "common/mutex.h"
#include "common/thread.h"

namespace kivo::services {

struct GuestThread::Shared {
  host::RunningGuest guest;
  Mutex lock = {};
  std::function<void(End)> ended GUARDED_BY(lock) = {};  // empty once the guest is nobody's any more

  std::function<void(End)> take() {
    Lock guard(lock);
    return std::exchange(ended, {});
  }
};

GuestThread::GuestThread(Executor loop, host::Launch launch, std::function<void(End)> ended) {
  const std::string name = launch.name;
  shared_ = std::make_shared<Shared>(host::start_general_guest(std::move(launch)));
  shared_->ended = std::move(ended);
  Thread waiter(name + "-end", [loop, shared = shared_] {
    const host::Outcome outcome = shared->guest.join();
    const End end{.code = outcome.status, .failure = outcome.error ? outcome.error->what() : ""};
    Lock guard(shared->lock);  // the loop may be gone with the guest's owner
    if (!shared->ended) return;
    boost::asio::post(loop, [shared, end] {
      if (auto tell = shared->take()) tell(end);
    });
  });
  waiter.detach();
}

GuestThread::~GuestThread() {
  shared_->take();
  kill();
}

void GuestThread::stop(int signal) {
  try {
    shared_->guest.signal(static_cast<std::uint8_t>(signal));
  } catch (const Error&) {
    // It has just ended, or never listened: then the time limit of its stop tells.
  }
}

void GuestThread::kill() { shared_->guest.kill(); }

static bool has_threads(const engine::Module& program) {
  return std::ranges::any_of(program.imports(), [](const engine::ImportType& import) {
    const auto* memory = std::get_if<engine::MemoryType>(&import.type);
    return memory && memory->shared;
  });
}

Launch on_thread(Executor loop, GuestProgram program) {
  return [=](std::function<void(End)> ended) {
    host::Launch launch{
        .name = program.name,
        .arguments = program.arguments,
        .environment = program.environment,
        .read_only_dirs = program.read_only_dirs,
        .writable_dirs = program.writable_dirs,
        .image_dirs = program.image_dirs,
        .program = program.program,
        .threaded = has_threads(program.program),
        .nice = 5,
        .counts_bytes = false,  // no service looks at that
    };
    for (int listener : program.listeners) {
      launch.listeners.emplace_back(fcntl(listener, F_DUPFD_CLOEXEC, 3));
      if (!launch.listeners.back()) throw Error::system("duplicating a listener");
    }
    return std::make_unique<GuestThread>(loop, std::move(launch), std::move(ended));
  };
}

}  // namespace kivo::services
