// The files of a project, in buckets. Who may do what is up to the policies on storage.buckets and
// storage.objects, which see the role of the request's key.
//   /bucket, /bucket/ID, /bucket/ID/empty
//   /object/BUCKET/NAME                        upload, download, delete
//   /object/public/..., /object/sign/...       download without a key
//   /object/list/BUCKET, /object/info/BUCKET/NAME, /object/move, /object/copy
#include <stdio.h>
#include <string.h>
#include <strings.h>
#include <time.h>

#include "guests/lib/crypto.h"
#include "guests/lib/json.h"
#include "guests/lib/net.h"
#include "guests/lib/postgres.h"
#include "guests/storage_files.h"

// Both are set once in main, before serve_http starts, and the handlers only read them after that.
static struct database *database;
static const char *secret;

// Appends to the body rather than replacing it, so a handler must refuse before it has written
// anything there. It doesn't end the handler either: callers return right after it.
static void refuse(struct answer *answer, int status, const char *error, const char *message) {
  answer->status = status;
  addf(&answer->body, "{\"statusCode\":\"%d\",\"error\":", status);
  add_json(&answer->body, error);
  add(&answer->body, ",\"message\":");
  add_json(&answer->body, message);
  add(&answer->body, "}");
}

// Turns a PostgreSQL error code into an HTTP status; rows->code must not be null. The exact codes
// are tested before the two-digit classes, since 23505 and 23503 would otherwise fall under class
// 23 and become a 400.
static void refuse_rows(struct answer *answer, const struct rows *rows) {
  // 23505 is a unique violation, 23503 a foreign key violation and 42501 a lack of privilege,
  // which is also what a row-level policy raises on a forbidden insert. Classes 08 and 53 are
  // connection and resource trouble, so the client gets a 503 and may try again.
  if (!strcmp(rows->code, "23505")) refuse(answer, 409, "Duplicate", "The resource already exists");
  else if (!strcmp(rows->code, "23503"))
    refuse(answer, 409, "InvalidRequest", "The bucket is missing, or not empty");
  else if (!strcmp(rows->code, "42501")) refuse(answer, 403, "Unauthorized", rows->message);
  else if (after(rows->code, "22") || after(rows->code, "23"))
    refuse(answer, 400, "InvalidRequest", rows->message);
  else if (after(rows->code, "08") || after(rows->code, "53")) refuse(answer, 503, "SlowDown", rows->message);
  else refuse(answer, 500, "InternalError", rows->message);
}

// Answers with the only value of the only row.
static void answer_value(struct answer *answer, struct rows rows) {
  // The value goes into the body as it is, so the query itself has to produce JSON. A row that the
  // policies hide from the caller looks the same as a missing one: 404.
  if (rows.code) refuse_rows(answer, &rows);
  else if (!rows.count) refuse(answer, 404, "not_found", "Not found");
  else add(&answer->body, rows.values[0]);
}

// Neither argument may be null, as strcmp reads both.
static bool is(const char *one, const char *other) { return !strcmp(one, other); }

// Buckets ---------------------------------------------------------------------------------

#define BUCKET                                                                                   \
  "json_build_object('id', id, 'name', name, 'owner', coalesce(owner_id, ''), 'public', public," \
  " 'file_size_limit', file_size_limit, 'allowed_mime_types', allowed_mime_types,"               \
  " 'created_at', created_at, 'updated_at', updated_at)"

// "20MB", or a number, as bytes; null for none.
static const char *size_limit(const char *bucket) {
  // The size grows by 1024 for each unit that doesn't match. "20MB" parses as 20, fails on B and
  // KB, and matches MB at 20 * 1024 * 1024, which gives "20971520".
  static const char *const units[] = {"B", "KB", "MB", "GB"};
  const char *value = json_member(bucket, "file_size_limit"), *text = json_text(value);
  // A JSON number is passed on as written. An absent member or a null gives a null pointer, which
  // the statements below take as SQL null: no limit.
  if (!text) return value && *value != 'n' ? json_source(value) : 0;
  char *unit;
  double size = strtod(text, &unit);
  for (int i = 0; i < 4; i++, size *= 1024)
    if (!strcasecmp(unit + strspn(unit, " "), units[i])) return textf("%.0f", size);
  // Text without a known unit goes on unchanged: "5000" still casts to bigint, while "lots" fails
  // in the database with a class 22 error, which refuse_rows answers with 400.
  return text;
}

