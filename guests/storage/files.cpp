#include "guests/storage/files.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <utility>
#include <vector>

namespace kivo::guests::storage {
namespace {

const std::string root = "/data/";
constexpr std::int64_t between_syncs = 16 << 20;  // so that none of them takes long

std::string incoming(const std::string& name) { return root + "incoming/" + name; }
std::string growing(const std::string& name) { return root + "uploads/" + name; }
const std::string all_marks = root + "doubts/";
std::string marks;  // of our database
std::string mark(const std::string& name) { return marks + name; }

// "" for what is no version of ours: rows can be written by others, too.
std::string place(const std::string& version) {
  if (version.size() != 32 || version.find_first_not_of("0123456789abcdef") != version.npos) return "";
  return root + version.substr(0, 2) + "/" + version;
}

bool write_all(int file, std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t count = ::write(file, bytes.data(), bytes.size());
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    bytes.remove_prefix(size_t(count));
  }
  return true;
}

// Gives a whole file its place, and makes sure that it stays there. Until its row is there, too, it's in
// doubt.
bool settle(const std::string& from, const std::string& version) {
  const std::string to = place(version), folder = root + version.substr(0, 2);
  if (to.empty() || (mkdir(folder.c_str(), 0700) && errno != EEXIST)) return false;
  doubt_version(version);
  if (rename(from.c_str(), to.c_str())) return false;
  const int directory = open(folder.c_str(), O_RDONLY | O_DIRECTORY);
  if (directory >= 0) {
    fsync(directory);  // where the machine can
    close(directory);
  }
  return true;
}

std::set<std::string> undecided;

struct Seen {
  std::string name;
  std::int64_t written;  // in milliseconds
};

// What lies in a folder, which is made if it's missing. None if it can't be used.
std::optional<std::vector<Seen>> look_into(const std::string& folder) {
  if (mkdir(folder.c_str(), 0700) && errno != EEXIST) return {};
  DIR* directory = opendir(folder.c_str());
  if (!directory) return {};
  std::vector<Seen> found;
  while (const dirent* entry = readdir(directory)) {
    struct stat about;
    if (entry->d_name[0] == '.' || stat((folder + entry->d_name).c_str(), &about)) continue;
    found.push_back({entry->d_name, about.st_mtim.tv_sec * 1000LL + about.st_mtim.tv_nsec / 1000000});
  }
  closedir(directory);
  return found;
}

}  // namespace

// Uploads that stall are ended within minutes; those that can be resumed last a day.
bool prepare_files(std::int64_t alone_since, const std::string& database) {
  constexpr std::int64_t hour = 60 * 60 * 1000;
  const std::int64_t now = time(nullptr) * 1000LL;
  // Who wrote long ago doesn't any more, nor who wrote when the clock was ahead.
  auto has_ended = [now, alone_since](const Seen& file) {
    return file.written < std::max(alone_since, now - hour) || file.written > now + hour;
  };
  const auto arriving = look_into(incoming("")), resumable = look_into(growing("")),
             others = look_into(all_marks);
  marks = all_marks + (database.empty() ? "" : database + "/");
  const auto ours = look_into(marks);
  if (!arriving || !resumable || !others || !ours) return false;
  for (const Seen& file : *arriving)
    if (has_ended(file)) unlink(incoming(file.name).c_str());
  for (const Seen& file : *resumable)
    if (file.written < now - 48 * hour) unlink(growing(file.name).c_str());
  for (const Seen& file : *ours)
    if (has_ended(file) && !place(file.name).empty()) undecided.insert(file.name);
  return true;
}

std::set<std::string> undecided_versions() { return std::exchange(undecided, {}); }

void decide_version(const std::string& version, bool has_row, bool goes_on_growing) {
  if (!has_row) goes_on_growing ? Growing::go_on(version) : remove_version(version);
  if (has_row || !goes_on_growing) Growing::remove(version);
  trust_version(version);
}

void doubt_version(const std::string& version) {
  if (place(version).empty()) return;
  const int file = open(mark(version).c_str(), O_WRONLY | O_CREAT, 0600);
  if (file >= 0) close(file);
}

void trust_version(const std::string& version) {
  if (!place(version).empty()) unlink(mark(version).c_str());
}

void remove_version(const std::string& version) {
  if (const std::string path = place(version); !path.empty()) unlink(path.c_str());
  trust_version(version);
}

NewFile::NewFile(bool summed) : file_(open(incoming(version).c_str(), O_WRONLY | O_CREAT | O_EXCL, 0600)) {
  if (summed) hash_.emplace(HashKind::md5);
}

NewFile::~NewFile() {
  if (file_ >= 0) close(file_);
  if (!kept_) unlink(incoming(version).c_str());
}

bool NewFile::write(std::string_view bytes) {
  if (file_ < 0 || !write_all(file_, bytes)) return false;
  if (hash_) hash_->add(bytes);
  size_ += std::int64_t(bytes.size());
  if ((unsaved_ += std::int64_t(bytes.size())) < between_syncs) return true;
  unsaved_ = 0;
  return !fdatasync(file_);
}

bool NewFile::keep() { return kept_ = file_ >= 0 && !fsync(file_) && settle(incoming(version), version); }

std::int64_t Growing::size(const std::string& id) {
  struct stat about;
  return stat(growing(id).c_str(), &about) ? -1 : about.st_size;
}

bool Growing::begin(const std::string& id) {
  const int file = open(growing(id).c_str(), O_WRONLY | O_CREAT | O_EXCL, 0600);
  if (file >= 0) close(file);
  return file >= 0;
}

bool Growing::cut(const std::string& id, std::int64_t size) {
  const int file = open(growing(id).c_str(), O_WRONLY);
  const bool fine = file >= 0 && !ftruncate(file, size);
  if (file >= 0) close(file);
  return fine;
}

bool Growing::add(const std::string& id, std::string_view bytes) {
  const int file = open(growing(id).c_str(), O_WRONLY | O_APPEND);
  const bool fine = file >= 0 && write_all(file, bytes);
  if (file >= 0) close(file);
  return fine;
}

bool Growing::save(const std::string& id) {
  const int file = open(growing(id).c_str(), O_WRONLY);
  const bool fine = file >= 0 && !fsync(file);
  if (file >= 0) close(file);
  return fine;
}

bool Growing::keep(const std::string& id) { return settle(growing(id), id); }

void Growing::go_on(const std::string& id) {
  if (const std::string path = place(id); !path.empty()) rename(path.c_str(), growing(id).c_str());
  trust_version(id);
}

void Growing::remove(const std::string& id) { unlink(growing(id).c_str()); }

OpenFile::OpenFile(const std::string& version) {
  const std::string path = place(version);
  struct stat about;
  if (path.empty() || (descriptor = open(path.c_str(), O_RDONLY)) < 0) return;
  if (!fstat(descriptor, &about)) size = about.st_size;
}

OpenFile::~OpenFile() {
  if (descriptor >= 0) close(descriptor);
}

std::string_view OpenFile::read(std::int64_t at, std::int64_t end, std::string& space) const {
  const size_t wanted = size_t(std::min<std::int64_t>(end - at, std::int64_t(space.size())));
  const ssize_t count = pread(descriptor, space.data(), wanted, at);
  return std::string_view(space).substr(0, size_t(std::max<ssize_t>(count, 0)));
}

}  // namespace kivo::guests::storage
