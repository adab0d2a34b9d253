// The files of a project, in buckets.
#include <algorithm>
#include <map>
#include <set>

#include "common/text_file.h"
#include "guests/lib/settings.h"
#include "guests/lib/system.h"
#include "guests/storage/calls.h"
#include "guests/storage/files.h"

// The tables of files, made where they are missing. Older ones and their rows stay as they are.
KIVO_TEXT_FILE(schema_sql, "guests/storage/schema.sql");

namespace kivo::guests::storage {
namespace {

// In a path, * is a bucket and ** an object in it, or the rest. The first that fits is taken.
struct Route {
  std::string_view method, path;
  Task<> (*answer)(Call&);
  std::string_view members = "", parameters = "";
  bool open = false;  // to those without a key
};

constexpr std::string_view bucket_members = "id name public? file_size_limit* allowed_mime_types[",
                           ways = "bucketId sourceKey destinationKey destinationBucket",
                           file = "\n",  // the body is no JSON
    any = "*";                           // pages add some, so that browsers don't show an old file

constexpr Route routes[] = {
    {"GET", "/bucket", list_buckets, "", "limit offset search sortColumn sortOrder"},
    {"POST", "/bucket", create_bucket, bucket_members},
    {"GET", "/bucket/*", show_bucket},
    {"PUT", "/bucket/*", change_bucket, bucket_members},
    {"DELETE", "/bucket/*", delete_bucket},
    {"POST", "/bucket/*/empty", empty_bucket},

    {"POST", "/object/list/*", list_folder, "prefix search limit* offset* sortBy{"},
    {"POST", "/object/list-v2/*", list_names, "prefix with_delimiter? limit* cursor"},
    {"POST", "/object/move", move_named, ways},
    {"POST", "/object/copy", copy_named, ways},
    {"POST", "/object/sign/*", sign_many, "expiresIn* paths["},
    {"POST", "/object/sign/*/**", sign_one, "expiresIn* transform{"},

    {"GET", "/object/public/*/**", download_public, "", any, true},
    {"GET", "/object/sign/*/**", download_signed, "", any, true},
    {"GET", "/object/info/*/**", show_object},
    {"GET", "/object/authenticated/*/**", download, "", "download"},

    {"OPTIONS", "/upload/resumable", tell_abilities, file, "", true},
    {"OPTIONS", "/upload/resumable/**", tell_abilities, file, "", true},
    {"POST", "/upload/resumable", begin_upload, file},
    {"HEAD", "/upload/resumable/**", tell_upload},
    {"PATCH", "/upload/resumable/**", continue_upload, file},
    {"DELETE", "/upload/resumable/**", abort_upload},

    {"GET", "/object/*/**", download, "", "download"},
    {"POST", "/object/*/**", upload, file},
    {"PUT", "/object/*/**", upload, file},
    {"DELETE", "/object/*/**", delete_one},
    {"DELETE", "/object/*", delete_many, "prefixes["},
};

// These change an object only if it is the one that the request means. Reading never does harm.
constexpr Task<> (*conditional[])(Call&) = {upload, delete_one, move_named, copy_named};

bool fits(std::string_view path, std::string_view pattern, Call& call) {
  call.bucket.clear();
  call.name.clear();
  while (!pattern.empty()) {
    if (pattern[0] != '*') {
      if (path.empty() || path[0] != pattern[0]) return false;
      path.remove_prefix(1);
      pattern.remove_prefix(1);
      continue;
    }
    const bool all = pattern.starts_with("**");
    const std::string_view part = all ? path : path.substr(0, path.find('/'));
    const auto decoded = decoded_text(part);
    if (!decoded || decoded->empty()) return false;
    (all ? call.name : call.bucket) = *decoded;
    path.remove_prefix(part.size());
    pattern.remove_prefix(all ? 2 : 1);
  }
  return path.empty();
}

Task<bool> read_body(Call& call, std::string_view members) {
  if (members == file) co_return true;
  auto text = co_await call.request.text(1 << 20);
  if (!text) {
    call.refuse(call.request.trouble(), "InvalidRequest",
                "The body didn't arrive, or has more than a megabyte");
    co_return false;
  }
  if (text->empty()) co_return true;
  call.source = std::move(*text);
  std::string trouble;
  const auto read = co_await Json::read_long(call.source, &trouble);
  if (!read || !read->is_object()) {
    call.refuse(400, "InvalidRequest",
                trouble.empty() ? "The body has to be a JSON object" : "The body " + trouble);
    co_return false;
  }
  call.body = *read;
  const std::string why = misunderstood(call.body, members);
  if (!why.empty()) call.refuse(400, "InvalidRequest", why);
  co_return why.empty();
}

Task<> handle(Service& service, Request& request, Response& response) {
  Call call{service, request, response};
  if (request.path == "/status") co_return;
  auto parameters = read_parameters(request.query);
  if (!parameters) co_return call.refuse(400, "InvalidRequest", "The parameters aren't well formed");
  call.parameters = std::move(*parameters);
  if (request.path == "/s3" || request.path.starts_with("/s3/")) co_return co_await answer_s3(call);

  const std::string replaces = lower_ascii(call.header("x-upsert"));
  if (!replaces.empty() && replaces != "true" && replaces != "false")
    co_return call.refuse(400, "InvalidRequest", "x-upsert has to be true or false");

  const auto conditions = read_conditions(request.headers);
  if (!conditions)
    co_return call.refuse(400, "InvalidRequest", "The request's conditions aren't well formed");
  call.conditions = *conditions;

  // Some networks let only the usual methods through.
  if (const std::string method = call.header("x-http-method-override");
      !method.empty() && request.path.starts_with("/upload/resumable"))
    request.method = method;
  const bool reads = request.method == "GET" || request.method == "HEAD";
  for (const Route& route : routes) {
    if (route.method != request.method && !(reads && route.method == "GET")) continue;
    if (!fits(request.path, route.path, call)) continue;
    for (const auto& [name, value] : call.parameters)
      if (route.parameters != any && !is_among(name, route.parameters) && name != "apikey")
        co_return call.refuse(400, "InvalidRequest", "Unknown parameter: " + name);
    if (call.conditions && !reads && std::ranges::find(conditional, route.answer) == std::end(conditional))
      co_return call.refuse(400, "InvalidRequest", "This call takes no conditions, such as If-Match");
    if (!route.open) {
      const Identity who = identify(request, service.secret);
      if (!who.refusal.empty()) co_return call.refuse(400, "InvalidJWT", who.refusal);
      call.caller = who.caller;
    }
    if (co_await read_body(call, route.members)) co_await route.answer(call);
    co_return;
  }
  call.refuse(404, "not_found", "There is no such address");
}

// Of files whose run was killed while they got their row, or lost it. All in one question, as it reads all
// rows. A row that policies hide would be a lost file: rather than leave rows out, the database refuses.
Task<> decide_versions(Service& service) {
  const std::set<std::string> versions = undecided_versions();
  if (versions.empty()) co_return;
  std::string list;
  for (const std::string& version : versions) list += (list.empty() ? "" : ",") + version;
  Batch question;
  question.set("row_security", "off");
  question.add(
      "select version, 'object' from storage.objects where version = any(string_to_array($1, ','))"
      " union all select version, 'part' from storage.upload_parts where version = any(string_to_array($1, ','))"
      " union all select id, 'upload' from storage.uploads where id = any(string_to_array($1, ','))",
      {list});
  const Rows found = (co_await service.database.run(std::move(question))).back();
  if (found.failed()) co_return;  // the next run finds them again
  std::map<std::string, std::set<std::string>> kinds;
  for (size_t row = 0; row < found.count(); ++row) kinds[found.text(row, 1)].insert(found.text(row));
  for (const std::string& version : versions)
    if (!kinds["part"].contains(version))
      decide_version(version, kinds["object"].contains(version), kinds["upload"].contains(version));
}

Task<int> serve_files(Service& service) {
  co_await service.database.make_missing(schema_sql);
  co_await decide_versions(service);  // while nobody is served who could use them
  start(tidy_uploads(service));
  co_return co_await serve(
      {sys::given_listener(0), sys::given_listener(1)},
      [&](Request& request, Response& response) { return handle(service, request, response); });
}

Service read_service() {
  const auto login = read_login(needed("DATABASE_URL"), "storage");
  if (!login) {
    std::fprintf(stderr, "DATABASE_URL is no address of a database\n");
    std::exit(1);
  }
  const bool s3 = is_on("S3_PROTOCOL_ENABLED");
  return {.login = *login,
          .secret = needed("AUTH_JWT_SECRET"),
          .link_secret = hmac_sha256(needed("AUTH_JWT_SECRET"), "links to files"),
          .largest = number_setting("FILE_SIZE_LIMIT", 50 << 20),
          .uploads_path = setting("TUS_URL_PATH", "/upload/resumable"),
          .s3_prefix = setting("S3_PROTOCOL_PREFIX"),
          .s3_key = s3 ? needed("S3_PROTOCOL_ACCESS_KEY_ID") : "",
          .s3_secret = s3 ? needed("S3_PROTOCOL_ACCESS_KEY_SECRET") : ""};
}

}  // namespace
}  // namespace kivo::guests::storage

int main() {
  using namespace kivo::guests;
  static storage::Service service = storage::read_service();
  if (is_on("STORAGE_MIGRATE_ONLY")) return run(migrate(service.login, schema_sql), 1);
  if (!storage::prepare_files(number_setting("KIVO_ALONE_SINCE", 0), setting("KIVO_DATABASE"))) {
    std::fprintf(stderr, "the directory for objects can't be used\n");
    return 1;
  }
  return run(storage::serve_files(service));
}