// The path is what follows "/bucket": empty for the whole collection, "/ID" for one bucket, or
// "/ID/empty".
static void use_buckets(const struct request *request, struct answer *answer, const struct caller *caller,
                        const char *path) {
  // An empty body counts as {}, so that requests without one pass. The comparison with strlen
  // turns away a body with a zero byte in it, which the string functions would cut short.
  const char *method = request->method, *body = request->body_size ? json_read(request->body) : "{}";
  if (!body || strlen(request->body) != request->body_size)
    return refuse(answer, 400, "InvalidRequest", "The body must be JSON");
  // For "/photos/empty" the id is "photos" and rest is "/empty"; rest is null when no second slash
  // follows. The path is split before it is decoded, so an encoded slash stays inside the id.
  const char *id = *path ? percent_decoded(path + 1, strcspn(path + 1, "/"), false) : "",
             *rest = *path ? strchr(path + 1, '/') : 0;
  if (!id || (rest && (!is(rest, "/empty") || !is(method, "POST"))))
    return refuse(answer, 404, "not_found", "Route not found");

  if (rest) {
    // The policies decide which rows the caller's delete reaches, and only the versions that come
    // back lose their files. If the statement fails, no file has been touched.
    struct rows rows =
        ask(database, caller, "delete from storage.objects where bucket_id = $1 returning version", id);
    if (rows.code) return refuse_rows(answer, &rows);
    for (int i = 0; i < rows.count; i++) remove_version(rows.values[i]);
    add(&answer->body, "{\"message\":\"Successfully emptied\"}");
  } else if (is(method, "GET") && !*id) {
    // json_agg gives null when there are no rows; coalesce makes that an empty array, so
    // answer_value has a string to add.
    answer_value(answer, ask(database, caller,
                             "select coalesce(json_agg(" BUCKET " order by id), '[]') from storage.buckets"));
  } else if (is(method, "GET")) {
    answer_value(answer, ask(database, caller, "select " BUCKET " from storage.buckets where id = $1", id));
  } else if (is(method, "POST") && !*id) {
    const char *name = json_text(json_member(body, "name"));
    // Either member is enough: the id falls back to the name here, and the name to the id in the
    // insert.
    id = json_text(json_member(body, "id")) ?: name;
    // These characters would split or change the meaning of a path like /bucket/ID. The limit of
    // 100 counts bytes, not letters.
    if (!id || !*id || strlen(id) > 100 || strpbrk(id, "/?#%\\"))
      return refuse(answer, 400, "InvalidRequest", "Bucket name invalid");
    // The whole body is passed as $3 and picked apart in SQL. An empty sub in the claims is stored
    // as no owner, and an allowed_mime_types that isn't an array as null, which write_object takes
    // as every type allowed.
    struct rows rows =
        ask(database, caller,
            "insert into storage.buckets(id, name, owner_id, public, file_size_limit, allowed_mime_types)"
            " select $1, $2, nullif(current_setting('request.jwt.claims')::json ->> 'sub', ''),"
            " coalesce((b ->> 'public')::bool, false), $4::bigint, case when jsonb_typeof(b -> "
            "'allowed_mime_types') ="
            " 'array' then array(select jsonb_array_elements_text(b -> 'allowed_mime_types')) end from "
            "(select $3::jsonb) _(b)",
            id, name ?: id, body, size_limit(body));
    if (rows.code) return refuse_rows(answer, &rows);
    add(&answer->body, "{\"name\":");
    add_json(&answer->body, id);
    add(&answer->body, "}");
  } else if (is(method, "PUT")) {
    // Members that the body leaves out keep their old values: {"public":true} changes only that
    // flag and updated_at. An explicit null clears file_size_limit or allowed_mime_types, which is
    // why the query tests for the presence of the key and for the type 'null'.
    answer_value(
        answer,
        ask(database, caller,
            "update storage.buckets set public = coalesce((b ->> 'public')::bool, public),"
            " file_size_limit = case when b ? 'file_size_limit' then $3::bigint else file_size_limit end,"
            " allowed_mime_types = case jsonb_typeof(b -> 'allowed_mime_types')"
            "   when 'array' then array(select jsonb_array_elements_text(b -> 'allowed_mime_types'))"
            "   when 'null' then null else allowed_mime_types end, updated_at = now()"
            " from (select $2::jsonb) _(b) where id = $1"
            " returning '{\"message\":\"Successfully updated\"}'",
            id, body, size_limit(body)));
  } else if (is(method, "DELETE")) {
    // A bucket that still holds objects is refused through the foreign key: the database reports
    // 23503 and refuse_rows makes it a 409. The files of objects are therefore not dealt with
    // here.
    answer_value(
        answer,
        ask(database, caller,
            "delete from storage.buckets where id = $1 returning '{\"message\":\"Successfully deleted\"}'",
            id));
  } else {
    refuse(answer, 405, "InvalidRequest", "Method not allowed");
  }
}

