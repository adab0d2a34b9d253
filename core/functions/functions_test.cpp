// What a function may be made of, and what becomes of its files and its add-on when something goes wrong.
#include <archive.h>
#include <archive_entry.h>
#include <gmock/gmock.h>

#include "common/async/loops.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/refusal.h"
#include "common/temporary.h"
#include "core/functions/archive.h"
#include "core/functions/prepared.h"
#include "core/functions/source.h"
#include "core/functions/texts.h"
#include "core/functions/tree.h"

namespace kivo::functions {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using namespace std::string_literals;

Json file(const std::string& name, const std::string& content = "1") {
  return {{"name", name}, {"content", content}};
}

TEST(Source, IsRefusedWithAReason) {
  // The valid upload that each case below spoils in one member, so the refusal can be put down to
  // that change.
  const Json good = {{"name", "hello"}, {"entrypoint_path", "a.ts"}, {"files", Json::array({file("a.ts")})}};
  // The upload doesn't mention verify_jwt, so this also checks that the token check is on unless
  // switched off.
  EXPECT_TRUE(read_source(good).verify_jwt);
  // "b/./c" and "b//c" are two spellings of one path. "b" beside "b/c" would have to be a file and
  // a folder at once, and is refused as a duplicate too. The string "false" must not pass for a
  // boolean, nor the misspelt verifyJwt go unnoticed.
  const std::tuple<Json, const char*> cases[] = {
      {{{"name", "Hello"}}, "Invalid function name"},
      {{{"name", std::string(64, 'a')}}, "Invalid function name"},
      {{{"name", "a-"}}, "Invalid function name"},
      {{{"name", "secrets"}}, "A function can't be called secrets"},
      {{{"entrypoint_path", "b.ts"}}, "Entrypoint file is missing"},
      {{{"files", Json::array()}}, "Function must contain 1–256 files and at most 8 MiB"},
      {{{"files", Json::array({file("a.ts", std::string(8 << 20, 'x'))})}},
       "Function must contain 1–256 files and at most 8 MiB"},
      {{{"files", Json::array({file("a.ts"), file("b/./c"), file("b//c")})}}, "Duplicate function filename"},
      {{{"files", Json::array({file("a.ts"), file("b"), file("b/c")})}}, "Duplicate function filename"},
      {{{"files", Json::array({file("a.ts"), file("../b")})}},
       "Function paths must be relative regular files"},
      {{{"files", Json::array({file("a.ts"), file("/b")})}}, "Function paths must be relative regular files"},
      {{{"files", Json::array({file("a.ts"), file("b:c")})}},
       "Function paths must be relative regular files"},
      {{{"import_map_path", "map.json"}}, "Import map file is missing"},
      {{{"verify_jwt", "false"}}, "verify_jwt must be true or false"},
      {{{"verifyJwt", false}}, "Unknown member of a function: verifyJwt"},
  };
  for (const auto& [change, message] : cases) {
    Json upload = good;
    // Replaces whole members: a case with "files" brings its complete list, which is why "a.ts",
    // the entrypoint, is repeated in those lists.
    upload.update(change);
    // Compares the beginning only, so a message may go on with details.
    EXPECT_THAT(refusal([&] { read_source(upload); }), testing::StartsWith(message))
        << change.dump().substr(0, 200);
  }
}

TEST(Source, ImportMapsLeadIntoTheUploadedFilesOnly) {
  // Map path, target, and the expected result, where nullptr means refusal. Targets are resolved
  // from the map's folder under ./user/: "../a.ts" in dir/map.json gives ./user/a.ts, but in
  // map.json it leaves the upload. "%2e%2E" works as "..", so ./lib/%2e%2E/a.ts becomes
  // ./user/a.ts, without its query and fragment. After "./" a backslash separates like a slash,
  // hence the last refusal, whereas ".\" begins no relative address and the target stays as it is.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"map.json", "./lib/a.ts", "./user/lib/a.ts"},
      {"map.json", "./", "./user/"},
      {"map.json", "./lib/%2e%2E/a.ts?v=1#top", "./user/a.ts"},
      {"map.json", "./a b.ts", "./user/a%20b.ts"},
      {"map.json", "./../user/a.ts", "./user/a.ts"},
      {"map.json", "npm:left-pad@1", "npm:left-pad@1"},
      {"map.json", "..", ".."},
      {"dir/map.json", "../a.ts", "./user/a.ts"},
      {"map.json", "../a.ts", nullptr},
      {"dir/map.json", "../../a.ts", nullptr},
      {"map.json", ".\\..\\..\\a.ts", ".\\..\\..\\a.ts"},
      {"map.json", "./..\\..\\a.ts", nullptr}};
  for (const auto& [path, target, expected] : cases) {
    const auto rewrite = [&] {
      return rewritten_import_map({{"imports", {{"x", target}}}}, path)["imports"]["x"];
    };
    if (expected)
      EXPECT_EQ(rewrite(), expected) << path << " " << target;
    else
      EXPECT_EQ(refusal(rewrite), "Import map escapes uploaded source") << path << " " << target;
  }
}

