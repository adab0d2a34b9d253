/*
 * Packs a small project into a backup and unpacks it again, then checks that damaged and malformed
 * archives are refused with the right words. The first test takes real folders through encode and
 * decode. The second builds its archives entry by entry, tar inside gzip inside encryption, and
 * hands them to decode; the third gives age headers as plain text to decrypt. Refusals are
 * compared as text, and an empty one means that nothing was thrown.
 */
#include "core/backups/backups.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <fstream>

#include "common/desktop_protocol.h"
#include "common/error.h"
#include "common/files.h"
#include "common/temporary.h"
#include "core/backups/archive.h"
#include "core/backups/gzip.h"
#include "core/backups/tar.h"

namespace kivo::backups {
namespace {
namespace fs = std::filesystem;
using testing::HasSubstr;

const std::string passphrase = "twelve bytes";

// Has to name the runtime of this build, since decode refuses a backup of another one.
Manifest sample() {
  Manifest manifest{.app = "1", .runtime = std::string(desktop::runtime_build_tag)};
  manifest.project.runtime_build = desktop::runtime_build_tag;
  manifest.project.id = std::string(32, 'a');
  manifest.project.site_url = "http://localhost:3000";
  manifest.secrets = secrets::make_secrets("a database password");
  return manifest;
}

// The stream is a temporary, so the content is written out and the file closed before this
// returns.
void put(const fs::path& path, const std::string& content) {
  fs::create_directories(path.parent_path());
  std::ofstream(path) << content;
}

// private_file also opens a file that exists, so a backup from an earlier round is removed first:
// encode wants an empty one.
Fd fresh(const fs::path& path) {
  fs::remove(path);
  return files::private_file(path);
}

// Only an Error counts as a refusal. Any other exception passes through and fails the test.
template <class Action>
std::string refusal(Action action) {
  try {
    action();
  } catch (const Error& error) {
    return error.what();
  }
  return "";
}

TEST(Backups, BringBackWhatTheyTook) {
  const Temporary folder;
  // The large file fills many buffers of 64 KiB. The deep path ends in a name of 200 bytes, twice
  // what the name field of a tar header holds, so it needs an entry of its own for the long name.
  const std::string large(3'000'000, 'x'),
      deep = "storage/" + std::string(90, 'd') + "/" + std::string(200, 'f');
  const std::map<std::string, std::string> contents = {
      {"postgres/PG_VERSION", "17\n"}, {"postgres/base/1", large}, {"storage/ü", ""}, {deep, "deep"}};
  for (const auto& [path, content] : contents) put(folder / "from" / path, content);
  // The lock lies beside the database and must stay behind, while a folder with nothing in it must
  // come along.
  put(folder / "from/postgres.lock", "stays");
  fs::create_directories(folder / "from/studio/empty");

  const Manifest taken = sample();
  encode(folder / "from", taken, passphrase, fresh(folder / "file"));
  fs::create_directory(folder / "to");
  const Manifest manifest = decode(files::private_file(folder / "file"), passphrase, folder / "to");
  EXPECT_EQ(record::to_text(manifest), record::to_text(taken));
  for (const auto& [path, content] : contents)
    EXPECT_EQ(files::read(folder / "to" / path, 1 << 23), content) << path;
  EXPECT_TRUE(fs::is_directory(folder / "to/studio/empty"));
  EXPECT_FALSE(fs::exists(folder / "to/postgres.lock"));

  // Any change is noticed: at the beginning, in the middle, and an end that is missing.
  const std::string file = files::read(folder / "file", 1 << 24);
  // The first two places are in the age header: its version line takes 22 bytes, "-> scrypt"
  // follows, and byte 30 is the t at its end. The other two are in the encrypted content.
  for (const std::size_t at : {std::size_t(30), std::size_t(100), file.size() / 2, file.size() - 1}) {
    std::string damaged = file;
    damaged[at] ^= 1;
    put(folder / "damaged", damaged);
    // decode wants an empty directory, and the round before may have left files in it.
    fs::remove_all(folder / "to");
    fs::create_directory(folder / "to");
    EXPECT_NE(refusal([&] { decode(files::private_file(folder / "damaged"), passphrase, folder / "to"); }),
              "")
        << at;
  }
  put(folder / "damaged", file.substr(0, file.size() - 20));
  EXPECT_THAT(refusal([&] { decode(files::private_file(folder / "damaged"), passphrase, folder / "to"); }),
              HasSubstr("cut off"));
  EXPECT_THAT(refusal([&] { decode(files::private_file(folder / "file"), "another phrase", folder / "to"); }),
              HasSubstr("Cannot decrypt backup; check the passphrase"));

  // What can't be read isn't left out in silence.
  fs::rename(folder / "from/storage", folder / "elsewhere");
  // The link leads nowhere, so whoever followed it would find no storage at all. encode has to
  // notice the link itself.
  fs::create_symlink("/no disk", folder / "from/storage");
  EXPECT_THAT(refusal([&] { encode(folder / "from", sample(), passphrase, fresh(folder / "file")); }),
              HasSubstr("links or special files"));
  // Were this link still there, the next refusal would say nothing about the one inside postgres.
  fs::remove(folder / "from/storage");

  // Links would lead out.
  fs::create_symlink("/", folder / "from/postgres/link");
  EXPECT_THAT(refusal([&] { encode(folder / "from", sample(), passphrase, fresh(folder / "file")); }),
              HasSubstr("links or special files"));
}

// An archive with any entries, as somebody else could have made it.
struct Entry {
  std::string path, content = "";
  // The type byte of a tar header: 0 is a file, 1 a hard link, 2 a symbolic link, 5 a folder, 6 a
  // pipe, and L carries the long name of the entry behind it.
  char type = '0';
};
// Returns why decode refuses these entries, or nothing if it takes them. They go straight to the
// tar writer, without the checks that encode makes. The inner block ends before decode starts, so
// that the streams and the descriptor are gone when the file is opened again.
std::string decoded(const Temporary& folder, const std::vector<Entry>& entries, std::string manifest = "") {
  if (manifest.empty()) manifest = record::to_text(sample());
  {
    const Fd output = fresh(folder / "file");
    FileSink file(output, 1 << 30);
    const auto encrypted = encrypt(passphrase, file, scrypt, 10);
    const auto packed = gzip(*encrypted);
    struct Changed : Sink {  // the type of the next header, with its sum
      Sink& next;
      char type = 0;
      explicit Changed(Sink& next) : next(next) {}
      void write(std::string_view bytes) override {
        std::string copy(bytes);
        // Relies on the writer passing a header on as one block of 512 bytes. The exchange below
        // clears the type, so the content behind that header stays as it is.
        if (type && copy.size() == 512) {
          // The sum adds up all bytes of the header, so it moves by as much as the type does: L
          // instead of 0 makes it 76 - 48 = 28 larger.
          const int difference = type - copy[156];
          copy[156] = std::exchange(type, '\0');
          const unsigned long sum = std::stoul(copy.substr(148, 6), nullptr, 8) + difference;
          // The field has eight bytes from 148 on: six octal digits and a zero byte from snprintf,
          // then a space.
          snprintf(copy.data() + 148, 7, "%06lo", sum);
          copy[155] = ' ';
        }
        next.write(copy);
      }
      void finish() override { next.finish(); }
    } changed(*packed);
    TarWriter archive(changed);
    for (const Entry& entry : entries) {
      struct stat about {};
      const std::string& content =
          entry.path == "manifest.json" && entry.content.empty() ? manifest : entry.content;
      about.st_mode = entry.type == '5' ? S_IFDIR | 0755 : S_IFREG | 0644;
      about.st_size = static_cast<off_t>(content.size());
      // Has to be set before begin, which writes the header. For files and folders the writer
      // finds the type from st_mode.
      if (entry.type != '0' && entry.type != '5') changed.type = entry.type;
      archive.begin(entry.path, about);
      if (entry.type != '5') archive.data(content);
      archive.end();
    }
    archive.finish();
  }
  fs::remove_all(folder / "to");
  fs::create_directory(folder / "to");
  return refusal([&] { decode(files::private_file(folder / "file"), passphrase, folder / "to"); });
}

TEST(Backups, RefuseHostileArchives) {
  const Temporary folder;
  const Entry first{"manifest.json"}, database{"postgres/PG_VERSION", "17"};
  const std::string long_name(5000, 'x');
  Manifest older = sample();
  older.runtime = "0000000-desktop-v1";
  // An archive in good order passes, so the refusals below come from what each case changes.
  EXPECT_EQ(decoded(folder, {first, {"postgres", "", '5'}, database, {"storage/a", "b"}}), "");
  // A path is compared in its cleaned form, which makes postgres/./PG_VERSION a duplicate. U+0085
  // is a control character of two bytes in UTF-8. The length 11 keeps the zero byte that ends a
  // long name; the case without it is "Unterminated".
  const std::pair<std::vector<Entry>, const char*> cases[] = {
      {{database, first}, "The manifest must be first"},
      {{first, first}, "Duplicate"},
      {{first, database, database}, "Duplicate"},
      {{first, database, {"postgres/./PG_VERSION", "x"}}, "Duplicate"},
      {{first, {"postgres/x/", "x"}}, "Invalid archive path"},
      {{first, {"postgres/../../out", "x"}}, "Unsafe archive path"},
      {{first, {"/etc/passwd", "x"}}, "Unsafe archive path"},
      {{first, {"./postgres/x", "x"}}, "Unsafe archive path"},
      {{first, {"postgres/a\\b", "x"}}, "Unsafe archive path"},
      {{first, {"postgres/\u0085", "x"}}, "Unsafe archive path"},
      {{first, {"postgres/\xff", "x"}}, "UTF-8"},
      {{first, {"cache/x", "x"}}, "Unexpected archive entry"},
      {{first, {"postgres/link", "x", '2'}}, "Links and special"},
      {{first, {"postgres/link", "x", '1'}}, "Links and special"},
      {{first, {"postgres/pipe", "", '6'}}, "Links and special"},
      {{{"x", std::string("postgres/x\0", 11), 'L'}, first}, "Invalid long archive path"},
      {{first, {"x", "postgres/x", 'L'}}, "Unterminated"},
      {{first, {"x", long_name, 'L'}}, "Invalid long archive path"},
      {{first, {"x", std::string("postgres/x\0", 11), 'L'}}, "Dangling"},
      {{first, database, {"postgres/PG_VERSION/x", "x"}}, ""},  // a folder where a file is
      {{first, {"storage/a", "b"}}, "no initialized database"},
  };
  for (const auto& [entries, expected] : cases) {
    const std::string why = decoded(folder, entries);
    // Needed on its own, because every text contains the empty one that a case may expect.
    EXPECT_NE(why, "") << expected;
    EXPECT_THAT(why, HasSubstr(expected));
  }
  EXPECT_THAT(decoded(folder, {first, database}, "{}"), HasSubstr("Invalid backup manifest"));
  EXPECT_THAT(decoded(folder, {first, database}, record::to_text(older)),
              HasSubstr("different runtime version"));
  Manifest hostile = sample();
  hostile.secrets.functions["LD_PRELOAD"] = "x";
  EXPECT_THAT(decoded(folder, {first, database}, record::to_text(hostile)),
              HasSubstr("reserved function secret"));
  // 2^60 bytes are 2^30 GiB, more than the disk has free.
  EXPECT_THAT(refusal([&] { require_room(files::private_file(folder / "file"), 1ull << 60); }),
              HasSubstr("too little room"));
  // The two are "file" and "to". From there postgres/../../out would have landed beside them as a
  // third.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 2);  // nothing was written elsewhere
}

TEST(Backups, StopAtCostlyKeys) {
  // Made by another program, with a work factor of 2^30.
  struct Given : Source {
    std::string text;
    std::size_t at = 0;
    std::size_t read(char* bytes, std::size_t most) override {
      const std::size_t count = text.copy(bytes, most, at);
      at += count;
      return count;
    }
  };
  const auto opened = [](std::string text) {
    Given given;
    given.text = std::move(text);
    return refusal([&] { decrypt(passphrase, given); });
  };
  // Without padding, 43 characters of base64 make 32 bytes and 22 make 16, the sizes age wants for
  // the wrapped key, the MAC and the salt. The MAC is made up, so these refusals have to come
  // before it is checked.
  const std::string start = "age-encryption.org/v1\n-> ", body = "\n" + std::string(43, 'A') + "\n",
                    end = "--- " + std::string(43, 'A') + "\n", salt = std::string(22, 'A');
  // With age's block size of 8, scrypt would need 128 * 8 * 2^30 bytes here, which is 1 TiB.
  EXPECT_THAT(opened(start + "scrypt " + salt + " 30" + body + end), HasSubstr("work factor is too large"));
  EXPECT_THAT(opened(start + "X25519 " + salt + body + end),
              HasSubstr("A passphrase-encrypted backup is required"));
  // A second recipient beside the passphrase is refused as well.
  EXPECT_THAT(opened(start + "scrypt " + salt + " 17" + body + "-> x" + body + end),
              HasSubstr("passphrase-encrypted"));
  // No newline ever comes, so the reader has to stop by itself at 65,536 bytes.
  EXPECT_THAT(opened(start + std::string(100'000, 'x')), HasSubstr("exceeds 64 KiB"));
}

}  // namespace
}  // namespace kivo::backups
