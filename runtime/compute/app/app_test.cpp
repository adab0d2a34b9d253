// What an app is made of: its files, its variables, and where it may connect to.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <zlib.h>

#include <filesystem>

#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/json.h"
#include "common/temporary.h"
#include "runtime/compute/app/blob.h"
#include "runtime/compute/app/layer.h"
#include "runtime/compute/app/outbound.h"

namespace kivo::compute {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr, testing::ThrowsMessage;

TEST(Outbound, ListsAreReadExactly) {
  const std::string text =
      "api.test:54321=127.0.0.1:8000<127.64.0.1:0;*public*:443=0.0.0.0:0;six.test:1=[::1]:2";
  EXPECT_EQ(to_text(parse_outbound(text)), text);
  // Empty entries are skipped, and a port is written back as the number it was read as, so "+1"
  // becomes "1".
  EXPECT_EQ(to_text(parse_outbound(";a:+1=1.2.3.4:5;;")), "a:1=1.2.3.4:5");
  EXPECT_TRUE(parse_outbound("").empty());
  // A good entry stands before each bad one, and the message has to name the bad one alone. 65536
  // is the first port too large, and an IPv6 address needs its brackets.
  for (const char* bad : {"a", "a:1", "a=1.2.3.4:5", "a:100000=1.2.3.4:5", "a:65536=1.2.3.4:5",
                          "a:=1.2.3.4:5", "a:1=1.2.3.4", "a:1=name:5", "a:1=::1:5", "a:1=1.2.3.4:5<"})
    EXPECT_THAT([&] { parse_outbound(std::string("ok:1=1.2.3.4:5;") + bad); },
                ThrowsMessage<Error>(std::string("bad egress entry ") + bad));

  // The result points into the list, so the list has to outlive it. Names are compared without
  // regard to case; on port 443 the name falls to the *public* entry, and on port 22 there is no
  // entry at all.
  const auto ways = parse_outbound(text);
  EXPECT_EQ(find_way(ways, "API.test", 54321), &ways[0]);
  EXPECT_EQ(find_way(ways, "api.test", 443), &ways[1]);
  EXPECT_EQ(find_way(ways, "api.test", 22), nullptr);
}

TEST(Outbound, OnlyPublicAddressesArePublic) {
  for (const char* address :
       {"1.1.1.1", "9.255.255.255", "11.0.0.0", "100.63.255.255", "100.128.0.0", "172.32.0.0", "192.1.0.0",
        "198.20.0.0", "223.255.255.255", "2606:4700::1", "2001:200::1", "::ffff:1.1.1.1"})
    EXPECT_TRUE(is_public(*host::Address::parse_host(address))) << address;
  for (const char* address :
       {"0.0.0.0",      "10.1.2.3",       "100.64.0.1",      "127.0.0.1",       "169.254.169.254",
        "172.16.0.1",   "172.31.255.255", "192.0.2.1",       "192.168.1.1",     "198.18.0.1",
        "198.51.100.1", "203.0.113.1",    "224.0.0.1",       "255.255.255.255", "::1",
        "::",           "fe80::1",        "fd00::1",         "2001:db8::1",     "2002:7f00:1::",
        "2001::1",      "3fff::1",        "64:ff9b::7f00:1", "::ffff:127.0.0.1"})
    EXPECT_FALSE(is_public(*host::Address::parse_host(address))) << address;
}

// A base with a few files, and code to put over it.
class Layers : public testing::Test {
 protected:
  // Members are initialized before this body runs, so folder and root can be used although they
  // are declared further down.
  Layers() {
    fs::create_directories(folder / "base/blobs");
    fs::create_directories(folder / "code/lib");
    write_blob(folder / "base/blobs/config", "run --config /app/deno.json now");
    files::atomic_write(folder / "base/blobs/old", "old");
    describe({{"version", 3}, {"size", 100}, {"extra", true}, {"fsroot", root}});
    files::atomic_write(folder / "code/index.js", "new content");
    files::atomic_write(folder / "code/lib/a", "a");
    fs::create_symlink("lib/a", folder / "code/link");
  }

  void describe(const Json& description) {
    files::atomic_write(folder / "base/fs.json", json::to_text(description));
  }
  // All layers of a test go to the same folder, so a later call can find or remove what an earlier
  // one made.
  Layer prepare(const services::Environment& environment = {}) {
    return prepare_layer({folder / "base", code, environment}, folder / "layers");
  }
  // The layer is let go as soon as its name is taken, so a later prepare may delete its directory.
  std::string name(const services::Environment& environment = {}) {
    return prepare(environment).directory.filename();
  }