TEST(Source, NoFileNameBreaksTheProgramAroundIt) {
  const std::string program = serving_program("__PROBE__\"+alert(1)+\".ts", "token");
  // The quotes in the name must arrive escaped, or the name would end the string and the rest
  // would run as code. The __PROBE__ in it must also stay as it stands, while the constant gets
  // "token".
  EXPECT_THAT(program, HasSubstr(R"(import("./user/__PROBE__\"+alert(1)+\".ts"))"));
  EXPECT_THAT(program, HasSubstr(R"(const probe = "token";)"));
}

// Commits one version of both parts, begins a second without committing it, and lets recover() act
// as the restart after a crash.
TEST(FunctionTree, ForgetsWhatWasNeverCommitted) {
  const Temporary folder;
  Tree tree(folder.path());
  tree.recover();
  const std::string old_version = "0d5c1f3e-8a52-4b0e-9c7d-2f6a3b1e4c55",
                    new_version = "1d5c1f3e-8a52-4b0e-9c7d-2f6a3b1e4c55";
  const auto names = [&](const std::string& version) {
    return Json{{"hello", {{"generation", version}, {"probe", "token"}}}};
  };
  tree.begin(Tree::Part::functions, names(old_version));
  tree.commit(Tree::Part::functions);
  tree.begin(Tree::Part::settings, {{"enabled", true}, {"revision", 3}});
  tree.commit(Tree::Part::settings);
  // Both versions get a folder, so that recover() has one to keep and one to delete.
  fs::create_directory(tree.version(old_version));
  fs::create_directory(tree.version(new_version));

  tree.begin(Tree::Part::functions, names(new_version));
  tree.begin(Tree::Part::settings, {{"enabled", false}, {"revision", 4}});
  EXPECT_EQ(tree.served().probes->at("hello"), "token");
  // Beginning a deployment doesn't settle it: until commit() the old version is the one to fall
  // back on.
  EXPECT_EQ(tree.settled_manifest(), names(old_version));
  tree.recover();
  EXPECT_EQ(tree.manifest(), names(old_version));
  EXPECT_EQ(tree.settings().revision, 3u);
  // The manifest is back but nothing is served yet, so the function is listed as waiting to be
  // deployed again.
  EXPECT_FALSE(tree.served().probes);
  EXPECT_TRUE(fs::exists(tree.version(old_version)));
  EXPECT_FALSE(fs::exists(tree.version(new_version)));
  EXPECT_EQ(tree.list()[0]["status"], "REDEPLOY_REQUIRED");

  // The committed settings had functions enabled. When they can't be read, the answer must be off,
  // not the last known value.
  files::atomic_write(tree.folder() / "settings.json", "no JSON");
  tree.recover();
  EXPECT_FALSE(tree.settings().enabled);
}

