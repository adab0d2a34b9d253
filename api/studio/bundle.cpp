/*
 * Checks a folder of static pages against its manifest and keeps the latest outcome for those who
 * serve them. Opening reads the manifest, hashes each file that it names, and yields an Assets
 * only if they all pass. Bundle hands that object out by shared pointer, so whoever holds the old
 * one can finish with it while a retry puts another, or none, in its place. The mutex guards just
 * the pointer and the count of failures; the slow reading goes on outside it.
 */
#include "api/studio/bundle.h"

#include <algorithm>

#include "common/async/blocking.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/record.h"
#include "common/text.h"

namespace kivo::studio {
namespace fs = std::filesystem;
namespace {

struct Manifest {
  std::string format;
  std::uint32_t api_version = 0;
  std::string studio;
  std::map<std::string, std::string> files;
};
BOOST_DESCRIBE_STRUCT(Manifest, (), (format, api_version, studio, files))

constexpr std::size_t largest_file = 256 << 20;
// Also what file_for answers for page addresses, so open insists that the manifest names it.
constexpr const char* shell = "_shell.html";

bool is_asset_path(std::string_view path) { return is_plain_path(path) && path.find('\\') == path.npos; }

void check_file(const fs::path& directory, const std::string& name, const std::string& digest) {
  if (!is_asset_path(name)) throw Error("Invalid Studio asset path");
  // Resolves symbolic links and ".." and fails when nothing is there, so the next check sees where
  // the file really lies.
  const fs::path file = within("Studio asset missing", [&] { return fs::canonical(directory / name); });
  // Compares whole components: with "/b/public" as the directory, "/b/public2/x" stops at
  // "public2" and counts as outside.
  const auto end = std::mismatch(directory.begin(), directory.end(), file.begin(), file.end());
  if (end.first != directory.end() || !fs::is_regular_file(file)) throw Error("Studio asset escapes bundle");
  // The digests are compared as text, so the manifest must write them just as to_hex does.
  if (crypto::to_hex(crypto::sha256(files::read(file, largest_file))) != digest)
    throw Error("Studio asset integrity check failed: " + name);
}

}  // namespace

std::shared_ptr<const Assets> Assets::open(const fs::path& bundle) {
  const auto manifest = record::from_text<Manifest>(files::read(bundle / "manifest.json", largest_file));
  if (manifest.format != "kivo-desktop-static-studio" || manifest.api_version != 1)
    throw Error("Incompatible Studio assets; rebuild with npm run admin:static");
  if (!manifest.files.contains(shell)) throw Error("Studio shell is missing from manifest");
  // Must be canonical, since check_file looks for it at the start of canonical paths.
  const fs::path directory = fs::canonical(bundle / "studio" / "public");
  for (const auto& [name, digest] : manifest.files) check_file(directory, name, digest);
  return std::make_shared<Assets>(Assets{directory, manifest.studio, manifest.files});
}

std::optional<std::string> Assets::file_for(const std::string& path) const {
  if (!is_asset_path(path)) return std::nullopt;
  if (files.contains(path)) return path;
  // Without a "/", both are the whole path: npos + 1 is 0.
  const std::string first = path.substr(0, path.find('/')), last = path.substr(path.rfind('/') + 1);
  // A dot in the last part means a file, so a missing script gets no HTML in its stead.
  const bool is_page =
      (first == "org" || first == "project" || first == "organizations") && last.find('.') == last.npos;
  return is_page ? std::optional<std::string>(shell) : std::nullopt;
}

Bundle::Bundle(fs::path directory) : directory_(std::move(directory)) {
  try {
    assets_ = Assets::open(directory_);
  } catch (const std::exception&) {
    failures_ = 1;
  }
}

std::shared_ptr<const Assets> Bundle::assets() const {
  Lock lock(mutex_);
  return assets_;
}

std::uint64_t Bundle::failures() const {
  Lock lock(mutex_);
  return failures_;
}

void Bundle::take(std::shared_ptr<const Assets> assets) {
  Lock lock(mutex_);
  // Counts before the move below, which leaves the pointer empty.
  failures_ += !assets;
  assets_ = std::move(assets);
}

Task<> Bundle::retry() {
  const auto permit = retries_.try_take();
  if (!permit) throw Error("Asset validation already running");
  try {
    take(co_await blocking([&] { return Assets::open(directory_); }));
  } catch (const std::exception&) {
    // A failed retry also withdraws assets that were opened well before.
    take(nullptr);
    throw Error("Static Studio assets are missing, corrupt or incompatible");
  }
}

}  // namespace kivo::studio
