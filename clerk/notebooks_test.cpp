#include "clerk/notebooks.h"

#include <gmock/gmock.h>

#include "common/error.h"
#include "common/files.h"
#include "common/temporary.h"

namespace kivo::clerk {
namespace {

TEST(Notebooks, AreWhatTheFileHolds) {
  const Temporary folder;
  const auto file = folder / "studio/mcp-notebooks.json";
  const auto ask = [&](Wish wish, const std::string& id = "", const std::string& text = "") {
    return json::parse(serve_notebooks({.project = folder.path(), .wish = wish, .id = id}, text).text);
  };
  const auto create = [&](const std::string& name) {
    return ask(Wish::create, "", R"({"name":")" + name + R"(","description":null,"cells":[]})")["id"];
  };
  EXPECT_EQ(ask(Wish::list), Json::array());
  const std::string first = create("first"), second = create("second");
  EXPECT_EQ(ask(Wish::remove, first)["name"], "first");
  EXPECT_THROW(ask(Wish::remove, first), Error);
  EXPECT_FALSE(ask(Wish::list).at(0).contains("content"));

  // Another clerk may have changed it.
  std::string text = files::read(file, 1 << 20);
  files::atomic_write(file, text.replace(text.find("second"), 6, "others"));
  EXPECT_EQ(ask(Wish::get, second)["name"], "others");
  create("third");
  EXPECT_EQ(json::parse(files::read(file, 1 << 20))[second]["name"], "others");

  files::atomic_write(file, "{\"a\":");
  EXPECT_THROW(create("fourth"), Error);
  EXPECT_EQ(files::read(file, 100), "{\"a\":");
}

}  // namespace
}  // namespace kivo::clerk