// Uploads ---------------------------------------------------------------------------------

// An object as a path names it: "BUCKET/NAME".
struct object {
  // Both are decoded already, so they can be compared with columns and claims directly, but must
  // be encoded again before they go into a URL.
  const char *bucket, *name;
};

// Splits at the first slash only: "photos/2024/a.png" is the bucket "photos" and the name
// "2024/a.png". Both parts must be non-empty, and the decoded name may have 1024 bytes at most. On
// false the object may be partly filled and must not be used.
static bool find_object(const char *path, struct object *object) {
  const size_t bucket = strcspn(path, "/");
  if (!bucket || !path[bucket] || !path[bucket + 1]) return false;
  object->bucket = percent_decoded(path, bucket, false);
  object->name = percent_decoded(path + bucket + 1, strlen(path + bucket + 1), false);
  return object->bucket && object->name && strlen(object->name) <= 1024;
}

// The object that a request brings; false if it does something else.
static bool is_upload(const struct request *request, struct object *object) {
  // These first segments belong to other routes, so they can't be the bucket of an upload. The
  // move and copy routes need no entry, because without a slash after them find_object turns them
  // down.
  static const char *const others[] = {"list/",   "list-v2/",       "sign/",  "info/",
                                       "public/", "authenticated/", "upload/"};
  const char *path = after(request->path, "/object/");
  if (!path || (!is(request->method, "POST") && !is(request->method, "PUT"))) return false;
  for (size_t i = 0; i < sizeof others / sizeof *others; i++)
    if (after(path, others[i])) return false;
  return find_object(path, object);
}

// Opens a new version for the body of an upload and gives its descriptor, or -1 for other
// requests. The version's name travels in service_data to upload, or to dropped if the request
// ends earlier. It has to use the same test as use_objects, or upload would run without a version.
static int file_for(struct request *request) {
  struct object object;
  int file = -1;
  if (is_upload(request, &object)) request->service_data = (void *)new_version(&file);
  return file;
}

// Removes the file that file_for began for a request that won't reach upload.
static void dropped(struct request *request) { remove_version(request->service_data); }

// Takes the version, size, type and cache control as $3 to $6, so both statements in write_object
// must keep these numbers. The ETag is the version in double quotes and thus changes whenever the
// content is replaced.
#define METADATA                                                                                   \
  "jsonb_build_object('eTag', '\"' || $3::text || '\"', 'size', $4::bigint, 'mimetype', $5::text," \
  " 'cacheControl', $6::text, 'lastModified', now(), 'contentLength', $4::bigint, 'httpStatusCode', 200)"

// Gives the object a version that was kept. Returns its id, or answers why that can't be.
static const char *write_object(struct answer *answer, const struct caller *caller,
                                const struct object *object, const char *version, const struct form *form,
                                bool replace) {
  const char *size = textf("%lld", (long long)form->size), *type = form->type ?: "application/octet-stream";
  struct rows rows = ask(
      database, 0,
      "select $3::bigint <= coalesce(file_size_limit, $3::bigint), coalesce(allowed_mime_types, '{}') = '{}' "
      "or"
      "   exists(select from unnest(allowed_mime_types) allowed where $4 like replace(allowed, '*', '%')),"
      " o.id, o.version from storage.buckets b left join storage.objects o on bucket_id = b.id and o.name = "
      "$2"
      " where b.id = $1",
      object->bucket, object->name, size, part(type, strcspn(type, "; ")));
  if (rows.code) return refuse_rows(answer, &rows), (const char *)0;
  if (!rows.count) return refuse(answer, 404, "Bucket not found", "Bucket not found"), (const char *)0;
  // These pointers hold on to the first result, because rows is overwritten by the second
  // statement while found[2] and the old version are still needed. The old version is null for a
  // new object.
  const char **found = rows.values, *old_version = found[3];
  // Booleans arrive as text, "t" or "f". Without a limit the size is compared with itself, which
  // is true.
  if (*found[0] == 'f')
    return refuse(answer, 413, "Payload too large", "The object exceeded the maximum allowed size"),
           (const char *)0;
  if (*found[1] == 'f')
    return refuse(answer, 415, "invalid_mime_type", "The bucket doesn't take this type of file"),
           (const char *)0;
  if (found[2] && !replace)
    return refuse(answer, 409, "Duplicate", "The resource already exists"), (const char *)0;

  // An overwritten object keeps its id; a new one gets it here, so that the insert needn't return
  // it.
  const char *id = found[2] ?: random_uuid();
  // Both statements share one parameter list, so a number must mean the same in each. The update
  // also asks for the id found above, so it leaves alone an object that was deleted and created
  // anew in between. The owner column is a uuid and stays null when sub doesn't look like one,
  // while owner_id takes sub as text.
  rows =
      ask(database, caller,
          found[2]
              ? "update storage.objects set version = $3, metadata = " METADATA
                ", user_metadata = $7::jsonb,"
                " updated_at = now() where bucket_id = $1 and name = $2 and id = $8::uuid returning 1"
              : "insert into storage.objects(bucket_id, name, version, metadata, user_metadata, id, owner_id,"
                " owner) select $1, $2, $3, " METADATA
                ", $7::jsonb, $8::uuid, sub,"
                " case when sub ~ '^[0-9a-f]{8}-[0-9a-f-]{27}$' then sub::uuid end"
                " from (select current_setting('request.jwt.claims')::json ->> 'sub') _(sub)",
          object->bucket, object->name, version, size, type, form->cache_control ?: "no-cache",
          form->metadata, id);
  if (rows.code) return refuse_rows(answer, &rows), (const char *)0;
  // An update that the policies rule out raises no error but changes no rows, so the count has to
  // be looked at. A forbidden insert fails with a code instead.
  if (found[2] && !rows.count) return refuse(answer, 403, "Unauthorized", "Access denied"), (const char *)0;
  // The old file goes only once the row names the new version. On the failures above it stays, and
  // the object can still be read.
  remove_version(old_version);
  return id;
}

