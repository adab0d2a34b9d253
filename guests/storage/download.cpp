#include <algorithm>
#include <ctime>

#include "guests/storage/calls.h"
#include "guests/storage/files.h"
#include "guests/storage/objects.h"
#include "guests/storage/send.h"

namespace kivo::guests::storage {

namespace {

Task<> send_file(Call& call, bool to_all) {
  auto change = [&call, to_all](Found& shown) {
    // Some caches would give to everybody what one person can read.
    if (!to_all) shown.cache_control.insert(0, shown.cache_control.empty() ? "private" : "private, ");
    if (const std::string* name = find(call.parameters, "download"))
      call.response.headers.set(
          "Content-Disposition",
          name->empty() ? "attachment" : "attachment; filename*=UTF-8''" + percent_encode(*name));
  };
  if (const Refusal why = co_await send_object(call, call.caller, change)) co_return call.refuse(why);
  if (call.response.status == 416) call.refuse(416, "InvalidRange", "The file doesn't have this range");
}

}  // namespace

Task<> download(Call& call) { co_await send_file(call, false); }

Task<> download_public(Call& call) {
  const Rows bucket = co_await call.service.database.ask(
      "select from storage.buckets where id = $1 and public", {call.bucket});
  if (bucket.failed()) co_return call.refuse(bucket);
  if (!bucket.count()) {
    const Identity who = identify(call.request, call.service.secret);
    if (!call.request.headers.find("authorization") || !who.refusal.empty())
      co_return call.refuse(404, "Bucket not found", "Bucket not found");
    // It may be meant for a bucket of that name, and for a folder in it.
    call.caller = who.caller;
    call.name = call.bucket + "/" + call.name;
    call.bucket = "public";
    co_return co_await download(call);
  }
  // Pages that lie here run without this address's rights, and load their own scripts like anybody else.
  call.response.headers.set("Access-Control-Allow-Origin", "*");
  co_await send_file(call, true);
}

// Signed links ----------------------------------------------------------------------------

Task<> download_signed(Call& call) {
  const Token token = read_token(call.parameter("token"), call.service.link_secret);
  if (!token.refusal.empty()) co_return call.refuse(400, "InvalidJWT", token.refusal);
  const Json claims = *Json::read(token.claims);
  // Our own clock has set this end, so it needs no leeway.
  if (claims["exp"].number().value_or(INT64_MAX) < time(nullptr))
    co_return call.refuse(400, "InvalidJWT", "JWT expired");
  if (claims["url"].text() != call.bucket + "/" + call.name)
    co_return call.refuse(400, "InvalidJWT", "The token is for another object");
  co_await send_file(call, true);
}

namespace {

// For how many seconds; 0 after a refusal.
std::int64_t lifetime(const Call& call) {
  const std::int64_t seconds = call.body["expiresIn"].number().value_or(0);
  if (seconds >= 1 && seconds < 10000000000) return seconds;
  call.refuse(400, "InvalidRequest", "expiresIn is a number of seconds");
  return 0;
}

// How an image is to be changed on its way, as the one who changes it reads it: "width:200,resize:fill".
std::string transformations(const Call& call) {
  std::string text;
  for (const auto& [name, value] : call.body["transform"].members())
    text += (text.empty() ? "" : ",") + name + ":" + value.text().value_or(std::string(value.source()));
  return text;
}

std::string link_to(const Call& call, const std::string& name, std::int64_t seconds,
                    const std::string& changes = "") {
  const std::string path = call.bucket + "/" + name;
  const std::int64_t now = time(nullptr);
  const json::Value shown = changes.empty() ? json::Value(nullptr) : json::Value(changes);
  const std::string claims =
      json::object({{"url", path}, {"transformations", shown}, {"iat", now}, {"exp", now + seconds}});
  return std::string(changes.empty() ? "/object" : "/render/image") + "/sign/" +
         percent_encode(path, "/-._~") + "?token=" + make_token(claims, call.service.link_secret);
}

}  // namespace

Task<> sign_one(Call& call) {
  const std::int64_t seconds = lifetime(call);
  if (!seconds) co_return;
  const Found found = co_await find_object(call.service, call.caller, call.bucket, call.name);
  if (found.refusal) co_return call.refuse(found.refusal);
  call.answer(json::object({{"signedURL", link_to(call, call.name, seconds, transformations(call))}}));
}

Task<> sign_many(Call& call) {
  const std::int64_t seconds = lifetime(call);
  if (!seconds) co_return;
  const auto paths = call.names("paths");
  if (!paths) co_return;
  const Rows rows = co_await call.service.database.read(
      call.caller,
      "select path, exists(select from storage.objects where bucket_id = $1 and name collate \"C\" = path)"
      " from jsonb_array_elements_text($2::jsonb) with ordinality _(path, number) order by number",
      {call.bucket, paths->source()});
  if (rows.failed()) co_return call.refuse(rows);
  std::string list;
  for (size_t row = 0; row < rows.count(); ++row) {
    if (row % 100 == 99) co_await SpareTime();
    const std::string name = rows.text(row);
    const bool there = rows.text(row, 1) == "t";
    const json::Value missing = "There is no such object, or you don't have access to it";
    list +=
        (list.empty() ? "" : ",") +
        json::object({{"path", name},
                      {"signedURL", there ? json::Value(link_to(call, name, seconds)) : json::Value(nullptr)},
                      {"error", there ? json::Value(nullptr) : missing}});
  }
  call.answer("[" + list + "]");
}

}  // namespace kivo::guests::storage
