/*
 * Runs serve_content() against a real file in a temporary folder, one request at a time, as a page
 * would. The fixture's helpers build requests and boil the replies down to short texts, such as
 * the names on a page. The tests follow snippets and folders from creation to removal, go through
 * the refusals by their wording, and damage the file from outside to see that it is left alone.
 * Since the document is kept between requests, many expectations also check that it still agrees
 * with the disk.
 */
#include "clerk/content.h"

#include <gmock/gmock.h>

#include "common/error.h"
#include "common/files.h"
#include "common/temporary.h"

namespace kivo::clerk {
namespace {

struct ContentRequest {
  std::string method;
  std::vector<std::string> path = {};
  std::map<std::string, std::string> query = {};
  Json body = Json::object();
};

class ContentTest : public testing::Test {
 protected:
  Json ask(const ContentRequest& request) {
    const Reply<Content> reply = serve_content(
        {folder.path(), 7, request.method, request.path, request.query}, json::to_text(request.body));
    const Json value = json::parse(reply.text);
    // Checked for each request: an "error" comes with a status outside 2xx, and only then.
    EXPECT_EQ(reply.record.status / 100 == 2, !value.contains("error")) << value;
    return value;
  }
  std::string error(ContentRequest request) { return ask(std::move(request)).value("error", ""); }

  // Takes one digit only, 0 to 9; a longer number would no longer make a valid id.
  static std::string id(int number) { return "00000000-0000-4000-8000-00000000000" + std::to_string(number); }
  // The least that a new snippet needs; the rest comes from the defaults.
  static Json snippet(int number, const std::string& name) {
    return {
        {"id", id(number)}, {"name", name}, {"content", {{"sql", "select 1"}, {"schema_version", "1.0"}}}};
  }
  Json save(Json body) { return ask({.method = "PUT", .body = std::move(body)}); }
  // The names on one page, each followed by a space, then "..." if the reply has a cursor for
  // more. Without a path the snippets are the data itself, otherwise they lie under "contents".
  std::string names(std::map<std::string, std::string> query, std::vector<std::string> path = {}) {
    const Json page = ask({.method = "GET", .path = path, .query = std::move(query)});
    std::string names;
    for (const Json& each : path.empty() ? page["data"] : page["data"]["contents"])
      names += each["name"].get<std::string>() + " ";
    return names + (page["cursor"].is_null() ? "" : "...");
  }

