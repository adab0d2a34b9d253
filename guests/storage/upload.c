#include <stdlib.h>
#include <string.h>
#include <strings.h>

#include "guests/old/crypto.h"
#include "guests/old/json.h"
#include "guests/storage/files.h"
#include "guests/storage/storage.h"

// What an object is to become, with a version that was kept.
struct upload {
  const char *bucket, *name, *version;
  struct form form;
  bool replace;
};

// Whether the bucket takes it; if not, that was answered. `old` tells what it replaces.
static bool is_welcome(const struct call *call, const struct upload *upload, const char *size,
                       const char *type, struct rows *old) {
  *old = ask(
      database, 0,
      "select o.id, o.version, $3::bigint <= coalesce(file_size_limit, $3::bigint),"
      "   coalesce(allowed_mime_types, '{}') = '{}'"
      "     or exists(select from unnest(allowed_mime_types) _(type) where $4 like replace(type, '*', '%'))"
      " from storage.buckets b left join storage.objects o on bucket_id = b.id and o.name = $2"
      " where b.id = $1",
      upload->bucket, upload->name, size, part(type, strcspn(type, "; ")));
  if (old->code) refuse_rows(call, old);
  else if (!old->count) refuse(call, 404, "Bucket not found", "Bucket not found");
  else if (*old->values[2] == 'f')
    refuse(call, 413, "Payload too large", "The object exceeded the maximum allowed size");
  else if (*old->values[3] == 'f')
    refuse(call, 415, "invalid_mime_type", "The bucket doesn't take this type of file");
  else if (old->values[0] && !upload->replace) refuse(call, 409, "Duplicate", "The resource already exists");
  else return true;
  return false;
}

#define METADATA                                                                                   \
  "jsonb_build_object('eTag', '\"' || $3::text || '\"', 'size', $4::bigint, 'mimetype', $5::text," \
  " 'cacheControl', $6::text, 'lastModified', now(), 'contentLength', $4::bigint, 'httpStatusCode', 200)"

// Whoever writes an object needn't be able to read it: so the row is not asked back.
static const char insertion[] =
    "insert into storage.objects(bucket_id, name, version, metadata, user_metadata, id, owner_id, owner)"
    " select $1, $2, $3, " METADATA
    ", $7::jsonb, $8::uuid, sub,"
    "   case when sub ~ '^[0-9a-f]{8}-[0-9a-f-]{27}$' then sub::uuid end"
    " from (select current_setting('request.jwt.claims')::json ->> 'sub') _(sub)";
static const char replacement[] = "update storage.objects set version = $3, metadata = " METADATA
                                  ", user_metadata = $7::jsonb, updated_at = now()"
                                  " where bucket_id = $1 and name = $2 and id = $8::uuid returning 1";

// False if the version is of no use to anyone.
static bool write_row(const struct call *call, const struct upload *upload) {
  const struct form *form = &upload->form;
  const char *size = textf("%lld", (long long)form->size), *type = form->type ?: "application/octet-stream";
  struct rows old;
  if (!is_welcome(call, upload, size, type, &old)) return false;
  const char *old_id = old.values[0], *id = old_id ?: random_uuid();
  struct rows rows =
      ask(database, call->caller, old_id ? replacement : insertion, upload->bucket, upload->name,
          upload->version, size, type, form->cache_control ?: "no-cache", form->metadata, id);
  if (rows.code) {
    refuse_rows(call, &rows);
    return after(rows.code, "08");  // the connection broke: the row may have been written
  }
  if (old_id && !rows.count) {
    refuse(call, 403, "Unauthorized", "Access denied");
    return false;
  }
  remove_version(old.values[1]);
  addf(&call->answer->body, "{\"Id\":\"%s\",\"Key\":%s}", id,
       json_quoted(textf("%s/%s", upload->bucket, upload->name)));
  return true;
}

void upload(const struct call *call) {
  const struct request *request = call->request;
  const char *type = request_header(request, "content-type"),
             *metadata = request_header(request, "x-metadata");
  struct text decoded = {0};
  struct upload upload = {
      .bucket = call->bucket,
      .name = call->name,
      .version = request->service_data,
      .form = {.type = type,
               .cache_control = request_header(request, "cache-control"),
               .size = request->file_size},
      .replace = same(request->method, "PUT") || same(request_header(request, "x-upsert"), "true"),
  };
  if (metadata && base64_decoded(base64, metadata, strlen(metadata), &decoded))
    upload.form.metadata = decoded.at;
  if (type && !strncasecmp(type, "multipart/form-data", 19)) {
    upload.form.type = 0;
    const char *unpacked = unpack_form(upload.version, type, &upload.form);
    if (!unpacked) {
      remove_version(upload.version);
      return refuse(call, 400, "InvalidRequest", "The form has no file");
    }
    upload.version = unpacked;
  }
  if (!keep_version(upload.version)) refuse(call, 507, "InternalError", "The file can't be stored");
  else if (write_row(call, &upload)) return;
  remove_version(upload.version);
}

void copy_object(const struct call *call) {
  const char *bucket = json_text(json_member(call->body, "bucketId")),
             *from = json_text(json_member(call->body, "sourceKey")),
             *to = json_text(json_member(call->body, "destinationKey"));
  if (!bucket || !from || !to || !*to)
    return refuse(call, 400, "InvalidRequest", "bucketId, sourceKey and destinationKey are needed");
  struct rows rows =
      ask(database, call->caller,
          "select version, metadata ->> 'mimetype', metadata ->> 'cacheControl', user_metadata,"
          "   metadata ->> 'size' from storage.objects where bucket_id = $1 and name = $2",
          bucket, from);
  if (rows.code) return refuse_rows(call, &rows);
  const char **old = rows.values, *version = rows.count ? copy_version(old[0]) : 0;
  if (!version) return refuse(call, 404, "not_found", "Object not found");
  const struct upload copy = {
      .bucket = json_text(json_member(call->body, "destinationBucket")) ?: bucket,
      .name = to,
      .version = version,
      .form = {.type = old[1], .cache_control = old[2], .metadata = old[3], .size = atoll(old[4] ?: "0")},
  };
  if (!write_row(call, &copy)) remove_version(version);
}
