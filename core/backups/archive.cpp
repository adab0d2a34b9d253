#include "core/backups/archive.h"

#include <fcntl.h>
#include <openssl/crypto.h>
#include <sys/stat.h>

#include <algorithm>

#include "common/beneath.h"
#include "common/clock.h"
#include "common/desktop_protocol.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/text.h"
#include "core/backups/gzip.h"
#include "core/backups/limits.h"
#include "core/backups/tar.h"
#include "core/records/rules.h"

namespace kivo::backups {
namespace fs = std::filesystem;
namespace {

constexpr std::size_t most_trailing = 1 << 20;

// Overwrites a secret when it is done with.
struct Forget {
  std::string& secret;
  ~Forget() { OPENSSL_cleanse(secret.data(), secret.size()); }
};

// ------------------------------------------------------------------------------------------ Writing

class Tree {
 public:
  Tree(TarWriter& archive, const fs::path& root) : archive_(archive), root_(root) {}

  void add(const std::string& part) {
    struct stat about;
    const fs::path folder = root_ / part;
    if (lstat(folder.c_str(), &about)) throw Error::system("cannot read " + folder.string());
    add(part, about);
    beneath::walk(folder,
                  [&](const std::string& path, const struct stat& found) { add(part + "/" + path, found); });
  }

 private:
  void add(const std::string& path, const struct stat& about) {
    const bool file = S_ISREG(about.st_mode);
    if (!file && !S_ISDIR(about.st_mode))
      throw Error("Backups cannot contain links or special files: " + path);
    contents_.add_entry(path, file ? std::optional<std::uint64_t>(about.st_size) : std::nullopt);
    file ? add_file(path) : archive_.begin(path, about);
  }

  void add_file(const std::string& path) {
    const Fd file = beneath::open_file(root_, path);
    struct stat about;
    if (fstat(file.get(), &about)) throw Error::system("cannot read " + path);
    if (about.st_nlink != 1) throw Error("Backups cannot contain hard links: " + path);
    const auto size = static_cast<std::uint64_t>(about.st_size);
    archive_.begin(path, about);
    FileSource source(file);
    for (std::uint64_t left = size; left;) {
      const std::size_t count = source.read(buffer_, std::min<std::uint64_t>(left, sizeof buffer_));
      if (!count) throw Error(path + " has become shorter meanwhile");
      archive_.data({buffer_, count});
      left -= count;
    }
    archive_.end();
  }

  TarWriter& archive_;
  const fs::path& root_;
  Contents contents_{Contents::Way::in};
  char buffer_[64 * 1024];
};

// ------------------------------------------------------------------------------------------ Reading

Manifest read_manifest(const std::string& text) {
  Manifest manifest = within("Invalid backup manifest", [&] { return record::from_text<Manifest>(text); });
  if (manifest.format != 1) throw Error("Unsupported backup format");
  if (manifest.runtime != desktop::runtime_build_tag ||
      manifest.project.runtime_build != desktop::runtime_build_tag)
    throw named_error("backup_of_other_version");
  if (manifest.os != "macos" || manifest.arch != "aarch64")
    throw Error("Backup requires the same operating system and architecture");
  records::validate_site_url(manifest.project.site_url);
  if (manifest.project.public_api_url) records::validate_public_api(*manifest.project.public_api_url);
  records::validate_origins(manifest.project.allowed_origins);
  records::validate(manifest.project.auth, manifest.secrets);
  for (const auto& [name, value] : manifest.secrets.functions) records::validate_function_secret(name, value);
  return manifest;
}

bool is_manifest(std::string_view path) {
  while (path.ends_with('/')) path.remove_suffix(1);
  return path == "manifest.json";
}

constexpr const char* repeated = "Duplicate or excessive archive entries";

void unpack_file(TarReader& archive, const TarReader::Header& header, const fs::path& target,
                 Flushing& flushing) {
  const Fd file(open(target.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600));
  if (!file && errno == EEXIST) throw Error(repeated);
  if (!file) throw Error::system("cannot unpack " + target.string());
  require_room(file, header.size);
  char bytes[64 * 1024];
  std::uint64_t size = 0;
  while (const std::size_t count = archive.read(bytes, sizeof bytes)) {
    files::write(file, {bytes, count});
    flushing.wrote(count);
    size += count;
  }
  if (size != header.size) throw Error("Truncated archive entry");
}

class Unpacker {
 public:
  Unpacker(TarReader& archive, const fs::path& destination) : archive_(archive), destination_(destination) {}

  Manifest run() {
    while (auto header = archive_.next()) take(*header);
    if (long_path_) throw Error("Dangling archive path header");
    if (!manifest_) throw Error("Backup manifest missing");
    return std::move(*manifest_);
  }

