/*
 * Builds a small bundle in a temporary folder, spoils it in one way at a time and checks which
 * error opening it gives, which paths it answers, and how Bundle recovers. The manifest is kept in
 * memory as JSON, so a test can let it drift from the files on disk on purpose.
 */
#include "api/studio/bundle.h"

#include <gmock/gmock.h>

#include "common/async/loops.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/json.h"
#include "common/temporary.h"

namespace kivo::studio {
namespace {

class BundleTest : public testing::Test {
 protected:
  BundleTest() {
    std::filesystem::create_directories(pages / "assets");
    write("_shell.html", "the shell");
    write("assets/app.js", "the script");
    save();
  }
  // Changes the file on disk but the manifest only in memory: until save is called, the two
  // disagree.
  void write(const std::string& name, const std::string& content) {
    files::atomic_write(pages / name, content);
    manifest["files"][name] = crypto::to_hex(crypto::sha256(content));
  }
  void save() { files::atomic_write(folder / "manifest.json", json::to_text(manifest)); }
  std::string refusal() {
    try {
      Assets::open(folder);
    } catch (const Error& error) {
      return error.message();
    }
    return "";
  }

  // Declared before pages, which is built from it.
  Temporary folder;
  std::filesystem::path pages = folder / "studio/public";
  Json manifest = {{"format", "kivo-desktop-static-studio"}, {"apiVersion", 1}, {"studio", "1"}};
};

TEST_F(BundleTest, ServesWhatItsManifestNames) {
  const auto assets = Assets::open(folder);
  const std::optional<std::string> shell = "_shell.html", none;
  const std::pair<const char*, std::optional<std::string>> cases[] = {{"assets/app.js", "assets/app.js"},
                                                                      {"project/abc/settings", shell},
                                                                      {"org", shell},
                                                                      {"project/abc/app.js", none},
                                                                      {"dashboard", none},
                                                                      {"../manifest.json", none},
                                                                      {"", none},
                                                                      {"assets//app.js", none}};
  for (const auto& [path, file] : cases) EXPECT_EQ(assets->file_for(path), file) << path;
}

TEST_F(BundleTest, RefusesWhatIsNotWhole) {
  EXPECT_EQ(refusal(), "");
  // Goes past write, so the manifest keeps the digest of "the script".
  files::atomic_write(pages / "assets/app.js", "another script");
  EXPECT_EQ(refusal(), "Studio asset integrity check failed: assets/app.js");
  std::filesystem::remove(pages / "assets/app.js");
  EXPECT_EQ(refusal(), "Studio asset missing");
  // The link leads to a file that exists, so it resolves, but to a place above studio/public.
  std::filesystem::create_symlink(folder / "manifest.json", pages / "assets/app.js");
  EXPECT_EQ(refusal(), "Studio asset escapes bundle");

  // The loop replaces the whole list of files, and still needs the shell's true digest: "a//b"
  // sorts after "_shell.html", so the shell has to pass before that name is reached.
  const Json good = manifest;
  for (const char* name : {"../manifest.json", "/etc/passwd", "a//b", "./a", "a\\b", ""}) {
    manifest["files"] = {{name, ""}, {"_shell.html", good["files"]["_shell.html"]}};
    save();
    EXPECT_EQ(refusal(), "Invalid Studio asset path") << name;
  }
  manifest["files"] = Json::object();
  save();
  EXPECT_EQ(refusal(), "Studio shell is missing from manifest");
  // The list of files is still empty, so this also shows that the version is checked before the
  // shell.
  manifest["apiVersion"] = 2;
  save();
  EXPECT_EQ(refusal(), "Incompatible Studio assets; rebuild with npm run admin:static");
}

TEST_F(BundleTest, IsOpenedAgainOnRequest) {
  Loops loops(1);
  Bundle bundle(folder);
  EXPECT_TRUE(bundle.assets());
  files::atomic_write(pages / "_shell.html", "changed");
  // The shell no longer has the digest in the manifest, so the retry fails and drops the assets.
  EXPECT_THROW(loops.run(bundle.retry()), Error);
  EXPECT_FALSE(bundle.assets());
  write("_shell.html", "changed");
  save();
  loops.run(bundle.retry());
  EXPECT_TRUE(bundle.assets());
  // Only the first retry failed; the constructor and the second retry add nothing.
  EXPECT_EQ(bundle.failures(), 1u);
}

}  // namespace
}  // namespace kivo::studio