// The body is in a file before this starts, under the version that file_for made. From here on
// each failure has to remove that version, or the file would be left with no row that names it.
static void upload(const struct request *request, struct answer *answer, const struct caller *caller,
                   const struct object *object) {
  const char *version = request->service_data, *type = request_header(request, "content-type"),
             *upsert = request_header(request, "x-upsert"), *metadata = request_header(request, "x-metadata");
  struct form form = {
      .type = type, .cache_control = request_header(request, "cache-control"), .size = request->file_size};
  struct text decoded = {0};
  // The header x-metadata carries base64; if it doesn't decode, the upload goes on without user
  // metadata.
  if (metadata && base64_decoded(base64, metadata, strlen(metadata), &decoded)) form.metadata = decoded.at;
  // A form wraps the file in parts, so the content type of the request isn't that of the object.
  // It is cleared for unpack_form to fill in; if it stays null, write_object falls back to
  // application/octet-stream. From then on the unpacked version is the one to keep or remove.
  if (type && !strncasecmp(type, "multipart/form-data", 19)) {
    form.type = 0;
    const char *unpacked = unpack_form(version, type, &form);
    if (!unpacked) {
      remove_version(version);
      return refuse(answer, 400, "InvalidRequest", "The form has no file");
    }
    version = unpacked;
  }
  const char *id = 0;
  // The file is kept before the row is written, so that a row never names a version that couldn't
  // be stored. PUT replaces an existing object, POST only with "x-upsert: true".
  if (!keep_version(version)) refuse(answer, 507, "InternalError", "The file can't be stored");
  else
    id = write_object(answer, caller, object, version, &form,
                      is(request->method, "PUT") || (upsert && is(upsert, "true")));
  // Both failures above have written their answer already; only the file is left to clear away.
  if (!id) return remove_version(version);
  addf(&answer->body, "{\"Id\":\"%s\",\"Key\":", id);
  add_json(&answer->body, textf("%s/%s", object->bucket, object->name));
  add(&answer->body, "}");
}

// Downloads -------------------------------------------------------------------------------

// Narrows the answer down to the range that the client wants, if it names a single one.
static void take_range(const struct request *request, struct answer *answer) {
  // With no range, another unit or several ranges, the answer stays the whole file, which HTTP
  // allows a server to do.
  const char *wish = request_header(request, "range");
  if (!wish || !(wish = after(wish, "bytes=")) || strchr(wish, ',')) return;
  const int64_t size = answer->file_size;
  const char *dash = strchr(wish, '-');
  if (!dash || strspn(wish, "0123456789-") != strlen(wish) || strlen(wish) > 30) return;
  // "100-" has nothing after the dash and runs to the last byte.
  int64_t first = atoll(wish), last = dash[1] ? atoll(dash + 1) : size - 1;
  // A leading dash asks for the end of the file: "-500" of 2000 bytes gives 1500 to 1999. The
  // number is a count at first, so first must be worked out before last is overwritten. A count
  // larger than the file means all of it.
  if (dash == wish) first = last < size ? size - last : 0, last = size - 1;
  if (last >= size) last = size - 1;
  if (first > last || first < 0) {
    close(answer->file);
    answer->file = -1;
    add_header(answer, "Content-Range", textf("bytes */%lld", (long long)size));
    return refuse(answer, 416, "InvalidRange", "The range lies outside of the object");
  }
  // If the seek fails, nothing in the answer has been changed yet, so it remains a full one.
  if (lseek(answer->file, first, SEEK_SET) != first) return;
  // Both ends are included: bytes 0 to 99 make a length of 100.
  answer->status = 206;
  answer->file_size = last - first + 1;
  add_header(answer, "Content-Range",
             textf("bytes %lld-%lld/%lld", (long long)first, (long long)last, (long long)size));
}