  Temporary folder;
};

TEST_F(ContentTest, KeepsSnippetsInFolders) {
  EXPECT_EQ(names({}), "");
  EXPECT_FALSE(std::filesystem::exists(folder / "studio"));
  const Json reports = ask({.method = "POST", .path = {"folders"}, .body = {{"name", "Reports"}}});
  // Gives C the id 1, a the id 2 and b the id 3. The capital shows that sorting ignores case: by
  // bytes, C would come first.
  for (int i = 1; i <= 3; i++) save(snippet(i, std::string(1, "xCab"[i])));
  Json inside = snippet(4, "inside");
  inside["folder_id"] = reports["id"];
  save(inside);

  EXPECT_EQ(names({{"sort_by", "name"}, {"sort_order", "asc"}}), "a b C ");
  EXPECT_EQ(names({{"sort_by", "name"}, {"sort_order", "asc"}, {"limit", "2"}}), "a b ...");
  // The cursor is b's id, where the page before ended.
  EXPECT_EQ(names({{"sort_by", "name"}, {"sort_order", "asc"}, {"limit", "2"}, {"cursor", id(3)}}), "C ");
  EXPECT_EQ(names({{"name", " INS "}}), "inside ");
  EXPECT_EQ(names({}, {"folders", reports["id"]}), "inside ");
  EXPECT_EQ(names({{"sort_by", "name"}, {"everywhere", "true"}}, {"folders"}), "inside C b a ");

  // Only the favorite is sent; name and content must survive.
  const Json changed = save({{"id", id(1)}, {"favorite", true}});
  EXPECT_EQ(changed["name"], "C");
  EXPECT_EQ(ask({.method = "GET", .path = {"count"}}),
            Json({{"private", 4}, {"shared", 0}, {"favorites", 1}}));

  // What was refused isn't there the next time, and what another clerk has changed is.
  EXPECT_NE(error({.method = "POST", .path = {"folders"}, .body = {{"name", "Reports"}}}), "");
  EXPECT_EQ(ask({.method = "GET", .path = {"folders"}})["data"]["folders"].size(), 1);
  std::string text = files::read(folder / "studio/content.json", 1 << 20);
  // Both words have six letters, so the file's size stays the same: the change has to be noticed
  // by something else.
  files::atomic_write(folder / "studio/content.json", text.replace(text.find("inside"), 6, "others"));
  EXPECT_EQ(names({}, {"folders", reports["id"]}), "others ");
  EXPECT_EQ(ask({.method = "GET", .path = {"count"}})["favorites"], 1);  // as it was changed before

  ask({.method = "DELETE", .path = {"folders"}, .query = {{"ids", reports["id"]}}});
  // The snippet went with its folder.
  EXPECT_EQ(names({{"name", "others"}}), "");
}

TEST_F(ContentTest, RefusesWhatMakesNoSense) {
  save(snippet(1, "first"));
  // A valid snippet with one member replaced, so that each refusal has a single cause.
  auto with = [](const char* member, Json value) {
    Json body = snippet(2, "second");
    body[member] = std::move(value);
    return ContentRequest{.method = "PUT", .body = body};
  };
  const std::string no_name = "A name of 1–1024 bytes is required";
  EXPECT_EQ(error(with("id", 5)), "Content ID required");
  // Only the capital A is wrong with this id.
  EXPECT_EQ(error(with("id", "00000000-0000-4000-8000-00000000000A")), "Invalid content ID");
  EXPECT_EQ(error(with("name", "   ")), no_name);
  EXPECT_EQ(error(with("name", std::string(1025, 'a'))), no_name);
  EXPECT_EQ(error(with("content", {{"sql", "select 1"}, {"schema_version", "1.1"}})), "Invalid SQL snippet");
  EXPECT_EQ(error(with("favorite", "true")), "Invalid SQL snippet");
  EXPECT_EQ(error(with("visibility", "org")), "Only user and project visibility are supported");
  EXPECT_EQ(error(with("folder_id", id(9))), "Folder not found");
  EXPECT_EQ(error({.method = "GET", .query = {{"limit", "1001"}}}), "Limit must be 1–1000");
  EXPECT_EQ(error({.method = "GET", .query = {{"limit", "ten"}}}), "Invalid limit");
  // The first id is valid and exists, the empty one after the comma is not. The first snippet must
  // still be there below, as nothing is removed before all ids are checked.
  EXPECT_EQ(error({.method = "DELETE", .query = {{"ids", id(1) + ","}}}), "Invalid content ID");
  EXPECT_EQ(names({}), "first ");
}

// Whatever can't be read is never written over.
TEST_F(ContentTest, LeavesADamagedFileAlone) {
  save(snippet(1, "first"));
  const auto file = folder / "studio/content.json";
  // One text breaks off in the middle; the other is valid JSON, but its entry is a number instead
  // of an object.
  for (const std::string& damage :
       {std::string("{\"snippets\":"), std::string(R"({"snippets":{"a":1},"folders":{}})")}) {
    files::atomic_write(file, damage);
    // An exception, not a reply with an error: the damage lies in the project and not in the
    // request.
    EXPECT_THROW(save(snippet(2, "second")), Error);
    EXPECT_EQ(files::read(file, 1000), damage);
  }
  std::filesystem::remove(file);
  // The link leads nowhere. If it were followed, the store would look like one that doesn't exist
  // yet, and so like an empty one.
  std::filesystem::create_symlink("elsewhere", file);
  EXPECT_EQ(error({.method = "GET"}), "Invalid content store");
}

}  // namespace
}  // namespace kivo::clerk
