#include <stdlib.h>
#include <string.h>
#include <time.h>
#include <unistd.h>

#include "guests/old/json.h"
#include "guests/storage/files.h"
#include "guests/storage/storage.h"

// Narrows the answer down to the range that the client wants, if it names a single one.
static void take_range(const struct call *call) {
  struct answer *answer = call->answer;
  const char *wish = request_header(call->request, "range");
  if (!wish || !(wish = after(wish, "bytes="))) return;
  const char *dash = strchr(wish, '-');
  if (!dash || strspn(wish, "0123456789-") != strlen(wish) || strlen(wish) > 30) return;
  const int64_t size = answer->file_size;
  int64_t first = atoll(wish), last = dash[1] ? atoll(dash + 1) : size - 1;
  if (dash == wish) {  // so many from the end
    first = last < size ? size - last : 0;
    last = size - 1;
  }
  if (last >= size) last = size - 1;
  if (first > last) {
    close(answer->file);
    answer->file = -1;
    answer->type = "application/json";
    add_header(answer, "Content-Range", textf("bytes */%lld", (long long)size));
    return refuse(call, 416, "InvalidRange", "The range lies outside of the object");
  }
  if (lseek(answer->file, first, SEEK_SET) != first) return;
  answer->status = 206;
  answer->file_size = last - first + 1;
  add_header(answer, "Content-Range",
             textf("bytes %lld-%lld/%lld", (long long)first, (long long)last, (long long)size));
}

void download(const struct call *call) {
  struct answer *answer = call->answer;
  struct rows rows =
      ask(database, call->caller,
          "select version, metadata ->> 'mimetype', metadata ->> 'cacheControl', metadata ->> 'eTag',"
          "   to_char(updated_at at time zone 'UTC', 'Dy, DD Mon YYYY HH24:MI:SS \"GMT\"')"
          " from storage.objects where bucket_id = $1 and name = $2",
          call->bucket, call->name);
  if (rows.code) return refuse_rows(call, &rows);
  answer->file = rows.count ? open_version(rows.values[0], &answer->file_size) : -1;
  if (answer->file < 0) return refuse(call, 404, "not_found", "Object not found");
  answer->type = rows.values[1] ?: "application/octet-stream";
  static const char *const names[] = {"Cache-Control", "ETag", "Last-Modified"};
  for (int i = 0; i < 3; i++)
    if (rows.values[i + 2]) add_header(answer, names[i], rows.values[i + 2]);
  add_header(answer, "Accept-Ranges", "bytes");
  const char *name = request_parameter(call->request, "download");
  if (name)
    add_header(answer, "Content-Disposition",
               *name ? textf("attachment; filename*=UTF-8''%s", percent_encoded(name)) : "attachment");
  take_range(call);
}

void download_public(const struct call *call) {
  struct rows rows = ask(database, 0, "select from storage.buckets where id = $1 and public", call->bucket);
  if (rows.code) refuse_rows(call, &rows);
  else if (!rows.count) refuse(call, 404, "Bucket not found", "Bucket not found");
  else download(call);
}

// Signed URLs -----------------------------------------------------------------------------

void download_signed(const struct call *call) {
  const char *token = request_parameter(call->request, "token"), *refusal = "The URL has no token",
             *claims = token ? token_claims(token, secret, &refusal) : 0;
  if (claims && same(json_text(json_member(claims, "url")), textf("%s/%s", call->bucket, call->name)))
    download(call);
  else refuse(call, 400, "InvalidJWT", refusal ?: "The token is for another object");
}

// For how many seconds; 0 if that was refused.
static long long lifetime(const struct call *call) {
  const double seconds = json_number(json_member(call->body, "expiresIn"), 0);
  if (seconds >= 1 && seconds < 1e10) return seconds;
  refuse(call, 400, "InvalidRequest", "expiresIn must be a number of seconds");
  return 0;
}

// How an image is to be changed on its way, as the one who changes it reads it: "width:200,resize:fill".
// Null when nobody asked for that.
static const char *transformations(const struct call *call) {
  const char *wishes = json_member(call->body, "transform"), *text = 0;
  if (!wishes || *wishes != '{') return 0;
  for (const char *name = json_first(wishes), *value; name; name = json_next(value)) {
    value = json_next(name);
    text = textf("%s%s%s:%s", text ?: "", text ? "," : "", json_text(name),
                 json_text(value) ?: json_source(value));
  }
  return text;
}

// A path that everybody can get the object from; null if the caller can't see it.
static const char *signed_url(const struct call *call, const char *name, long long seconds) {
  struct rows rows =
      ask(database, call->caller, "select from storage.objects where bucket_id = $1 and name = $2",
          call->bucket, name);
  if (rows.code || !rows.count) return 0;
  const char *path = textf("%s/%s", call->bucket, name), *changes = transformations(call);
  const long long now = time(0);
  const char *claims = textf("{\"url\":%s,\"transformations\":%s,\"iat\":%lld,\"exp\":%lld}",
                             json_quoted(path), json_quoted(changes), now, now + seconds);
  return textf("/%s/sign/%s?token=%s", changes ? "render/image" : "object", percent_encoded(path),
               new_token(claims, secret));
}

void sign_url(const struct call *call) {
  const long long seconds = lifetime(call);
  if (!seconds) return;
  const char *url = signed_url(call, call->name, seconds);
  if (url) addf(&call->answer->body, "{\"signedURL\":%s}", json_quoted(url));
  else refuse(call, 404, "not_found", "Object not found");
}

void sign_urls(const struct call *call) {
  const char *names = json_member(call->body, "paths");
  const long long seconds = lifetime(call);
  if (!seconds) return;
  if (!names || *names != '[') return refuse(call, 400, "InvalidRequest", "paths must be an array");
  add(&call->answer->body, "[");
  for (const char *item = json_first(names), *comma = ""; item; item = json_next(item), comma = ",") {
    const char *name = json_text(item) ?: "", *url = signed_url(call, name, seconds);
    addf(&call->answer->body, "%s{\"error\":%s,\"path\":%s,\"signedURL\":%s}", comma,
         url ? "null" : "\"Either the object does not exist or you do not have access to it\"",
         json_quoted(name), json_quoted(url));
  }
  add(&call->answer->body, "]");
}
