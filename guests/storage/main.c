#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "guests/old/json.h"
#include "guests/lib/net.h"
#include "guests/storage/files.h"
#include "guests/storage/storage.h"

struct database *database;
const char *secret;

// The first that fits is taken. In a path, * is a bucket and ** an object in it.
static const struct route {
  const char *method, *path;
  void (*take)(const struct call *call);
  bool open;  // to those without a key
} routes[] = {
    {"GET", "/bucket", list_buckets, false},
    {"POST", "/bucket", create_bucket, false},
    {"GET", "/bucket/*", show_bucket, false},
    {"PUT", "/bucket/*", change_bucket, false},
    {"DELETE", "/bucket/*", delete_bucket, false},
    {"POST", "/bucket/*/empty", empty_bucket, false},

    {"POST", "/object/list/*", list_objects, false},
    {"POST", "/object/move", move_object, false},
    {"POST", "/object/copy", copy_object, false},
    {"POST", "/object/sign/*", sign_urls, false},
    {"POST", "/object/sign/*/**", sign_url, false},

    {"GET", "/object/public/*/**", download_public, true},
    {"GET", "/object/sign/*/**", download_signed, true},
    {"GET", "/object/info/*/**", show_object, false},
    {"GET", "/object/authenticated/*/**", download, false},

    {"GET", "/object/*/**", download, false},
    {"POST", "/object/*/**", upload, false},
    {"PUT", "/object/*/**", upload, false},
    {"DELETE", "/object/*/**", delete_object, false},
    {"DELETE", "/object/*", delete_objects, false},
};

static bool fits(const char *path, const char *pattern, struct call *call) {
  call->bucket = call->name = 0;
  while (*pattern) {
    if (*pattern != '*') {
      if (*path++ != *pattern++) return false;
      continue;
    }
    const bool object = pattern[1] == '*';
    const size_t size = object ? strlen(path) : strcspn(path, "/");
    const char *decoded = percent_decoded(path, size, false);
    if (!size || !decoded) return false;
    *(object ? &call->name : &call->bucket) = decoded;
    path += size;
    pattern += 1 + object;
  }
  return !*path;
}

static const struct route *find_route(const struct request *request, struct call *call) {
  const char *method = same(request->method, "HEAD") ? "GET" : request->method;
  for (const struct route *route = routes; route < routes + sizeof routes / sizeof *routes; route++)
    if (same(method, route->method) && fits(request->path, route->path, call)) return route;
  return 0;
}

static int file_for(struct request *request) {
  struct call call;
  const struct route *route = find_route(request, &call);
  int file = -1;
  if (route && route->take == upload && !caller_of(request, secret, "anon").refusal)
    request->service_data = (void *)new_version(&file);
  return file;
}

static void dropped(struct request *request) { remove_version(request->service_data); }

static void handle(struct request *request, struct answer *answer) {
  if (same(request->path, "/status")) return;
  struct call call = {.request = request, .answer = answer};
  const struct route *route = find_route(request, &call);
  if (!route) return refuse(&call, 404, "not_found", "Route not found");
  call.body = request->body_size ? json_read(request->body) : "{}";
  if (!call.body) return refuse(&call, 400, "InvalidRequest", "The body must be JSON");
  if (route->open) return route->take(&call);
  const struct caller caller = caller_of(request, secret, "anon");
  if (caller.refusal) return refuse(&call, 403, "Unauthorized", caller.refusal);
  call.caller = &caller;
  route->take(&call);
}

// Answers ---------------------------------------------------------------------------------

void refuse(const struct call *call, int status, const char *error, const char *message) {
  call->answer->status = status;
  call->answer->body = (struct text){0};
  addf(&call->answer->body, "{\"statusCode\":\"%d\",\"error\":\"%s\",\"message\":%s}", status, error,
       json_quoted(message));
}

void refuse_rows(const struct call *call, const struct rows *rows) {
  static const struct {
    const char *code;  // the beginning of it
    int status;
    const char *error, *message;
  } reasons[] = {{"23505", 409, "Duplicate", "The resource already exists"},
                 {"23503", 409, "InvalidRequest", "The bucket is missing, or not empty"},
                 {"42501", 403, "Unauthorized", 0},
                 {"22", 400, "InvalidRequest", 0},
                 {"23", 400, "InvalidRequest", 0},
                 {"08", 503, "SlowDown", 0},
                 {"5", 503, "SlowDown", 0},
                 {"", 500, "InternalError", 0}};
  int i = 0;
  while (!after(rows->code, reasons[i].code)) i++;
  refuse(call, reasons[i].status, reasons[i].error, reasons[i].message ?: rows->message);
}

void answer_value(const struct call *call, struct rows rows) {
  if (rows.code) refuse_rows(call, &rows);
  else if (!rows.count) refuse(call, 404, "not_found", "Not found");
  else add(&call->answer->body, rows.values[0]);
}

int main(void) {
  const char *url = getenv("DATABASE_URL"), *limit = getenv("FILE_SIZE_LIMIT");
  secret = getenv("AUTH_JWT_SECRET");
  if (!url || !secret || !(database = open_database(url, "storage"))) {
    fprintf(stderr, "storage: DATABASE_URL and AUTH_JWT_SECRET are needed\n");
    return 1;
  }
  if (same(getenv("STORAGE_MIGRATE_ONLY"), "true")) {  // the tables come with the database
    struct rows rows = ask(database, 0, "select from storage.buckets, storage.objects limit 0");
    if (rows.code) fprintf(stderr, "storage: %s\n", rows.message);
    return rows.code ? 1 : 0;
  }
  if (!prepare_files()) {
    fprintf(stderr, "storage: the directory for objects can't be used\n");
    return 1;
  }
  const int listeners[] = {net_given_listener(0), net_given_listener(1)};
  const struct http_service service = {.handle = handle,
                                       .largest_body = 1 << 20,
                                       .file_for = file_for,
                                       .largest_file = limit ? atoll(limit) : 50 << 20,
                                       .dropped = dropped};
  return serve_http(&service, listeners, listeners[1] < 0 ? 1 : 2);
}
