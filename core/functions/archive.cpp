/*
 * Turns the runtime's tar archive into a folder of checked files, and tells later whether they are
 * still the same. unpack() compares the archive's size and digest before libarchive parses it,
 * then writes the entries while it builds an index of their sizes and digests. The index and then
 * the mark are written once the files are flushed. verify_unpacked() reads every indexed file
 * again, whereas is_unpacked() looks just at fs.json and the mark. Long work calls `pause` along
 * the way, which stops it by throwing.
 */
#include "core/functions/archive.h"

#include <archive.h>
#include <archive_entry.h>
#include <sys/stat.h>

#include <memory>

#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"

namespace kivo::functions {
namespace fs = std::filesystem;
namespace {

constexpr size_t piece = 64 << 10, largest_index = 4 << 20;
constexpr const char *index_name = "integrity.json", *mark_name = "verified.sha256";

using Reader = std::unique_ptr<archive, decltype(&archive_read_free)>;

[[noreturn]] void fail(const Reader& reader) {
  const char* why = archive_error_string(reader.get());
  throw Error(std::string("Addon archive can't be read: ") + (why ? why : "it is damaged"));
}

void check_digest(const fs::path& path, const ArchiveDescription& expected,
                  const std::function<void()>& pause) {
  // The size costs no reading, so a wrong download is mostly turned away before any hashing.
  if (fs::file_size(path) != expected.size) throw Error("Addon archive size mismatch");
  const Fd file = files::private_file(path);
  crypto::Sha256 digest;
  std::string buffer(piece, '\0');
  while (true) {
    pause();
    const ssize_t count = ::read(file.get(), buffer.data(), buffer.size());
    if (count < 0) throw Error::system("cannot read " + path.string());
    if (count == 0) break;
    digest.add({buffer.data(), size_t(count)});
  }
  if (crypto::to_hex(digest.finish()) != expected.sha256) throw Error("Addon checksum mismatch");
}

bool stays_inside(const fs::path& path) {
  if (path.empty() || path.is_absolute()) return false;
  // Whole parts are compared: "a/../b" is refused although it would end inside, while "a..b"
  // passes.
  for (const fs::path& part : path)
    if (part == "..") return false;
  return true;
}

// Writes the entry's content and gives what the list says of it.
Json write_file(const Reader& reader, const fs::path& target, std::uint64_t declared) {
  // An archive may list a file without an entry for its folder.
  files::private_dir(target.parent_path());
  const Fd file = files::private_file(target);
  // A target that already holds longer content would otherwise keep its tail, and then match
  // neither the size nor the digest in the index.
  if (ftruncate(file.get(), 0) < 0) throw Error::system("cannot write " + target.string());
  crypto::Sha256 digest;
  std::uint64_t written = 0;
  std::string buffer(piece, '\0');
  while (true) {
    const la_ssize_t count = archive_read_data(reader.get(), buffer.data(), buffer.size());
    if (count < 0) fail(reader);
    if (count == 0) break;
    // Counted before writing, so no more than the header declared reaches the disk. The total in
    // unpack_files() relies on that, as it adds up declared sizes.
    if ((written += std::uint64_t(count)) > declared) throw Error("Addon expansion limit exceeded");
    files::write(file, {buffer.data(), size_t(count)});
    digest.add({buffer.data(), size_t(count)});
  }
  return {{"bytes", written}, {"sha256", crypto::to_hex(digest.finish())}};
}

Json unpack_files(const fs::path& path, const fs::path& folder, const std::function<void()>& pause) {
  const Reader reader(archive_read_new(), archive_read_free);
  // Tar is the one format enabled, and no decompression is, so a compressed archive is refused.
  archive_read_support_format_tar(reader.get());
  if (archive_read_open_filename(reader.get(), path.c_str(), piece) != ARCHIVE_OK) fail(reader);
  Json index = Json::object();
  std::uint64_t expanded = 0;
  size_t entries = 0;
  for (archive_entry* entry;;) {
    pause();
    const int status = archive_read_next_header(reader.get(), &entry);
    if (status == ARCHIVE_EOF) return index;
    // Warnings of libarchive end up here too, since anything but ARCHIVE_OK counts as failure.
    if (status != ARCHIVE_OK) fail(reader);
    const char* name = archive_entry_pathname(entry);
    if (!name || !stays_inside(name)) throw Error("Unsafe addon archive path");
    const bool is_directory = archive_entry_filetype(entry) == AE_IFDIR;
    // A hard link may carry the type of a regular file, so it needs a question of its own.
    if ((!is_directory && archive_entry_filetype(entry) != AE_IFREG) || archive_entry_hardlink(entry))
      throw Error("Addon links are forbidden");
    // A negative size becomes 0, and then the first byte of content is over the limit in
    // write_file().
    const auto size = std::uint64_t(std::max<la_int64_t>(archive_entry_size(entry), 0));
    // Testing the size alone first keeps the sum from overflowing: it adds at most 75,000,000 to
    // at most 75,000,000. Folders count as entries as well, and the 20,001st entry throws.
    if (size > most_expanded || (expanded += size) > most_expanded || entries++ == most_entries)
      throw Error("Addon expansion limit exceeded");
    // "./blobs/a" is written to "blobs/a", while the index keeps the name as the archive spells
    // it. A file called "x/" has no last part to write to and is refused below.
    const fs::path target = folder / fs::path(name).lexically_normal();
    if (is_directory)
      files::private_dir(target);
    else if (!target.has_filename())
      throw Error("Missing addon parent");
    else
      index[name] = write_file(reader, target, size);
  }
}

void flush_all(const fs::path& folder, const Json& index) {
  for (const auto& [name, entry] : index.items()) files::flush(files::private_file(folder / name));
}

}  // namespace

void unpack(const fs::path& archive, const ArchiveDescription& expected, const fs::path& folder,
            const std::function<void()>& pause) {
  check_digest(archive, expected, pause);
  const fs::path content = folder / "deno";
  files::private_dir(content);
  const Json index = unpack_files(archive, content, pause);
  const Json description = json::parse(files::read(content / "fs.json", most_expanded));
  if (!description.is_object() || !description.value("fsroot", Json()).is_array() ||
      !fs::is_directory(content / "blobs"))
    throw Error("Invalid Deno filesystem");
  // Flushed before the index and the mark are written, so that a crash doesn't leave a mark beside
  // files whose content was lost.
  flush_all(content, index);
  files::atomic_write(folder / index_name, json::to_text(index));
  // Comes after everything it vouches for, because is_unpacked() goes by it without reading the
  // files.
  files::atomic_write(folder / mark_name, expected.sha256);
  verify_unpacked(folder);
  pause();
}

void verify_unpacked(const fs::path& folder) {
  const fs::path list = folder / index_name;
  // A link is refused here even if it leads to a regular file, and the size is limited before the
  // text is read and parsed.
  if (!fs::is_regular_file(fs::symlink_status(list)) || fs::file_size(list) > largest_index)
    throw Error("Invalid addon integrity index");
  const Json index = json::parse(files::read(list, largest_index));
  if (!index.is_object() || index.empty() || index.size() > most_entries)
    throw Error("Invalid addon integrity index");
  std::uint64_t total = 0;
  for (const auto& [name, entry] : index.items()) {
    if (!stays_inside(name)) throw Error("Invalid addon integrity path");
    const fs::path path = folder / "deno" / name;
    if (!fs::is_regular_file(fs::symlink_status(path))) throw Error("Damaged addon file");
    const std::uint64_t size = fs::file_size(path);
    if ((total += size) > most_expanded) throw Error("Addon expansion limit exceeded");
    // A missing "bytes" gives null, which equals no size. This comparison spares the hashing of a
    // file that has grown or shrunk.
    if (!entry.is_object() || entry.value("bytes", Json()) != size) throw Error("Damaged addon file");
    if (entry.value("sha256", Json()) != crypto::to_hex(crypto::sha256(files::read(path, most_expanded))))
      throw Error("Damaged addon checksum");
  }
}

bool is_unpacked(const fs::path& folder, const ArchiveDescription& expected) {
  std::error_code error;
  // With an error code, a folder that is missing or can't be read gives false and doesn't throw.
  if (!fs::is_regular_file(folder / "deno" / "fs.json", error)) return false;
  try {
    // The mark holds the archive's digest, 64 hex digits, so 100 bytes are plenty. A folder made
    // from another archive gives false.
    return files::read(folder / mark_name, 100) == expected.sha256;
  } catch (const Error&) {
    return false;
  }
}

}  // namespace kivo::functions