  // What a path of the layer says about itself.
  static Json entry(const Layer& layer, const fs::path& path) {
    // Goes down one part of the path at a time. Element 6 of a directory is the list of its
    // children; a part that isn't found gives null.
    Json entries = json::parse(files::read(layer.directory / "fs.json", 1 << 20))["fsroot"], found;
    for (const fs::path& part : path) {
      found = nullptr;
      for (const Json& each : entries)
        if (each[0] == part.string()) found = each;
      if (found.is_null()) return found;
      entries = found[6];
    }
    return found;
  }
  static std::string content(const Layer& layer, const fs::path& path) {
    std::string text;
    read_blob(layer.directory / "blobs" / entry(layer, path)[6].get<std::string>(),
              [&](std::string_view piece) { text += piece; });
    return text;
  }

  // In each entry, element 0 is the name, 1 the size, 3 the mode, and 6 the children, the blob's
  // name or a link's target. 16877 is 040755, a directory, and 33188 is 0100644, a regular file.
  // The 31 is the length of the config text written above.
  const Json root = Json::parse(R"([
    [".kivo", 0, 1, 16877, 0, 0, [["config", 31, 1, 33188, 0, 0, "config"]]],
    ["app", 0, 1, 16877, 0, 0, [["index.js", 3, 1, 33188, 0, 0, "old"], ["data", 0, 1, 16877, 0, 0, []]]],
    ["etc", 3, 1, 33188, 0, 0, "old"]])");
  Temporary folder;
  // Without a value, the layer has no code of its own.
  std::optional<fs::path> code = folder / "code";
};

TEST_F(Layers, CodeAndVariablesLieOverTheBase) {
  const Layer layer = prepare({{"A", "it's"}, {"KIVO_DESKTOP_CACHED_ONLY", "1"}});
  EXPECT_FALSE(layer.cached);
  EXPECT_EQ(content(layer, "app/index.js"), "new content");
  EXPECT_EQ(content(layer, "app/lib/a"), "a");
  EXPECT_EQ(entry(layer, "app/link")[6], "lib/a");
  EXPECT_EQ(entry(layer, "app/link")[3], 0120777);
  EXPECT_EQ(entry(layer, "app/data")[3], 16877);
  const std::string text = content(layer, ".kivo/config");
  // The flags go right after "run", and each variable becomes a line for a shell. A quote within a
  // value closes the string, adds an escaped quote and opens it again, so it's becomes 'it'\''s'.
  EXPECT_EQ(text,
            "run --cached-only --frozen --config /app/deno.json now\n"
            "export A='it'\\''s'\nexport KIVO_DESKTOP_CACHED_ONLY='1'\n");
  const Json description = json::parse(files::read(layer.directory / "fs.json", 1 << 20));
  // "new content" replaces "old", 11 bytes for 3; lib/a adds 1 byte, the link the 5 of its target,
  // and the config what it grew beyond 31.
  EXPECT_EQ(description["size"], 100 + (11 - 3) + 1 + 5 + (text.size() - 31));
  EXPECT_EQ(description["extra"], true);
  struct stat status;
  stat(layer.directory.c_str(), &status);
  EXPECT_EQ(status.st_mode & 0777, 0700);  // it holds keys

  // With neither code nor variables, the tree of the base has to come out unchanged.
  code.reset();
  const Layer image = prepare();
  EXPECT_EQ(json::parse(files::read(image.directory / "fs.json", 1 << 20))["fsroot"], root);
}

TEST_F(Layers, WhatHasNotChangedIsFoundAgain) {
  const std::string first = name({{"A", "1"}, {"B", "2"}});
  EXPECT_TRUE(prepare({{"A", "1"}, {"B", "2"}}).cached);
  // The order of the variables is part of the name, so the same two the other way round make
  // another layer.
  EXPECT_NE(name({{"B", "2"}, {"A", "1"}}), first);
  // Held until the end of the test, which is what keeps its directory when the next layer is made.
  const Layer held = prepare();
  // A file's mode alone, with the same content, has to lead to a new layer.
  fs::permissions(folder / "code/lib/a", fs::perms(0755));
  const Layer changed = prepare();
  EXPECT_NE(changed.directory, held.directory);
  EXPECT_FALSE(changed.cached);
  EXPECT_TRUE(fs::exists(held.directory)) << "someone uses it";
  EXPECT_FALSE(fs::exists(folder / "layers" / first)) << "nobody does";

  // A layer without its description doesn't count as found: it is made again, and the call after
  // that finds it.
  fs::remove(changed.directory / "fs.json");  // damaged
  EXPECT_FALSE(prepare().cached);
  EXPECT_TRUE(prepare().cached);
}