// The caller is null when download_public or download_signed have settled access by the bucket's
// flag or the token; otherwise the policies decide through the query.
static void download(const struct request *request, struct answer *answer, const struct caller *caller,
                     const struct object *object) {
  struct rows rows =
      ask(database, caller,
          "select version, metadata ->> 'mimetype', metadata ->> 'cacheControl', metadata ->> 'eTag',"
          " to_char(updated_at at time zone 'UTC', 'Dy, DD Mon YYYY HH24:MI:SS \"GMT\"')"
          " from storage.objects where bucket_id = $1 and name = $2",
          object->bucket, object->name);
  if (rows.code) return refuse_rows(answer, &rows);
  // A missing row, a row hidden by the policies and a version whose file can't be opened all end
  // in the same 404.
  answer->file = rows.count ? open_version(rows.values[0], &answer->file_size) : -1;
  if (answer->file < 0) return refuse(answer, 404, "not_found", "Object not found");
  answer->type = rows.values[1] ?: "application/octet-stream";
  // The order follows columns three to five of the query, which sit at values[2] to values[4]. The
  // date is built in UTC in the form that HTTP wants.
  static const char *const names[] = {"Cache-Control", "ETag", "Last-Modified"};
  for (int i = 0; i < 3; i++)
    if (rows.values[i + 2]) add_header(answer, names[i], rows.values[i + 2]);
  add_header(answer, "Accept-Ranges", "bytes");
  // A bare "download" makes the browser save the file under a name of its own choice; with a
  // value, that name is sent percent-encoded as UTF-8.
  const char *name = request_parameter(request, "download");
  if (name) {
    struct text disposition = {0};
    add(&disposition, "attachment");
    if (*name) add(&disposition, "; filename*=UTF-8''"), add_percent_encoded(&disposition, name);
    add_header(answer, "Content-Disposition", disposition.at);
  }
  // Comes last because it needs the open file and its size, and may turn the answer into a 206 or
  // 416.
  take_range(request, answer);
}

static void download_public(const struct request *request, struct answer *answer,
                            const struct object *object) {
  // Selects no columns, as only the number of rows matters. A private bucket and a missing one
  // give the same answer.
  struct rows rows = ask(database, 0, "select from storage.buckets where id = $1 and public", object->bucket);
  if (rows.code) return refuse_rows(answer, &rows);
  if (!rows.count) return refuse(answer, 404, "Bucket not found", "Bucket not found");
  download(request, answer, 0, object);
}

static void download_signed(const struct request *request, struct answer *answer,
                            const struct object *object) {
  const char *token = request_parameter(request, "token"), *refusal = "The URL has no token";
  // The url claim must equal the decoded "BUCKET/NAME", exactly as signed_url wrote it, so a token
  // for photos/a.png doesn't open photos/b.png.
  const char *claims = token ? token_claims(token, secret, &refusal) : 0,
             *url = json_text(json_member(claims, "url"));
  if (!url || !is(url, textf("%s/%s", object->bucket, object->name)))
    return refuse(answer, 400, "InvalidJWT", refusal ?: "The token is for another object");
  download(request, answer, 0, object);
}

// Gives the path of a URL that opens the object to everyone for a while; null if the caller can't see it.
static const char *signed_url(const struct caller *caller, const struct object *object, long long seconds) {
  // Runs for the caller, so one can only share what one can read. This is the moment to check it:
  // download_signed later reads the object without a caller.
  struct rows rows = ask(database, caller, "select from storage.objects where bucket_id = $1 and name = $2",
                         object->bucket, object->name);
  if (rows.code || !rows.count) return 0;
  const char *name = textf("%s/%s", object->bucket, object->name);
  struct text claims = {0}, url = {0};
  add(&claims, "{\"url\":");
  add_json(&claims, name);
  // Both times are in seconds, so 3600 gives a URL for an hour.
  addf(&claims, ",\"iat\":%lld,\"exp\":%lld}", (long long)time(0), (long long)time(0) + seconds);
  add(&url, "/object/sign/");
  add_percent_encoded(&url, name);
  addf(&url, "?token=%s", new_token(claims.at, secret));
  return url.at;
}

