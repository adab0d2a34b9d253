#include "core/functions/preparation.h"

#include <fcntl.h>

#include <boost/url/parse.hpp>
#include <cstdlib>

#include "common/async/blocking.h"
#include "common/crypto.h"
#include "common/failures.h"
#include "common/files.h"
#include "core/functions/prepared.h"
#include "core/functions/texts.h"

namespace kivo::functions {
namespace fs = std::filesystem;
namespace {

using namespace std::chrono_literals;

constexpr const char* preparation = "preparation.json";
constexpr size_t largest_import_map = 9 << 20;

void lay_out(const fs::path& version, const std::string& entrypoint) {
  files::atomic_write(version / preparation, json::to_text({{"entrypoint", entrypoint}}));
  const auto given = files::read_if_present(version / "deno.json", largest_import_map);
  Json configuration = given ? json::parse(*given) : Json::object();
  configuration["nodeModulesDir"] = "none";
  files::atomic_write(version / "deno.json", json::to_text(configuration));
}

// Not yet on the disk itself, which would take a moment for each of thousands.
void keep(const fs::path& version, const PreparedFile& file, const std::string& content) {
  if (content.size() != file.bytes || crypto::to_hex(crypto::sha256(content)) != file.sha256)
    throw Error("Dependency integrity check failed");
  const fs::path path = version / file.path;
  if (!fs::exists(path.parent_path())) files::private_dir(path.parent_path());
  files::write(files::private_file(path), content);
}

// The first of these writes all of them, as they came together.
void flush_all(const fs::path& version, const std::vector<PreparedFile>& files) {
  for (const PreparedFile& file : files) files::flush(files::private_file(version / file.path));
}

Task<> fetch(Ask ask, fs::path version) {
  const std::string index = co_await ask("/prepare", largest_index, named_error("no_dependencies"));
  const auto files = read_index(json::parse(index));
  for (size_t i = 0; i < files.size(); ++i) {
    const std::string content =
        co_await ask("/file/" + std::to_string(i), files[i].bytes, Error("Dependency transfer failed"));
    co_await blocking([&] { keep(version, files[i], content); });
  }
  co_await blocking([&] {
    flush_all(version, files);
    files::atomic_write(version / prepared_record, index);
    fs::remove(version / preparation);
  });
}

}  // namespace

Registries chosen_registries() {
  Registries chosen;
  chosen.environment["NO_COLOR"] = "1";  // what they print is kept as text
  for (const char* name : {"NPM_CONFIG_REGISTRY", "JSR_URL"}) {
    const char* value = std::getenv(name);
    if (!value || !*value) continue;
    const auto url = boost::urls::parse_uri(value);
    if (!url || (url->scheme() != "http" && url->scheme() != "https") || url->host().empty())
      throw Error(std::string(name) + " is no address of a registry");
    const std::string port = url->has_port()            ? std::string(url->port())
                             : url->scheme() == "https" ? "443"
                                                        : "80";
    chosen.environment[name] = value;
    chosen.outbound.push_back(url->host() + ":" + port);
  }
  return chosen;
}

Task<> prepare(Workbench bench, fs::path version, std::string name, std::string entrypoint,
               Checkpoint check) {
  co_await blocking([&] { lay_out(version, entrypoint); });
  const Registries registries = chosen_registries();
  bench.functions.functions = {{name, version, std::string(preparing_program())}};
  bench.functions.environment = registries.environment;
  bench.functions.outbound = registries.outbound;
  co_await use(std::move(bench), std::move(check), [version](Ask ask) -> Task<> {
    // A closure's captures go with it, so the rest gets its own.
    return [](Ask ask, fs::path version) -> Task<> {
      try {
        co_await at_most(5min, fetch(std::move(ask), std::move(version)));
      } catch (const Error& error) {
        if (error.code() == "timed_out") throw named_error("slow_dependencies");
        throw;
      }
    }(std::move(ask), version);
  });
}

}  // namespace kivo::functions