TEST_F(Layers, ArchivesStayInTheirRoot) {
  const fs::path archive = folder / "code.tar.gz";
  auto pack = [&](const std::string& commands) {
    const std::string command =
        "cd " + (folder / "code").string() + " && tar czf " + archive.string() + " " + commands;
    ASSERT_EQ(std::system(command.c_str()), 0);
  };
  // The name field of a tar header has 100 bytes. The gnu and pax formats have extensions for
  // longer names; ustar could only split at a slash, and there is none, so that round leaves the
  // file out.
  const std::string long_name(150, 'n');
  files::atomic_write(folder / "code" / long_name, "long");
  code = archive;
  for (const char* format : {"gnu", "pax", "ustar"}) {
    pack(std::string("--format=") + format + " ./index.js lib link" +
         (format[0] == 'u' ? "" : " " + long_name));
    const Layer layer = prepare();
    EXPECT_EQ(content(layer, "app/index.js"), "new content") << format;
    EXPECT_EQ(content(layer, "app/lib/a"), "a") << format;
    EXPECT_TRUE(entry(layer, "app/link").is_null()) << "only files are taken";
    if (format[0] != 'u') EXPECT_EQ(content(layer, "app/" + long_name), "long") << format;
  }
  for (const char* path : {"../x", "/x", "a/../x"}) {
    // -P keeps tar from removing a leading slash or "..", and the transformation stores index.js
    // under the bad path. Commas separate its parts, as the paths contain slashes.
    pack(std::string("-P --transform='s,index.js,") + path + ",' index.js");
    EXPECT_THAT([&] { prepare(); }, ThrowsMessage<Error>(std::string(path) + " leaves the archive's root"));
  }
  pack("index.js");
  const std::string whole = files::read(archive, 1 << 20);
  std::string changed = whole;
  // A gzip stream ends with four bytes of checksum and four of length. With one bit of the
  // checksum changed, the data still unpacks whole, so only a reader that goes on to the end
  // notices.
  changed[whole.size() - 8] ^= 1;  // of the checksum
  for (const std::string& damaged : {whole.substr(0, whole.size() / 2), changed}) {
    files::atomic_write(archive, damaged);
    EXPECT_THROW(prepare(), Error);
  }
  files::atomic_write(archive, "no archive at all, but a text of some length" + std::string(1000, ' '));
  EXPECT_THROW(prepare(), Error);
}

TEST_F(Layers, WhatDoesNotFitIsRefusedByName) {
  for (auto [environment, failure] : std::vector<std::pair<services::Environment, std::string>>{
           {{{"1A", ""}}, "\"1A\" is not an environment variable name"},
           {{{"A", std::string("\0", 1)}}, "the value of A has a NUL byte"},
           {{{"A", ""}, {"A", ""}}, "A is set twice"}})
    EXPECT_THAT([&] { prepare(environment); }, ThrowsMessage<Error>(failure));

  const Json with_config = root;
  // Starts from the good description each time and changes the one place that a JSON pointer
  // names, so the cases don't add up.
  auto base = [&](const char* change, const Json& to) {
    Json changed = {{"version", 3}, {"fsroot", root}};
    changed[Json::json_pointer(change)] = to;
    describe(changed);
  };
  // In the pointers, /fsroot/1 is app, /6 its children, and the next number one of them.
  // /fsroot/1/6/1/0 thus renames data to link, where the code has a symbolic link.
  for (auto [place, to, failure] : std::vector<std::tuple<const char*, Json, std::string>>{
           {"/version", 2, "the base fs.json is not of version 3"},
           {"/fsroot", 1, "the base fs.json has no fsroot"},
           {"/fsroot/1/3", 33188, "/app of the base is not a directory"},
           {"/fsroot/1/6/0", {"lib", 0, 1, 33188, 0, 0, "old"}, "/lib of the base is not a directory"},
           {"/fsroot/1/6/1/0", "link", "/app/link is a directory in the base"},
           {"/fsroot/0/0", "x", "the base filesystem has no /.kivo/config"},
           {"/fsroot/0/6/0/6", Json::array(), "the base's /.kivo/config is not a whole file"},
           {"/fsroot/0/6/0/6", "../config", "the base's /.kivo/config has a bad blob name"},
           {"/fsroot/0/6/0/6", "old", "unrecognized Deno launcher"}}) {
    base(place, to);
    // The variable is set because it has the launcher's command rewritten, which the last case
    // needs in order to fail.
    EXPECT_THAT([&] { prepare({{"KIVO_DESKTOP_CACHED_ONLY", "1"}}); }, ThrowsMessage<Error>(failure));
  }
  // A refused layer must leave nothing behind, not even a part of it.
  EXPECT_TRUE(fs::is_empty(folder / "layers"));
}

}  // namespace
}  // namespace kivo::compute
