/*
 * Runs the realtime guest inside a child process. Standard input first brings the guest's
 * environment and afterwards serves as a lifeline: its end stops the guest. The guest runs on a
 * thread of its own while the main thread turns the event loop until the guest's end is reported,
 * which becomes the exit status or an Error. With KIVO_REALTIME_MIGRATE set, the same path runs
 * the migrations only and needs no listener.
 */
#include "runtime/run/realtime_guest.h"

#include <unistd.h>

#include <algorithm>
#include <boost/asio/buffer.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <csignal>
#include <cstdlib>

#include "common/error.h"
#include "runtime/host/release.h"
#include "runtime/run/paths.h"
#include "runtime/services/artifacts.h"
#include "runtime/services/child.h"
#include "runtime/services/guest_thread.h"

namespace kivo::run {
namespace {

namespace asio = boost::asio;

// The mere presence of KIVO_REALTIME_MIGRATE decides, whatever its value. SEED_SELF_HOST, however,
// must be exactly "true": "1" gives start(false).
std::string start_expression(const services::Environment& environment) {
  if (std::getenv("KIVO_REALTIME_MIGRATE")) return "KivoWasm.Zazeduvo.migrate_only()";
  auto seed = std::find_if(environment.begin(), environment.end(),
                           [](const auto& entry) { return entry.first == "SEED_SELF_HOST"; });
  const bool wanted = seed != environment.end() && seed->second == "true";
  return std::string("KivoWasm.Zazeduvo.start(") + (wanted ? "true" : "false") + ")";
}

const services::Artifact& carried(const char* name) {
  const services::Artifact* artifact = services::find_artifact(name);
  if (!artifact) throw Error("Zazeduvo is not bundled in this build");
  return *artifact;
}

// What comes is passed over. The end means that the parent wants no more of us, or is gone.
Task<> stop_at_end(asio::posix::stream_descriptor& input, services::GuestThread& guest) {
  // The end of input arrives as an error code too, so this loop leaves in both cases and the guest
  // gets its SIGTERM.
  char bytes[64];
  boost::system::error_code error;
  while (!error)
    co_await input.async_read_some(asio::buffer(bytes), asio::redirect_error(asio::use_awaitable, error));
  guest.stop(SIGTERM);
}

}  // namespace

int run_realtime_guest(const Options& options) {
  const char* scratch_dir = std::getenv("KIVO_REALTIME_SCRATCH");
  if (!scratch_dir) throw Error("realtime-guest is started by kivo-wasm itself");
  Fd control(STDIN_FILENO);
  host::Release release{
      .scratch_dir = scratch_dir,
      .environment = services::read_configuration(control),
      .run = host::ReleaseRun::eval_elixir,
  };
  // This has to wait for the environment to be read, because SEED_SELF_HOST comes with it.
  release.expression = start_expression(release.environment);
  // Descriptor 3 is claimed only by a serving run; the parent passes none for a migration, and the
  // number could then belong to something else.
  if (!std::getenv("KIVO_REALTIME_MIGRATE")) release.ports.emplace_back(4000, Fd(3));
  const auto cache_dir = find_cache_dir(options.cache_dir);
  release.program = services::load_module(carried("realtime.wasm"), engine::with_threads, cache_dir);
  release.image = services::load_image(carried("realtime.img"), cache_dir);

  asio::io_context loop;
  // Once the input has ended, the loop could run out of work while the guest is still stopping.
  // run_one would then return at once, and the loop below would spin.
  const auto until_the_end = asio::make_work_guard(loop);
  // Declared before the guest, whose callback writes to it, so that it also outlives the guest.
  std::optional<services::End> end;
  services::GuestThread guest(loop.get_executor(), host::release_launch(std::move(release)),
                              [&](services::End how) { end = std::move(how); });
  asio::posix::stream_descriptor input(loop, control.release());
  asio::co_spawn(loop, stop_at_end(input, guest), asio::detached);
  while (!end) loop.run_one();
  if (!end->failure.empty()) throw Error(end->failure);
  return end->code;
}

}  // namespace kivo::run