// Signs one object if the path names one. If it names just a bucket, the body brings the names in
// "paths" and the answer is an array.
static void sign(struct answer *answer, const struct caller *caller, const char *path, const char *body) {
  // A missing expiresIn counts as 0 and is refused. Written as a negation, the test also turns
  // away NaN, and the upper bound keeps the sum with the current time within a long long.
  const double seconds = json_number(json_member(body, "expiresIn"), 0);
  if (!(seconds >= 1 && seconds < 1e10))
    return refuse(answer, 400, "InvalidRequest", "expiresIn must be a number of seconds");
  struct object object;
  if (find_object(path, &object)) {
    const char *url = signed_url(caller, &object, seconds);
    if (!url) return refuse(answer, 404, "not_found", "Object not found");
    add(&answer->body, "{\"signedURL\":");
    add_json(&answer->body, url);
    return add(&answer->body, "}");
  }
  const char *names = json_member(body, "paths"), *joint = "[";
  object.bucket = percent_decoded(path, strcspn(path, "/"), false);
  if (!object.bucket || !names || *names != '[')
    return refuse(answer, 400, "InvalidRequest", "paths must be an array");
  // The first entry is preceded by "[" and the later ones by ",". Each path gets an entry in the
  // order asked, and one that can't be signed carries its error there without stopping the rest.
  for (const char *item = json_first(names); item; item = json_next(item), joint = ",") {
    object.name = json_text(item) ?: "";
    const char *url = signed_url(caller, &object, seconds);
    addf(&answer->body, "%s{\"error\":%s,\"path\":", joint,
         url ? "null" : "\"Either the object does not exist or you do not have access to it\"");
    add_json(&answer->body, object.name);
    add(&answer->body, ",\"signedURL\":");
    add_json(&answer->body, url);
    add(&answer->body, "}");
  }
  // If joint is still "[", the loop never ran and not even the opening bracket was written.
  add(&answer->body, *joint == '[' ? "[]" : "]");
}

// Objects ---------------------------------------------------------------------------------

// What lies directly in a folder: objects, and folders as entries without an id.
static void list(struct answer *answer, const struct caller *caller, const char *bucket, const char *body) {
  // A column name can't be a query parameter, so it is put into the SQL text. Only strings from
  // this table and the fixed "asc" or "desc" may end up there; an unknown wish falls back to name.
  static const char *const columns[] = {"name", "created_at", "updated_at", "last_accessed_at"};
  const char *folder = json_text(json_member(body, "prefix")) ?: "", *sort = json_member(body, "sortBy"),
             *wish = json_text(json_member(sort, "column")) ?: "name",
             *order = json_text(json_member(sort, "order")) ?: "asc", *column = columns[0];
  for (int i = 0; i < 4; i++)
    if (is(wish, columns[i])) column = columns[i];
  // With the slash, "2024" doesn't also match "2024b/x.png". An empty folder stays empty and means
  // the top of the bucket.
  if (*folder && folder[strlen(folder) - 1] != '/') folder = textf("%s/", folder);
  // For the folder "2024/", the object "2024/a.png" is listed as "a.png", while "2024/may/b.png"
  // only yields the folder "may", once however much it holds. Folders have no id and so sort
  // first; the name settles ties, which keeps pages steady. The search matches the start of an
  // entry, whatever its case.
  answer_value(
      answer,
      ask(database, caller,
          textf(
              "with here as (select substr(name, length($2) + 1) as rest, * from storage.objects"
              "   where bucket_id = $1 and starts_with(name, $2)),"
              " entries as (select rest as name, id, created_at, updated_at, last_accessed_at, metadata from "
              "here"
              "   where strpos(rest, '/') = 0 union all"
              "   select distinct split_part(rest, '/', 1), null::uuid, null::timestamptz, null::timestamptz,"
              "   null::timestamptz, null::jsonb from here where strpos(rest, '/') > 0),"
              " page as (select * from entries where starts_with(lower(name), lower($3))"
              "   order by id is not null, %s %s, name limit $4 offset $5)"
              " select coalesce(json_agg(page.*), '[]') from page",
              column, is(order, "desc") ? "desc" : "asc"),
          bucket, folder, json_text(json_member(body, "search")) ?: "",
          textf("%.0f", json_number(json_member(body, "limit"), 100)),
          textf("%.0f", json_number(json_member(body, "offset"), 0))));
}

