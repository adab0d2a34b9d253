// How the add-on comes in: copied, checked, tried out, and only then put in its place.
#include <fcntl.h>

#include <boost/asio/this_coro.hpp>

#include "common/async/blocking.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/https/client.h"
#include "common/ids.h"
#include "core/functions/addon.h"
#include "core/functions/workbench.h"
#include "core/records/rules.h"

namespace kivo::functions {
namespace fs = std::filesystem;
namespace {

using namespace std::chrono_literals;

constexpr std::uint64_t piece_size = 4 << 20, progress_step = 1 << 20;

// A folder that goes unless it has been put to use.
struct Staging {
  explicit Staging(const fs::path& path) : path(path) { files::private_dir(path); }
  ~Staging() {
    std::error_code ignored;
    fs::remove_all(path, ignored);
  }
  const fs::path path;
};

std::string random_letters() { return new_uuid().substr(0, 6); }

// Takes the archive piece by piece, on the blocking pool, and throws when there is too much of it.
using Receive = std::function<void(std::string_view piece)>;

bool is_address(std::string_view source) { return source.starts_with("https://"); }

Task<> download(std::string address, std::uint64_t size, Receive receive, Checkpoint check) {
  https::Request request = {.url = std::move(address),
                            .limits = {.connect_time = 20s, .total_time = 10min},
                            .receive = std::move(receive),
                            .length = size};
  const auto ask = [](https::Request request) -> Task<> {
    try {
      const int status = (co_await https::send(std::move(request))).status;
      if (status != 200)
        throw Error("The server of the Edge Functions runtime answers " + std::to_string(status));
    } catch (const Error& error) {
      if (error.code() == "wrong_length") throw Error("Addon download size mismatch");
      throw;
    }
  };
  co_await watched(check, ask(std::move(request)));
}

Task<> copy(std::string file, Receive receive, Checkpoint check) {
  Fd from;
  for (bool more = true; more;) {
    co_await check();
    more = co_await blocking([&] {
      if (!from) from = Fd(::open(file.c_str(), O_RDONLY | O_CLOEXEC));
      if (!from) throw Error::system("The Edge Functions runtime isn't in " + file);
      std::string piece(piece_size, '\0');
      const ssize_t count = ::read(from.get(), piece.data(), piece.size());
      if (count < 0) throw Error::system("cannot read " + file);
      receive(std::string_view(piece).substr(0, std::size_t(count)));
      return count > 0;
    });
  }
}

}  // namespace

Task<std::string> Addon::install(Checkpoint check, std::optional<fs::path> source) {
  co_await check();
  if (!archive_) throw Error("This build comes without the Edge Functions runtime");
  std::string from = archive_->source;
  if (source || !is_address(from)) from = source.value_or(options_.description.parent_path() / from);
  {
    Lock lock(mutex_);
    if (installing_) co_return operation_.value("id", "");
  }
  const std::string id = new_uuid();
  Fd lock;
  const std::optional<std::string> done = co_await blocking([&]() -> std::optional<std::string> {
    if (ready()) try {
        const auto lease = this->lease();
        {
          Lock guard(mutex_);
          if (operation_.value("state", "") == "complete") return operation_.value("id", "");
        }
        progress(id, "complete", archive_->size);
        return id;
      } catch (const Error&) {  // a damaged one is installed again
        if (ready()) throw;
      }
    lock = exclusive();
    {
      Lock guard(mutex_);
      if (installing_) throw Error("Installation already running");
      installing_ = true;
      cancelled_ = Signal();
    }
    try {
      progress(id, "downloading", 0);
    } catch (...) {
      Lock guard(mutex_);
      installing_ = false;
      throw;
    }
    return std::nullopt;
  });
  if (done) co_return *done;
  tasks_.start(co_await boost::asio::this_coro::executor, "installing the Edge Functions runtime",
               run(id, std::move(lock), std::move(check), std::move(from)));
  co_return id;
}

Task<> Addon::run(std::string id, Fd lock, Checkpoint check, std::string source) {
  Signal cancelled;
  {
    Lock guard(mutex_);
    cancelled = cancelled_;
  }
  const Checkpoint checked = [check, cancelled]() -> Task<> {
    if (cancelled.raised()) throw named_error("operation_cancelled");
    return check();
  };
  const auto failure = co_await outcome(bring(id, checked, std::move(source)));
  co_await outcome(blocking([&] {
    std::error_code ignored;
    fs::remove(store_ / part_name, ignored);
    progress(id, failure ? "failed" : "complete", failure ? 0 : archive_->size,
             failure ? std::optional(failure->message()) : std::nullopt);
  }));
  lock.reset();
  Lock guard(mutex_);
  if (!failure) damaged_.reset();
  installing_ = false;
}

Task<> Addon::bring(std::string id, Checkpoint check, std::string source) {
  const fs::path part = store_ / part_name;
  Fd to = co_await blocking([&] {
    fs::remove(part);
    return files::private_file(part);
  });
  std::uint64_t received = 0, told = 0;
  const Receive keep = [&](std::string_view piece) {
    received += piece.size();
    if (received > archive_->size) throw Error("Addon download exceeds size limit");
    files::write(to, piece);
    if (received > told + progress_step) progress(id, "downloading", told = received);
  };
  co_await (is_address(source) ? download(source, archive_->size, keep, check) : copy(source, keep, check));
  if (received != archive_->size) throw Error("Addon download size mismatch");
  to.reset();
  co_await blocking([&] { progress(id, "verifying", received); });

  Signal cancelled;
  {
    Lock guard(mutex_);
    cancelled = cancelled_;
  }
  const auto staging = co_await blocking([&] {
    auto staging = std::make_shared<Staging>(store_ / (".install-" + random_letters()));
    unpack(part, *archive_, staging->path, [&] {
      if (cancelled.raised()) throw named_error("operation_cancelled");
    });
    return staging;
  });
  co_await check();
  co_await try_out(staging->path, check);
  co_await check();
  co_await blocking([&] { activate(staging->path); });
}

// Lets it run a function that says who runs it.
Task<> Addon::try_out(fs::path staged, Checkpoint check) {
  const auto folder = co_await blocking([&] {
    auto folder = std::make_shared<Staging>(store_ / (".probe-" + random_letters()));
    files::private_dir(folder->path / "function");
    files::atomic_write(
        folder->path / "function" / "main.ts",
        "export default {fetch(){return Response.json({deno:Deno.version.deno,arch:Deno.build.arch})}};");
    return folder;
  });
  const Json expected = {{"deno", archive_->version}, {"arch", archive_->processor}};
  Workbench bench = {.runtime_program = options_.runtime_program,
                     .cache_directory = options_.data_directory / "cache",
                     .folder = folder->path,
                     .telemetry = options_.telemetry,
                     .project = records::new_id(),
                     .function_api_url = "http://addon-probe.localhost:9",
                     .functions = {.functions = {{"prepare", folder->path / "function"}}, .addon = staged}};
  co_await use(std::move(bench), std::move(check), [expected](Ask ask) {
    return [](Ask ask, Json expected) -> Task<> {
      const std::string answer =
          co_await at_most(90s, ask("/", 4095, Error("The Edge Functions runtime doesn't start here")));
      if (json::parse(answer) != expected)
        throw named_error("addon_incompatible", ": guest runtime identity mismatch");
    }(std::move(ask), expected);
  });
}

void Addon::activate(const fs::path& staged) {
  const fs::path retired = store_ / (".retired-" + new_uuid());
  const bool replaces = fs::exists(fs::symlink_status(folder()));
  if (replaces) fs::rename(folder(), retired);
  try {
    fs::rename(staged, folder());
  } catch (...) {
    std::error_code ignored;
    if (replaces) fs::rename(retired, folder(), ignored);
    throw;
  }
  files::flush_directory(store_);
  std::error_code ignored;
  fs::remove_all(retired, ignored);
  try {
    prune();
  } catch (const std::exception&) {  // they only take room
  }
}

void Addon::cancel(const std::string& operation) {
  Lock lock(mutex_);
  if (operation_.value("id", Json()) != operation)
    throw Error("Installation operation changed; refresh before cancelling");
  cancelled_.raise();
}

Task<> Addon::installed() {
  co_await tasks_.join();
  Lock lock(mutex_);
  const Json error = operation_.value("error", Json());
  if (error.is_string()) throw Error(error);
}

Task<> Addon::shutdown() {
  {
    Lock lock(mutex_);
    cancelled_.raise();
  }
  co_await tasks_.join();
}

}  // namespace kivo::functions
