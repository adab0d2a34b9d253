#include "core/functions/addon.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <boost/asio/this_coro.hpp>

#include "common/async/blocking.h"
#include "common/error.h"
#include "common/files.h"
#include "common/ids.h"
#include "common/print.h"
#include "core/functions/workbench.h"
#include "core/records/rules.h"

namespace kivo::functions {
namespace fs = std::filesystem;
namespace {

constexpr size_t largest_record = 16'384, step = 1 << 20;
constexpr const char *record_name = "operation.json", *lock_name = "lease.lock", *part_name = "download.part";

std::optional<ArchiveDescription> read_description(const fs::path& path) {
  const auto text = path.empty() ? std::nullopt : files::read_if_present(path, largest_record);
  if (!text) return std::nullopt;
  return within("The description of the Edge Functions runtime can't be read",
                [&] { return record::from_text<ArchiveDescription>(*text); });
}

Json read_record(const fs::path& path) {
  if (!fs::is_regular_file(fs::symlink_status(path))) return Json::object();
  try {
    Json record = json::parse(files::read(path, largest_record));
    if (record.is_object()) return record;
  } catch (const Error&) {  // as below
  }
  return {{"state", "failed"}, {"error", "Addon operation record is damaged; retry installation"}};
}

// "deno-0123456789abcdef"
bool is_artifact(const std::string& name) {
  return name.size() == 21 && name.starts_with("deno-") &&
         name.find_first_not_of("0123456789abcdefABCDEF", 5) == name.npos;
}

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

}  // namespace

bool can_run(const Json& capabilities) {
  return capabilities.is_object() && capabilities.value("compute", Json()) == true &&
         capabilities.value("addon_protocol", Json()) == 1;
}

Addon::Addon(Options options)
    : options_(std::move(options)),
      store_(options_.data_directory / "addons" / "edge-functions"),
      archive_(read_description(options_.description)) {
  try {
    files::private_dir(store_);
    operation_ = read_record(store_ / record_name);
    const Fd lock = files::private_file(store_ / lock_name);
    if (files::try_lock(lock)) recover();
  } catch (const std::exception& error) {  // on a full disk, say: projects run all the same
    print_line("The Edge Functions runtime can't be looked after: " + std::string(error.what()));
  }
  if (archive_ && fs::exists(folder())) try {
      verify_unpacked(folder());
    } catch (const std::exception&) {
      damaged_ = mark();
    }
}

Addon::~Addon() = default;

void Addon::recover() {
  const Json state = operation_.value("state", Json());
  if (state == "downloading" || state == "verifying") {
    operation_["state"] = "failed";
    operation_["error"] = "Installation interrupted; retry to resume with a fresh download";
    files::atomic_write(store_ / record_name, json::to_text(operation_));
  }
  std::vector<fs::path> left;
  for (const auto& entry : fs::directory_iterator(store_)) {
    const std::string name = entry.path().filename();
    if (name.starts_with(".retired-") || name.starts_with(".install-") || name.starts_with(".probe-") ||
        name == part_name || name.ends_with(".tmp"))
      left.push_back(entry.path());
  }
  for (const fs::path& path : left) {
    // One that was taken out of use before the next one had its place.
    if (path.filename().string().starts_with(".retired-") && archive_ && !fs::exists(folder())) try {
        verify_unpacked(path);
        fs::rename(path, folder());
        continue;
      } catch (const std::exception&) {  // it goes
      }
    fs::remove_all(path);
  }
}

// Another installation has another one, whichever process made it.
std::string Addon::mark() const {
  struct stat status = {};
  ::stat((folder() / "verified.sha256").c_str(), &status);
  return std::to_string(status.st_ino) + ":" + std::to_string(status.st_ctim.tv_sec) + ":" +
         std::to_string(status.st_ctim.tv_nsec);
}

bool Addon::ready() const {
  if (!archive_ || !is_unpacked(folder(), *archive_)) return false;
  std::lock_guard lock(mutex_);
  return !damaged_ || *damaged_ != mark();
}

std::shared_ptr<void> Addon::lease() {
  auto lock = std::make_shared<Fd>(files::private_file(store_ / lock_name));
  if (!files::try_lock(*lock, files::Lock::shared)) throw Error("Addon is being installed or removed");
  if (!ready()) throw Error("addon_required: install the Edge Functions runtime");
  try {
    verify_unpacked(folder());
  } catch (const std::exception&) {
    {
      std::lock_guard guard(mutex_);
      damaged_ = mark();
    }
    throw Error::because("addon_incompatible: runtime files are damaged; reinstall the addon");
  }
  return lock;
}

Fd Addon::exclusive() const {
  Fd lock = files::private_file(store_ / lock_name);
  if (!files::try_lock(lock)) throw Error("Stop projects using Edge Functions before changing the runtime");
  return lock;
}

Json Addon::status(bool supported) const {
  const bool installed = ready();
  std::lock_guard lock(mutex_);
  std::string state = "not_installed";
  const Json recorded = operation_.value("state", Json());
  if (installing_)
    state = recorded.is_string() ? recorded.get<std::string>() : "downloading";
  else if (installed)
    state = "ready";
  else if (damaged_ && fs::exists(folder()))
    state = "incompatible";
  else if (recorded == "failed")
    state = "failed";
  Json status = {{"artifactId", artifact()},
                 {"downloadBytes", archive_ ? archive_->size : 0},
                 {"downloadUrl", archive_ ? archive_->source : ""},
                 {"engineSupported", supported},
                 {"installed", installed},
                 {"operation", operation_},
                 {"ready", supported && installed},
                 {"state", state},
                 {"manifest", nullptr}};
  if (archive_)
    status["manifest"] = {{"format", 1},
                          {"artifactId", artifact()},
                          {"runtime", "deno"},
                          {"runtimeVersion", archive_->version},
                          {"processor", archive_->processor},
                          {"filesystemFormat", 3},
                          {"addonProtocol", 1},
                          {"sha256", archive_->sha256},
                          {"downloadBytes", archive_->size},
                          {"maxExpandedBytes", most_expanded},
                          {"maxEntries", most_entries}};
  return status;
}

void Addon::progress(const std::string& id, const std::string& state, std::uint64_t received,
                     const std::optional<std::string>& error) {
  const Json record = {{"id", id},
                       {"state", state},
                       {"receivedBytes", received},
                       {"totalBytes", archive_ ? archive_->size : 0},
                       {"error", error ? Json(*error) : Json()}};
  files::atomic_write(store_ / record_name, json::to_text(record));
  std::lock_guard lock(mutex_);
  operation_ = record;
}

// ------------------------------------------------------------------------------------ Installing

Task<std::string> Addon::install(Checkpoint check, std::optional<fs::path> source) {
  co_await check();
  if (!archive_) throw Error("This build comes without the Edge Functions runtime");
  {
    std::lock_guard lock(mutex_);
    if (installing_) co_return operation_.value("id", "");
  }
  const std::string id = new_uuid();
  auto lock = std::make_shared<Fd>();
  const std::optional<std::string> done = co_await blocking([&]() -> std::optional<std::string> {
    if (ready()) try {
        const auto lease = this->lease();
        {
          std::lock_guard guard(mutex_);
          if (operation_.value("state", "") == "complete") return operation_.value("id", "");
        }
        progress(id, "complete", archive_->size);
        return id;
      } catch (const Error&) {  // a damaged one is installed again
        if (ready()) throw;
      }
    *lock = exclusive();
    {
      std::lock_guard guard(mutex_);
      if (installing_) throw Error("Installation already running");
      installing_ = true;
      cancelled_ = Signal();
    }
    try {
      progress(id, "downloading", 0);
    } catch (...) {
      std::lock_guard guard(mutex_);
      installing_ = false;
      throw;
    }
    return std::nullopt;
  });
  if (done) co_return *done;
  tasks_.start(co_await boost::asio::this_coro::executor, "installing the Edge Functions runtime",
               run(id, std::move(*lock), std::move(check),
                   source.value_or(options_.description.parent_path() / archive_->source)));
  co_return id;
}

Task<> Addon::run(std::string id, Fd lock, Checkpoint check, fs::path source) {
  Signal cancelled;
  {
    std::lock_guard guard(mutex_);
    cancelled = cancelled_;
  }
  const Checkpoint checked = [check, cancelled]() -> Task<> {
    if (cancelled.raised()) throw Error("operation_cancelled");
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
  std::lock_guard guard(mutex_);
  if (!failure) damaged_.reset();
  installing_ = false;
}

// The whole way of a download, from a file of this machine.
Task<> Addon::bring(std::string id, Checkpoint check, fs::path source) {
  const fs::path part = store_ / part_name;
  auto from = std::make_shared<Fd>(), to = std::make_shared<Fd>();
  co_await blocking([&] {
    *from = Fd(::open(source.c_str(), O_RDONLY | O_CLOEXEC));
    if (!*from) throw Error::system("The Edge Functions runtime isn't in " + source.string());
    struct stat status = {};
    if (::fstat(from->get(), &status) != 0 || !S_ISREG(status.st_mode) ||
        std::uint64_t(status.st_size) != archive_->size)
      throw Error("Addon download size mismatch");
    fs::remove(part);
    *to = files::private_file(part);
  });
  for (std::uint64_t received = 0; received < archive_->size;) {
    co_await check();
    co_await blocking([&] {
      std::string piece(std::min<std::uint64_t>(4 * step, archive_->size - received), '\0');
      const ssize_t count = ::read(from->get(), piece.data(), piece.size());
      if (count < 0) throw Error::system("cannot read " + source.string());
      if (count == 0) throw Error("Addon download size mismatch");
      files::write(*to, {piece.data(), size_t(count)});
      received += std::uint64_t(count);
      progress(id, "downloading", received);
    });
  }
  from->reset();
  to->reset();
  co_await blocking([&] { progress(id, "verifying", archive_->size); });

  Signal cancelled;
  {
    std::lock_guard guard(mutex_);
    cancelled = cancelled_;
  }
  const auto staging = co_await blocking([&] {
    auto staging = std::make_shared<Staging>(store_ / (".install-" + random_letters()));
    unpack(part, *archive_, staging->path, [&] {
      if (cancelled.raised()) throw Error("operation_cancelled");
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
                     .functions = {.functions = {{"prepare", folder->path / "function"}}, .runtime = staged}};
  co_await use(std::move(bench), std::move(check), [expected](Ask ask) {
    return [](Ask ask, Json expected) -> Task<> {
      const std::string answer = co_await ask("/", 4095, "The Edge Functions runtime doesn't start here");
      if (json::parse(answer) != expected) throw Error("addon_incompatible: guest runtime identity mismatch");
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

void Addon::prune() {
  std::vector<fs::path> others;
  for (const auto& entry : fs::directory_iterator(store_))
    if (entry.is_directory() && !entry.is_symlink() && is_artifact(entry.path().filename()) &&
        entry.path().filename() != artifact())
      others.push_back(entry.path());
  for (const fs::path& other : others) fs::remove_all(other);
}

// --------------------------------------------------------------------------------------- The rest

void Addon::remove() {
  const Fd lock = exclusive();
  if (archive_) fs::remove_all(folder());
  prune();
  progress("", "not_installed", 0);
  std::lock_guard guard(mutex_);
  damaged_.reset();
}

void Addon::cancel(const std::string& operation) {
  std::lock_guard lock(mutex_);
  if (operation_.value("id", Json()) != operation)
    throw Error("Installation operation changed; refresh before cancelling");
  cancelled_.raise();
}

Task<> Addon::installed() {
  co_await tasks_.join();
  std::lock_guard lock(mutex_);
  const Json error = operation_.value("error", Json());
  if (error.is_string()) throw Error(error);
}

Task<> Addon::shutdown() {
  {
    std::lock_guard lock(mutex_);
    cancelled_.raise();
  }
  co_await tasks_.join();
}

}  // namespace kivo::functions