// The names are the text of a JSON array. Those that don't exist or may not be deleted are simply
// absent from the answer.
static void delete_objects(struct answer *answer, const struct caller *caller, const char *bucket,
                           const char *names) {
  struct rows rows = ask(database, caller,
                         "delete from storage.objects where bucket_id = $1 and name in"
                         " (select json_array_elements_text($2::json)) returning version, to_json(objects.*)",
                         bucket, names);
  if (rows.code) return refuse_rows(answer, &rows);
  add(&answer->body, "[");
  // Each row has two columns, so row i keeps its version at 2 * i and its JSON at 2 * i + 1.
  for (int i = 0; i < rows.count; i++) {
    remove_version(rows.values[2 * i]);
    addf(&answer->body, "%s%s", i ? "," : "", rows.values[2 * i + 1]);
  }
  add(&answer->body, "]");
}

static void move_or_copy(struct answer *answer, const struct caller *caller, const char *body, bool copy) {
  const char *bucket = json_text(json_member(body, "bucketId")),
             *from = json_text(json_member(body, "sourceKey")),
             *to = json_text(json_member(body, "destinationKey")),
             *other = json_text(json_member(body, "destinationBucket")) ?: bucket;
  if (!bucket || !from || !to || !*to)
    return refuse(answer, 400, "InvalidRequest", "bucketId, sourceKey and destinationKey are needed");
  // A move changes only the row. The version stays the same, so the file needn't be touched.
  if (!copy)
    return answer_value(answer,
                        ask(database, caller,
                            "update storage.objects set bucket_id = $3, name = $4, updated_at = now()"
                            " where bucket_id = $1 and name = $2 returning json_build_object("
                            " 'message', 'Successfully moved', 'Id', id, 'Key', bucket_id || '/' || name)",
                            bucket, from, other, to));
  struct rows rows =
      ask(database, caller,
          "select version, metadata ->> 'mimetype', metadata ->> 'cacheControl', user_metadata,"
          " metadata ->> 'size' from storage.objects where bucket_id = $1 and name = $2",
          bucket, from);
  if (rows.code) return refuse_rows(answer, &rows);
  // The copy gets a file of its own, because deleting or replacing either object removes the file
  // of its version.
  const char *version = rows.count ? copy_version(rows.values[0]) : 0;
  if (!version) return refuse(answer, 404, "not_found", "Object not found");
  const char **old = rows.values;
  // Filled by position, so the order of the members of struct form matters: type, cache control,
  // user metadata, size.
  const struct form form = {old[1], old[2], old[3], atoll(old[4] ?: "0")};
  // Takes the same way as an upload, so the limits of the target bucket hold, and an existing
  // target gives a 409 as replace is false.
  const char *id = write_object(answer, caller, &(struct object){other, to}, version, &form, false);
  if (!id) return remove_version(version);
  addf(&answer->body, "{\"Id\":\"%s\",\"Key\":", id);
  add_json(&answer->body, textf("%s/%s", other, to));
  add(&answer->body, "}");
}

static void show(struct answer *answer, const struct caller *caller, const struct object *object) {
  // Uses -> rather than ->>, which keeps the size a JSON number instead of a string.
  answer_value(
      answer,
      ask(database, caller,
          "select json_build_object('id', id, 'name', name, 'version', version, 'bucket_id', bucket_id,"
          " 'size', metadata -> 'size', 'content_type', metadata -> 'mimetype', 'cache_control',"
          " metadata -> 'cacheControl', 'etag', metadata -> 'eTag', 'metadata', user_metadata,"
          " 'last_modified', updated_at, 'created_at', created_at)"
          " from storage.objects where bucket_id = $1 and name = $2",
          object->bucket, object->name));
}

