// A project's users and files: what the Studio's pages ask for becomes a request to the project's own
// services, sent by way of the gateway with the key that may do everything. The browser never has that key.
#include <algorithm>

#include "api/admin/gateway.h"
#include "api/admin/studio.h"
#include "common/async/signal.h"
#include "common/http/url.h"
#include "common/text.h"

namespace kivo::admin {
namespace {

using http::Request, http::Response;

// ------------------------------------------------------------------------------- What is asked of it

struct Call {
  // The path goes to the gateway as it stands, so whoever fills it in has to encode its parts and
  // add a query. The method is the one the service expects, which can differ from the page's:
  // PATCH on a bucket becomes PUT.
  std::string method, path;
  Json body = nullptr;
  // Tells call() and shape() what to make of a good answer. With public_link nothing is sent at
  // all.
  enum Answer { plain, download, public_link, signed_one, signed_many, deleted_user } answer = plain;
};

// For ".../storage/REF/buckets/photos/objects/list" the path holds "buckets", "photos", "objects"
// and "list"; the project isn't among them.
struct Asked {
  std::string method;
  std::vector<std::string> path;  // behind the project, decoded
  std::string query;
  Json body;
};

std::string encode_object(std::string_view path) {
  // Encoding leaves dots as they are, so a ".." would still climb out of the bucket's part of the
  // address. Slashes stay separators: "a b/c.txt" becomes "a%20b/c.txt".
  for (const std::string_view part : split(path, '/'))
    if (part == "." || part == ".." || part.find('\0') != part.npos)
      throw ApiError(400, "Invalid object path");
  return percent_encode(path, "/");
}

std::string text(const Json& body, const char* name) {
  const Json value = json::member(body, name);
  if (!value.is_string()) throw ApiError(400, std::string(name) + " must be a string");
  return value;
}

Json list(const Json& body, const char* name) {
  Json value = json::member(body, name);
  if (!value.is_array()) throw ApiError(400, std::string(name) + " must be an array");
  return value;
}

Json expiry(const Json& body) {
  // Only a missing expiresIn gets the default; a string, a fraction or a negative number is
  // refused rather than replaced.
  if (!body.is_object() || !body.contains("expiresIn")) return 86400;
  if (!body["expiresIn"].is_number_unsigned()) throw ApiError(400, "expiresIn must be a positive integer");
  return body["expiresIn"];
}

// Takes a copy, as it strips the hyphens: "123e4567-e89b-12d3-a456-426614174000" has 36 characters
// and leaves 32 hexadecimal digits. users_call() puts the ID into an address without encoding it
// and relies on this check to keep slashes and dots out.
bool is_user_id(std::string text) {
  std::erase(text, '-');
  return text.size() == 32 && text.find_first_not_of("0123456789abcdefABCDEF") == text.npos;
}

[[noreturn]] void refuse_call() { throw ApiError(405, "Unsupported Auth or Storage method"); }

// The number of segments decides what is meant: one for the buckets, two for a single bucket,
// three for emptying it or deleting files, four for an action on its files. What fits none of
// these ends with 405, an unknown action with 404.
Call files_call(const Asked& asked) {
  const auto& [method, path, query, body] = asked;
  if (path.empty() || path[0] != "buckets") refuse_call();
  if (path.size() == 1) {
    if (method == "GET") return {method, "/storage/v1/bucket?" + query};
    if (method != "POST") refuse_call();
    Json bucket = body;
    // The service gets the ID as the name too, in place of any name the page has sent.
    bucket["name"] = text(body, "id");
    return {method, "/storage/v1/bucket", bucket};
  }

  const std::string& id = path[1];
  // The ID arrives decoded and has to stay one segment, so its slashes are encoded as well: "a/b"
  // becomes "a%2Fb". Where it goes into a JSON body, as in "move", it is used as it came.
  const std::string bucket = percent_encode(id, ""), object = "/storage/v1/object/";
  if (path.size() == 2) {
    if (method == "GET") return {method, "/storage/v1/bucket/" + bucket};
    if (method == "PATCH") return {"PUT", "/storage/v1/bucket/" + bucket, body};
    if (method == "DELETE") return {method, "/storage/v1/bucket/" + bucket, body};
  } else if (path.size() == 3 && path[2] == "empty" && method == "POST") {
    return {method, "/storage/v1/bucket/" + bucket + "/empty", body};
  } else if (path.size() == 3 && path[2] == "objects" && method == "DELETE") {
    return {method, object + bucket, {{"prefixes", list(body, "paths")}}};
  }
  // Shorter paths whose method matched nothing above end here too, so path[3] exists from here on.
  if (path.size() != 4 || path[2] != "objects" || method != "POST") refuse_call();

  const std::string& action = path[3];
  if (action == "list") {
    // Defaults that the page's options replace member by member: {"limit": 20} keeps the offset
    // and the order, but a sortBy replaces the whole of this one. The prefix is set after them, so
    // options can't change which folder is listed.
    Json wanted = {{"limit", 100}, {"offset", 0}, {"sortBy", {{"column", "name"}, {"order", "asc"}}}};
    if (const Json options = json::member(body, "options"); options.is_object()) wanted.update(options);
    const Json prefix = json::member(body, "path");
    wanted["prefix"] = prefix.is_string() ? prefix : "";
    return {method, object + "list/" + bucket, wanted};
  }
  if (action == "list-v2") return {method, object + "list-v2/" + bucket, body};
  if (action == "move")
    return {method,
            object + "move",
            {{"bucketId", id}, {"sourceKey", text(body, "from")}, {"destinationKey", text(body, "to")}}};
  if (action == "sign")
    return {method,
            object + "sign/" + bucket + "/" + encode_object(text(body, "path")),
            {{"expiresIn", expiry(body)}},
            Call::signed_one};
  // Here "path" holds an array, which the service expects as "paths". The names travel in the body
  // and need no encoding.
  if (action == "sign-multi") {
    const Json lasts = expiry(body);
    return {method,
            object + "sign/" + bucket,
            {{"expiresIn", lasts}, {"paths", list(body, "path")}},
            Call::signed_many};
  }
  if (action == "download")
    return {"GET", object + bucket + "/" + encode_object(text(body, "path")), nullptr, Call::download};
  // The path lacks "/storage/v1" because call() puts it behind an address that already ends with
  // it.
  if (action == "public-url")
    return {"GET", "/object/public/" + bucket + "/" + encode_object(text(body, "path")), nullptr,
            Call::public_link};
  throw ApiError(404, "Unknown Storage action");
}

// One segment creates or writes to a user, two change or delete an existing one. Apart from
// creating and deleting, where the body goes on whole, a single checked member is passed on and
// the rest of the body is dropped.
Call users_call(const Asked& asked) {
  const auto& [method, path, query, body] = asked;
  if (path.size() == 1 && method == "POST") {
    const std::string& action = path[0];
    if (action == "users") return {method, "/auth/v1/admin/users", body};
    if (action == "invite" || action == "recover" || action == "magiclink")
      return {method, "/auth/v1/" + action, {{"email", text(body, "email")}}};
    if (action == "otp") return {method, "/auth/v1/otp", {{"phone", text(body, "phone")}}};
  }
  if (path.size() == 2 && path[0] == "users" && (method == "PATCH" || method == "DELETE")) {
    if (!is_user_id(path[1])) throw ApiError(400, "Invalid user ID");
    const std::string user = "/auth/v1/admin/users/" + path[1];
    if (method == "PATCH") return {"PUT", user, {{"ban_duration", text(body, "ban_duration")}}};
    return {method, user, body, Call::deleted_user};
  }
  refuse_call();
}

// front() needs at least one segment, which {service} in the route's pattern provides. The page's
// query isn't passed on.
Call api_call(const Asked& asked) {
  if (asked.path.front() == "rest" && (asked.method == "GET" || asked.method == "HEAD"))
    return {asked.method, "/rest/v1/"};
  if (asked.path.front() == "graphql" && asked.method == "POST") return {"POST", "/graphql/v1", asked.body};
  refuse_call();
}

// ---------------------------------------------------------------------------------------- Its answers

// The address under which the page gets a file, from the path that the service has signed.
std::string signed_url(const std::string& storage, const Json& answer) {
  const Json path = json::member(answer, "signedURL");
  if (!path.is_string()) throw ApiError(502, "Missing signed URL");
  const std::string target = path;
  // The result is an address on the administration's own origin, so the service's answer may only
  // lead to signed files. "/object/sign/b/a.txt?token=T" is accepted and put behind the gateway's
  // storage address; a path that climbs with dot segments is not.
  if (!target.starts_with("/object/sign/") || http::has_dot_segment(target))
    throw ApiError(502, "Invalid signed URL");
  return storage + target;
}

Response shape(Json answer, Call::Answer kind, const std::string& storage) {
  if (kind == Call::signed_one) return admin::answer({{"signedUrl", signed_url(storage, answer)}});
  if (kind == Call::deleted_user) return admin::answer({{"user", answer}});
  // An entry without a signed path gets null, so that one missing file doesn't spoil the others. A
  // path that is there but invalid still fails the whole answer with 502.
  if (kind == Call::signed_many && answer.is_array())
    for (Json& each : answer)
      if (each.is_object())
        each["signedUrl"] =
            json::member(each, "signedURL").is_string() ? Json(signed_url(storage, each)) : Json();
  return admin::answer(answer, kind == Call::signed_many ? 201 : 200);
}

// The service's own reason, wherever it has put it.
Response refusal(const Json& answer) {
  std::string reason = "Project service rejected request";
  // The last name found wins: {"error": "x", "message": "y"} gives "y". Without any of them the
  // general sentence stays. The page gets 400 whatever status the service chose.
  for (const char* name : {"error", "error_description", "msg", "message"})
    if (const Json value = json::member(answer, name); value.is_string()) reason = value;
  return admin::answer({{"error", {{"message", reason}}}, {"message", reason}}, 400);
}

// Of what we have to understand, which is short.
Task<Json> read_answer(Response& response) {
  std::string text;
  // 4 MiB. The limit has to be set before the reading starts.
  response.body.limit(4 << 20);
  try {
    text = co_await response.body.text();
  } catch (const Error& error) {
    throw ApiError(502, error.code() == "body_too_large" ? "Project response exceeds limit"
                                                         : "Project response interrupted");
  }
  try {
    co_return co_await parse_body(std::move(text));
  } catch (const Error&) {
    // An answer that isn't JSON counts as an empty one: a refusal then gets the general sentence,
    // and a signing ends as "Missing signed URL".
    co_return Json::object();
  }
}

Task<Asked> read_question(Request& request) {
  Asked asked = {.method = request.method, .path = {}, .query = std::string(request.query().value_or(""))};
  for (const auto& [name, value] : request.parameters)
    if (name != "ref") asked.path.push_back(value);
  // Read for each method, GET too; an empty body becomes {} in parse_body().
  std::string body = co_await read_body(request, 8 << 20, 400, "Request body exceeds 8 MiB");
  try {
    asked.body = co_await parse_body(std::move(body));
  } catch (const Error&) {
    throw ApiError(400, "Invalid JSON body");
  }
  co_return asked;
}

Task<Response> send(App& app, const Request& request, const Call& call, const Reach& to) {
  Request sent = {.method = call.method, .target = call.path};
  sign(sent.headers, to);
  if (call.path == "/graphql/v1") {
    // Has to follow sign(), whose authorization it replaces. A query runs with the rights that the
    // page names in this header, or else with those of the anonymous key.
    const auto given = request.headers.find("x-graphql-authorization");
    sent.headers.set("authorization", given ? std::string(*given) : "Bearer " + to.anon_key);
  }
  // GET and HEAD go without a body, whatever the call holds.
  if (call.method != "GET" && call.method != "HEAD") {
    sent.headers.set("content-type", "application/json");
    sent.body = json::to_text(call.body);
  }
  try {
    co_return co_await until(request.gone, app.client.send(to.gateway, std::move(sent)));
  } catch (const Error&) {
    throw ApiError(502, "Project service unavailable");
  }
}

using Translate = Call (*)(const Asked&);

// Answers one request of the page: finds the project's gateway, translates the question, sends it
// and shapes what comes back. A translator throws for what it doesn't support, so nothing has
// reached the service by then.
Task<Response> call(App& app, Request& request, Translate translate) {
  const std::string project = project_of(request);
  const Reach to = co_await reach(app, project);
  const Call call = translate(co_await read_question(request));
  const std::string storage = app.origin.text + "/api/admin/v1/projects/" + project + "/gateway/storage/v1";
  // Put together without asking the service, so the link says nothing about whether the file
  // exists or its bucket is public.
  if (call.answer == Call::public_link) co_return answer({{"publicUrl", storage + call.path}});

  Response response = co_await send(app, request, call, to);
  const bool done = response.status / 100 == 2;
  if (done && call.answer == Call::download) {
    response.status = 200;
    // All headers of the service are replaced, its content type among them. A stored HTML page is
    // thus saved as a file and doesn't run on the administration's origin.
    response.headers = {{"content-type", "application/octet-stream"}, {"content-disposition", "attachment"}};
    co_return response;
  }
  // Lists of users and files hold what others wrote, and can be long, as the API's description is: they go as
  // they are.
  const std::string_view type = response.headers.get("content-type");
  // An empty body is no JSON. It goes on to read_answer() and reaches the page as {}.
  const bool is_text = (type.starts_with("application/json") || type.starts_with("application/openapi")) &&
                       response.body.size() != 0 && call.method != "HEAD";
  if (done && call.answer == Call::plain && is_text) {
    response.status = 200;
    response.headers = {{"content-type", "application/json"}};
    co_return response;
  }
  // What gets here is read whole and falls under the limit of read_answer(): refusals, and the
  // answers that shape() changes.
  const Json answer = co_await read_answer(response);
  co_return done ? shape(answer, call.answer, storage) : refusal(answer);
}

}  // namespace

void add_service_routes(http::Router& router, App& app) {
  using namespace std::placeholders;
  auto on = [&](const std::string& pattern, Translate translate) {
    // A route takes all methods, and the translators refuse with 405 those they don't know.
    // std::ref keeps bind from copying the App, which must therefore outlive the router.
    router.on("*", pattern, studio_api(app, std::bind(call, std::ref(app), _1, translate)));
  };
  // A segment after the other, since each is decoded alone.
  std::string parts;
  // Registers one to four segments, each round adding one to the last pattern. users_call() knows
  // at most two, so longer paths get its 405 instead of falling through to the pages.
  for (const char* part : {"/{a}", "/{b}", "/{c}", "/{d}"}) {
    parts += part;
    on("/api/platform/storage/{ref}" + parts, files_call);
    on("/api/platform/auth/{ref}" + parts, users_call);
  }
  on("/api/platform/projects/{ref}/api/{service}", api_call);
}

}  // namespace kivo::admin
