#include "guests/storage/listing.h"

#include <algorithm>

#include "common/text_file.h"
#include "guests/storage/calls.h"
#include "guests/storage/objects.h"

KIVO_TEXT_FILE(folders_sql, "guests/storage/folders.sql");
KIVO_TEXT_FILE(folder_sql, "guests/storage/folder.sql");
KIVO_TEXT_FILE(noted_sql, "guests/storage/noted.sql");
KIVO_TEXT_FILE(walk_sql, "guests/storage/walk.sql");

namespace kivo::guests::storage {

namespace {

// Lists go from one entry to the next by an index, so that they cost what they show: a folder stands for all
// that lies in it. Policies let only bare comparisons use an index, so the places that names are compared
// with are made before.
//
// A text with this behind it comes after all names that begin with that text: it's the last of all signs, as
// often as a name has room for it.
const std::string end = [] {
  std::string text;
  while (text.size() < 1024) text += "\U0010FFFF";
  return text;
}();

std::string with_words(std::string text,
                       std::initializer_list<std::pair<std::string_view, std::string>> words) {
  for (const auto& [word, meant] : words)
    for (size_t at; (at = text.find(word)) != text.npos;) text.replace(at, word.size(), meant);
  return text;
}

}  // namespace

Task<Page> list_page(Service& service, Caller caller, Listing listing) {
  const std::string& after = listing.after;
  const bool folder = !listing.delimiter.empty() && after.size() > listing.prefix.size() &&
                      after.ends_with(listing.delimiter);
  Batch batch(caller);
  batch.while_there(caller).set("enable_seqscan", "off").set("enable_sort", "off");
  batch.add(
      "with recursive page as ("
      "   select null::storage.objects as file, null as folder, $4 as place"
      "   union all select file, folder, coalesce(folder || $6, (file).name) from (select place from page) last, lateral ("
      "     select o, case when $3 <> '' and strpos(substr(name, length($2) + 1), $3) > 0"
      "         then $2 || split_part(substr(name, length($2) + 1), $3, 1) || $3 end"
      "       from storage.objects o where bucket_id = $1 and name collate \"C\" between $2 and $7"
      "         and name collate \"C\" > place order by name collate \"C\" limit 1) next(file, folder))"
      " select coalesce(folder, (file).name), folder is not null, (file).id, (file).metadata ->> 'size',"
      "   (file).metadata ->> 'eTag',"
      "   to_char((file).updated_at at time zone 'UTC', 'YYYY-MM-DD\"T\"HH24:MI:SS.MS\"Z\"'),"
      "   jsonb_build_object('name', (file).name, 'id', (file).id, 'created_at', (file).created_at,"
      "     'updated_at', (file).updated_at, 'last_accessed_at', (file).last_accessed_at,"
      "     'metadata', (file).metadata)"
      " from page offset 1 limit $5",
      {listing.bucket, listing.prefix, listing.delimiter, folder ? after + end : after, listing.limit + 1,
       end, listing.prefix + end});
  const Rows rows = (co_await service.database.run(std::move(batch))).back();
  if (rows.failed()) co_return Page{.refusal = refusal_of(rows)};
  Page page;
  for (size_t row = 0; row < rows.count(); ++row) {
    if (std::int64_t(row) == listing.limit) {
      page.more = true;
      break;
    }
    page.entries.push_back({rows.text(row), rows.text(row, 1) == "t", rows.text(row, 2), rows.text(row, 3),
                            rows.text(row, 4), rows.text(row, 5), rows.text(row, 6)});
  }
  co_return page;
}

// What lies directly in a folder: folders as entries without an id, and then objects.
Task<> list_folder(Call& call) {
  std::string folder = call.text("prefix");
  if (!folder.empty() && !folder.ends_with('/')) folder += '/';
  const Json sort = call.body["sortBy"];
  const std::string column = sort["column"].text().value_or("name"),
                    order = lower_ascii(sort["order"].text().value_or("asc"));
  constexpr std::string_view columns[] = {"name", "created_at", "updated_at", "last_accessed_at"};
  if (std::ranges::find(columns, column) == std::end(columns) || (order != "asc" && order != "desc"))
    co_return call.refuse(
        400, "InvalidRequest",
        "sortBy has a column (name, created_at, updated_at, last_accessed_at) and an order");
  const Json limit = call.body["limit"], offset = call.body["offset"];
  const std::int64_t most = limit ? limit.number().value_or(-1) : 100,
                     from = std::min(offset ? offset.number().value_or(-1) : 0, std::int64_t(1) << 50);
  if (most < 0 || from < 0) co_return call.refuse(400, "InvalidRequest", "limit and offset are numbers");
  const bool by_name = column == "name", backwards = by_name && order == "desc";
  const std::string last = folder.empty() ? end : folder.substr(0, folder.size() - 1) + "0",
                    start = backwards ? last : folder, behind_folder = backwards ? "/" : "0",
                    behind_file = backwards ? "" : "\x01";
  const std::int64_t shown = std::min(most, most_names + 1);
  auto with_order = [&](std::string text) {
    return with_words(std::move(text), {{"ORDER", (by_name ? "name collate \"C\" " : column + " ") + order +
                                                      ", name collate \"C\""},
                                        {"BEYOND", backwards ? "<" : ">="},
                                        {"DIRECTION", backwards ? "desc" : "asc"}});
  };
  // Mostly the first folders are those to show. Where policies or the search leave them out, we go through
  // all.
  Transaction look(call.service.database, {.address = call.caller.address});
  Batch first, second(call.caller), third;  // whose rights stay
  first.while_there(call.caller).set("enable_seqscan", "off").set("enable_sort", "off");
  first.add(with_order(folders_sql),
            {call.bucket, folder, call.text("search"), from + shown, start, last, behind_folder});
  const Rows noted = co_await look.run(std::move(first));
  second.while_there(call.caller);
  second.add(with_order(std::string(noted_sql) + folder_sql),
             {call.bucket, folder, call.text("search"), shown, from, last, noted.text(0) == "t"});
  Rows rows = co_await look.run(std::move(second));
  if (!rows.failed() && noted.text(0) == "t" && rows.text(0, 2) == "t") {
    third.while_there(call.caller).set("enable_seqscan", "off").set("enable_sort", "off");
    third.add(
        with_order(std::string(walk_sql) + folder_sql),
        {call.bucket, folder, call.text("search"), shown, from, last, start, behind_folder, behind_file});
    rows = co_await look.run(std::move(third));
  }
  call.answer_list(std::move(rows));
}

// Whole names, page by page.
Task<> list_names(Call& call) {
  const Json wanted = call.body["limit"];
  const std::int64_t limit = wanted ? wanted.number().value_or(0) : 1000;
  if (limit < 1) co_return call.refuse(400, "InvalidRequest", "limit is a number from 1 on");
  const Page page = co_await list_page(call.service, call.caller,
                                       {.bucket = call.bucket,
                                        .prefix = call.text("prefix"),
                                        .delimiter = call.body["with_delimiter"].is_true() ? "/" : "",
                                        .after = call.text("cursor"),
                                        .limit = std::min<std::int64_t>(limit, 1000)});
  if (page.refusal) co_return call.refuse(page.refusal);
  std::string folders, objects;
  for (const Listed& entry : page.entries) {
    if (call.body["with_delimiter"].is_true() && entry.name == call.text("prefix"))
      continue;  // the folder itself
    std::string& list = entry.folder ? folders : objects;
    if (!list.empty()) list += ',';
    list += entry.folder ? json::object({{"name", entry.name}}) : entry.row;
  }
  const json::Value next = page.more ? json::Value(page.entries.back().name) : json::Value(nullptr);
  call.answer(json::object({{"hasNext", page.more},
                            {"nextCursor", next},
                            {"folders", json::Source("[" + folders + "]")},
                            {"objects", json::Source("[" + objects + "]")}}));
}

Task<> show_object(Call& call) {
  call.answer(co_await call.service.database.read(
      call.caller,
      "select jsonb_build_object('id', id, 'name', name, 'version', version, 'bucket_id', bucket_id,"
      "   'size', metadata -> 'size', 'content_type', metadata -> 'mimetype',"
      "   'cache_control', metadata -> 'cacheControl', 'etag', metadata -> 'eTag', 'metadata', user_metadata,"
      "   'last_modified', updated_at, 'created_at', created_at)"
      " from storage.objects where bucket_id = $1 and name collate \"C\" = $2",
      {call.bucket, call.name}));
}

namespace {

// Where moving and copying come from and lead to; or refuses.
struct Ways {
  std::string bucket, from, other, to;
};
std::optional<Ways> read_ways(const Call& call) {
  Ways ways{call.text("bucketId"), call.text("sourceKey"), call.text("destinationBucket"),
            call.text("destinationKey")};
  if (ways.other.empty()) ways.other = ways.bucket;
  if (ways.bucket.empty() || ways.from.empty())
    call.refuse(400, "InvalidRequest", "bucketId, sourceKey and destinationKey are needed");
  else if (!is_name(ways.to))
    call.refuse(400, "InvalidKey", "An object can't have this name");
  else
    return ways;
  return {};
}

}  // namespace

Task<> move_named(Call& call) {
  const auto ways = read_ways(call);
  if (!ways) co_return;
  const Stored moved = co_await move_object(
      call.service, call.caller, {ways->bucket, ways->from, call.conditions}, ways->other, ways->to);
  if (moved.refusal) co_return call.refuse(moved.refusal);
  call.answer(json::object(
      {{"message", "Successfully moved"}, {"Id", moved.id}, {"Key", ways->other + "/" + ways->to}}));
}

Task<> copy_named(Call& call) {
  const auto ways = read_ways(call);
  if (!ways) co_return;
  const bool replaces = lower_ascii(call.header("x-upsert")) == "true";
  const Stored stored =
      co_await copy_object(call.service, call.caller, {ways->bucket, ways->from, call.conditions},
                           {.bucket = ways->other, .name = ways->to, .type = "", .replaces = replaces});
  if (stored.refusal) co_return call.refuse(stored.refusal);
  call.answer(json::object({{"Id", stored.id}, {"Key", ways->other + "/" + ways->to}}));
}

Task<> delete_one(Call& call) {
  if (const Refusal why =
          co_await delete_object(call.service, call.caller, call.bucket, call.name, call.conditions))
    co_return call.refuse(why);
  call.answer(json::object({{"message", "Successfully deleted"}}));
}

Task<> delete_many(Call& call) {
  const auto names = call.names("prefixes");
  if (!names) co_return;
  call.answer(co_await delete_objects(call.service, call.caller, call.bucket, std::string(names->source())));
}

}  // namespace kivo::guests::storage