TEST(FunctionTree, DamagedFilesCostNoFunction) {
  const Temporary folder;
  Tree tree(folder.path());
  const std::string version = "0d5c1f3e-8a52-4b0e-9c7d-2f6a3b1e4c55",
                    unknown = "1d5c1f3e-8a52-4b0e-9c7d-2f6a3b1e4c55";
  const Json manifest = {{"hello", {{"slug", "hello"}, {"generation", version}, {"version", 1}}}};
  files::private_dir(tree.version(version));
  // Written directly, without begin() and commit(), so recover() has to take the manifest up from
  // the disk.
  files::atomic_write(tree.folder() / "manifest.json", json::to_text(manifest));
  tree.recover();
  // Some 150 kB of text (50,000 times 3 bytes, and 19 around them) that parses into 50,000 empty
  // objects.
  std::string crowded = R"({"hello":{"x":[1)";  // which takes many times its length
  for (int i = 0; i < 50'000; i++) crowded += ",{}";
  crowded += "]}}";
  // Four files with four contents each make 16 rounds on the same tree, so every recovery must
  // leave enough behind for the next. The third content is valid JSON whose members have the wrong
  // types.
  for (const char* damaged : {"manifest.json", "deployment.pending", "settings.pending", "settings.json"})
    for (const std::string& content : {"no JSON"s, "[]"s, R"({"hello":1,"enabled":1})"s, crowded}) {
      files::atomic_write(tree.folder() / damaged, content);
      // Asked before recover() as well, while the damaged file is still in its place.
      EXPECT_EQ(tree.settled_manifest(), manifest) << damaged << content;
      tree.recover();
      EXPECT_EQ(tree.manifest(), manifest) << damaged << content;
      EXPECT_FALSE(tree.settings().enabled);
      // The damaged file is put aside under another ending: manifest.json as manifest.damaged, for
      // example.
      EXPECT_TRUE(fs::exists((tree.folder() / damaged).replace_extension(".damaged")));
    }

  Json tried = manifest;  // a deployment that was cut off: the version that held goes on
  // Assigning to the missing "other" creates it, so the attempt changes one function and adds
  // another.
  tried["hello"]["generation"] = tried["other"]["generation"] = unknown;
  tree.begin(Tree::Part::functions, tried);
  // An empty note stands for a write that was cut off. It no longer tells what was being deployed,
  // and the version before must hold.
  files::atomic_write(tree.folder() / "deployment.pending", "");
  tree.recover();
  EXPECT_EQ(tree.manifest()["hello"]["generation"], version);
  for (const Json& function : tree.list()) EXPECT_EQ(function["status"], "REDEPLOY_REQUIRED");

  // No readable note names this version now. Its folder can't be told from one that was in use, so
  // it must be kept under a "lost-" name, unlike the uncommitted version in the test above, which
  // is deleted.
  fs::create_directory(tree.version(unknown));  // as of versions that came before such notes
  for (const char* damaged : {"manifest.json", "deployment.pending"})
    files::atomic_write(tree.folder() / damaged, "");
  tree.recover();
  EXPECT_TRUE(fs::exists(tree.folder() / ("lost-" + unknown)));
}

TEST(Prepared, NoLinkHidesFromTheDigest) {
  const Temporary folder;
  fs::create_directory(folder / "user");
  // Must not throw: this shows that the refusal that follows is due to the link alone.
  digest_of(folder.path());
  // The link leads to a folder inside the same tree, and is refused all the same.
  fs::create_directory_symlink(folder / "user", folder / "link");
  EXPECT_EQ(refusal([&] { digest_of(folder.path()); }), "Damaged prepared dependency; redeploy the function");
  EXPECT_EQ(refusal([&] { digest_of(folder / "none"); }),
            "Damaged prepared dependency; redeploy the function");
}

// An archive with the files that the add-on needs, and another entry.
struct TestArchive {
  // The description is made from the finished file, so size and digest fit even for an archive
  // with a forbidden entry. unpack() then gets past the checksum and has to refuse the entry
  // itself.
  TestArchive(const fs::path& path, const std::string& name, unsigned type = AE_IFREG,
              const char* link = nullptr) {
    archive* out = archive_write_new();
    archive_write_set_format_ustar(out);
    archive_write_open_filename(out, path.c_str());
    const auto add = [&](const std::string& name, unsigned type, const std::string& content) {
      archive_entry* entry = archive_entry_new();
      archive_entry_set_pathname(entry, name.c_str());
      archive_entry_set_filetype(entry, type);
      archive_entry_set_perm(entry, 0700);
      // The header carries the size, so it must be set before the header is written.
      archive_entry_set_size(entry, la_int64_t(content.size()));
      if (type == AE_IFLNK) archive_entry_set_symlink(entry, link);
      archive_write_header(out, entry);
      archive_write_data(out, content.data(), content.size());
      archive_entry_free(entry);
    };
    // unpack() asks for an fs.json with an "fsroot" array and for a blobs folder; without them a
    // good archive would fail too.
    add("./fs.json", AE_IFREG, R"({"fsroot":[]})");
    add("./blobs/", AE_IFDIR, "");
    add(name, type, type == AE_IFREG ? "content" : "");
    // Also closes the archive, which writes out its end. Reading the file any earlier could give
    // an incomplete one and a wrong digest.
    archive_write_free(out);
    const std::string bytes = files::read(path, 1 << 20);
    description = {bytes.size(), crypto::to_hex(crypto::sha256(bytes)), path.filename(), "x86_64", "2.9.0"};
  }
  ArchiveDescription description;
};

TEST(AddonArchive, TakesOnlyWhatWasExpectedAndNoticesDamage) {
  const Temporary folder;
  const fs::path path = folder / "a.tar";
  const auto pause = [] {};
  const TestArchive good(path, "./blobs/a");
  unpack(path, good.description, folder / "good", pause);
  EXPECT_TRUE(is_unpacked(folder / "good", good.description));
  // Turns "content" into "Content": the length stays 7 bytes, so the size check passes and the
  // digest has to notice.
  files::write(files::private_file(folder / "good/deno/blobs/a"), "C");
  EXPECT_EQ(refusal([&] { verify_unpacked(folder / "good"); }), "Damaged addon checksum");

  ArchiveDescription other = good.description;
  // Swaps the first digit for one that surely differs, whatever the digest is. The size still
  // fits, so the refusal comes from the checksum.
  other.sha256[0] = other.sha256[0] == '0' ? '1' : '0';
  EXPECT_EQ(refusal([&] { unpack(path, other, folder / "other", pause); }), "Addon checksum mismatch");
  const std::tuple<const char*, unsigned, const char*, const char*> cases[] = {
      {"../outside", AE_IFREG, nullptr, "Unsafe addon archive path"},
      {"/outside", AE_IFREG, nullptr, "Unsafe addon archive path"},
      {"link", AE_IFLNK, "fs.json", "Addon links are forbidden"}};
  for (const auto& [name, type, link, message] : cases) {
    // Overwrites the same tar file, and brings the description that belongs to the new content.
    const TestArchive bad(path, name, type, link);
    EXPECT_EQ(refusal([&] { unpack(path, bad.description, folder / "bad", pause); }), message) << name;
  }
  EXPECT_FALSE(fs::exists(folder / "outside"));
}

}  // namespace
}  // namespace kivo::functions