// Tries the routes in order. Uploads come first, since their body lies in a file and mustn't be
// read as JSON.
static void use_objects(const struct request *request, struct answer *answer, const struct caller *caller,
                        const char *path) {
  struct object object;
  const char *rest, *method = request->method;
  const bool read = is(method, "GET") || is(method, "HEAD");
  if (is_upload(request, &object)) return upload(request, answer, caller, &object);
  // The prefixes are tried before the plain path. One that isn't followed by both bucket and name
  // falls through, so "public/a.png" is read as the object a.png in a bucket called public, under
  // the caller's policies.
  if (read) {
    if ((rest = after(path, "public/")) && find_object(rest, &object))
      return download_public(request, answer, &object);
    if ((rest = after(path, "sign/")) && find_object(rest, &object))
      return download_signed(request, answer, &object);
    if ((rest = after(path, "info/")) && find_object(after(rest, "authenticated/") ?: rest, &object))
      return show(answer, caller, &object);
    if (find_object(after(path, "authenticated/") ?: path, &object))
      return download(request, answer, caller, &object);
    return refuse(answer, 404, "not_found", "Route not found");
  }

  const char *body = request->body_size ? json_read(request->body) : "{}";
  if (!body || strlen(request->body) != request->body_size)
    return refuse(answer, 400, "InvalidRequest", "The body must be JSON");
  if (is(method, "POST")) {
    if ((rest = after(path, "list/")) && (rest = percent_decoded(rest, strlen(rest), false)))
      return list(answer, caller, rest, body);
    if ((rest = after(path, "sign/"))) return sign(answer, caller, rest, body);
    if (is(path, "move") || is(path, "copy")) return move_or_copy(answer, caller, body, is(path, "copy"));
  } else if (is(method, "DELETE")) {
    // Wraps the single name in an array, ["a.png"], to share delete_objects, then swaps its list
    // for a message. An empty list means that nothing was deleted.
    if (find_object(path, &object)) {
      struct text name = {0};
      add(&name, "[");
      add_json(&name, object.name);
      add(&name, "]");
      delete_objects(answer, caller, object.bucket, name.at);
      // delete_objects has refused, and its error must stay in the body.
      if (answer->status != 200) return;
      const bool found = !is(answer->body.at, "[]");
      answer->body = (struct text){0};
      return found ? add(&answer->body, "{\"message\":\"Successfully deleted\"}")
                   : refuse(answer, 404, "not_found", "Object not found");
    }
    // Despite the member's name, the entries are compared with whole object names.
    const char *names = json_member(body, "prefixes"), *bucket = percent_decoded(path, strlen(path), false);
    if (bucket && names && *names == '[') return delete_objects(answer, caller, bucket, json_source(names));
    return refuse(answer, 400, "InvalidRequest", "prefixes must be an array");
  }
  refuse(answer, 404, "not_found", "Route not found");
}

static void handle(struct request *request, struct answer *answer) {
  const char *path;
  // Answered before the key is looked at, so a health check needs none.
  if (is(request->path, "/status")) return;
  struct caller caller = caller_of(request, secret, "anon");
  if (caller.refusal) {
    // The body of an upload may be in a file by now, and upload won't run to clear it away.
    dropped(request);
    return refuse(answer, 403, "Unauthorized", caller.refusal);
  }
  // The second test keeps a path like "/buckets" from passing as a bucket route.
  if ((path = after(request->path, "/bucket")) && (!*path || *path == '/'))
    return use_buckets(request, answer, &caller, path);
  if ((path = after(request->path, "/object/"))) return use_objects(request, answer, &caller, path);
  refuse(answer, 404, "not_found", "Route not found");
}

int main(void) {
  const char *url = getenv("DATABASE_URL"), *only_migrate = getenv("STORAGE_MIGRATE_ONLY"),
             *limit = getenv("FILE_SIZE_LIMIT");
  secret = getenv("AUTH_JWT_SECRET");
  if (!url || !secret || !(database = open_database(url, "storage"))) {
    fprintf(stderr, "storage: DATABASE_URL and AUTH_JWT_SECRET are needed\n");
    return 1;
  }
  if (only_migrate && is(only_migrate, "true")) {  // the tables come with the database
    // Fetches nothing, but fails if either table is missing, which sets the exit status.
    struct rows rows = ask(database, 0, "select from storage.buckets, storage.objects limit 0");
    if (rows.code) fprintf(stderr, "storage: %s\n", rows.message);
    return rows.code ? 1 : 0;
  }
  if (!prepare_files()) {
    fprintf(stderr, "storage: the directory for objects can't be used\n");
    return 1;
  }
  // The second listener is optional; when it is negative, serve_http is told of just one.
  const int listeners[] = {net_given_listener(0), net_given_listener(1)};
  // Bodies are limited to 1 MiB, and uploaded files to FILE_SIZE_LIMIT bytes or else 50 MiB. A
  // bucket's own limit is tested later, in write_object.
  const struct http_service service = {.handle = handle,
                                       .largest_body = 1 << 20,
                                       .file_for = file_for,
                                       .largest_file = limit ? atoll(limit) : 50 << 20,
                                       .dropped = dropped};
  return serve_http(&service, listeners, listeners[1] < 0 ? 1 : 2);
}