 private:
  void take(TarReader::Header& header) {
    if (++headers_ > most_headers) throw Error("Excessive archive headers");
    if (header.type == 'L') return take_long_path(header);
    const std::string path = long_path_ ? std::move(*long_path_) : std::move(header.path);
    long_path_.reset();
    if (header.type != '0' && header.type != '5')
      throw Error("Links and special archive entries are forbidden");
    if (is_manifest(path)) {
      if (manifest_) throw Error(repeated);
      if (header.size > largest_manifest || header.type != '0') throw Error("Invalid backup manifest");
      manifest_ = read_manifest(archive_.read_all());
      return;
    }
    if (!manifest_) throw Error("The manifest must be first");
    const bool folder = header.type == '5';
    if (folder && header.size) throw Error("Directory entry contains data");
    const fs::path target =
        destination_ / contents_.add_entry(path, folder ? std::nullopt : std::optional(header.size));
    if (folder) return make_folder(target);
    if (fs::path(path).filename() != target.filename()) throw Error("Invalid archive path");  // "a/", "a/."
    if (target.parent_path() != made_) make_folder(made_ = target.parent_path());
    unpack_file(archive_, header, target, flushing_);
  }

  // With those above it that are missing: one short entry may need many, and each takes its room.
  void make_folder(const fs::path& path) {
    if (fs::is_directory(fs::symlink_status(path))) return;
    make_folder(path.parent_path());
    if (++folders_ > most_entries) throw Error("Archive contains too many folders");
    require_room(place_, 4096);
    files::private_dir(path);
  }

  void take_long_path(const TarReader::Header& header) {
    if (long_path_ || !manifest_ || header.size > longest_link) throw Error("Invalid long archive path");
    std::string path = archive_.read_all();
    if (path.empty() || path.back() != '\0') throw Error("Unterminated archive path");
    path.pop_back();
    check_archive_path(path);
    long_path_ = std::move(path);
  }

  TarReader& archive_;
  const fs::path& destination_;
  const Fd place_{open(destination_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)};
  Flushing flushing_{place_};
  fs::path made_;
  std::optional<Manifest> manifest_;
  std::optional<std::string> long_path_;
  Contents contents_{Contents::Way::out};
  std::size_t headers_ = 0, folders_ = 0;
};

// What follows the archive proves that nothing before it was changed, so it is read to its end.
void read_rest(Source& source) {
  char bytes[8192];
  std::size_t size = 0;
  while (const std::size_t count = source.read(bytes, sizeof bytes))
    if ((size += count) > most_trailing) throw Error("Excessive trailing archive data");
}

}  // namespace

void encode(const fs::path& project, const Manifest& manifest, std::string passphrase, Fd output, Check check,
            const Stretch& stretch) {
  const Forget forget{passphrase};
  FileSink file(output, largest_archive, std::move(check));
  const auto encrypted = encrypt(passphrase, file, stretch);
  const auto packed = gzip(*encrypted);
  TarWriter archive(*packed);

  const std::string text = record::to_text(manifest);
  if (text.size() > largest_manifest) throw Error("Backup manifest too large");
  struct stat about {};
  about.st_mode = S_IFREG | 0600;
  about.st_size = static_cast<off_t>(text.size());
  archive.begin("manifest.json", about);
  archive.data(text);
  archive.end();

  const auto tree = std::make_unique<Tree>(archive, project);
  for (const std::string_view part : parts)
    if (fs::exists(fs::symlink_status(project / part))) tree->add(std::string(part));
  archive.finish();
  files::flush(output);
}

Manifest decode(Fd input, std::string passphrase, const fs::path& destination, Check check,
                const Stretch& stretch) {
  const Forget forget{passphrase};
  struct stat about;
  if (fstat(input.get(), &about)) throw Error::system("cannot read the backup");
  if (static_cast<std::uint64_t>(about.st_size) > largest_archive)
    throw Error("Archive exceeds " + size_text(largest_archive));
  FileSource file(input, std::move(check));
  const auto plain = decrypt(passphrase, file, stretch);
  const auto unpacked = gunzip(*plain);
  TarReader archive(*unpacked);
  Manifest manifest = Unpacker(archive, destination).run();
  read_rest(*unpacked);
  if (!beneath::has_file(destination, "postgres/PG_VERSION"))
    throw Error("Backup contains no initialized database");
  // All at once: a flush for each file would take many times as long.
  const Fd directory(open(destination.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!directory || syncfs(directory.get()))
    throw Error::system("cannot write the restored files to the disk");
  return manifest;
}

}  // namespace kivo::backups
