#include <string.h>

#include "guests/old/json.h"
#include "guests/storage/files.h"
#include "guests/storage/storage.h"

// What lies directly in a folder: objects, and folders as entries without an id.
void list_objects(const struct call *call) {
  static const char *const columns[] = {"name", "created_at", "updated_at", "last_accessed_at"};
  const char *folder = json_text(json_member(call->body, "prefix")) ?: "",
             *sort = json_member(call->body, "sortBy"), *column = columns[0];
  for (int i = 0; i < 4; i++)
    if (same(json_text(json_member(sort, "column")), columns[i])) column = columns[i];
  if (*folder && folder[strlen(folder) - 1] != '/') folder = textf("%s/", folder);
  const char *sql = textf(
      "with here as (select substr(name, length($2) + 1) as rest, * from storage.objects"
      "   where bucket_id = $1 and starts_with(name, $2)),"
      " entries as (select rest as name, id, created_at, updated_at, last_accessed_at, metadata from here"
      "   where strpos(rest, '/') = 0"
      " union all select distinct split_part(rest, '/', 1), null::uuid, null::timestamptz, null::timestamptz,"
      "   null::timestamptz, null::jsonb from here where strpos(rest, '/') > 0),"
      " page as (select * from entries where starts_with(lower(name), lower($3))"
      "   order by id is not null, %s %s, name limit $4 offset $5)"
      " select coalesce(json_agg(page.*), '[]') from page",
      column, same(json_text(json_member(sort, "order")), "desc") ? "desc" : "asc");
  answer_value(call, ask(database, call->caller, sql, call->bucket, folder,
                         json_text(json_member(call->body, "search")) ?: "",
                         textf("%.0f", json_number(json_member(call->body, "limit"), 100)),
                         textf("%.0f", json_number(json_member(call->body, "offset"), 0))));
}

void show_object(const struct call *call) {
  answer_value(call,
               ask(database, call->caller,
                   "select json_build_object('id', id, 'name', name, 'version', version,"
                   "   'bucket_id', bucket_id, 'size', metadata -> 'size',"
                   "   'content_type', metadata -> 'mimetype', 'cache_control', metadata -> 'cacheControl',"
                   "   'etag', metadata -> 'eTag', 'metadata', user_metadata,"
                   "   'last_modified', updated_at, 'created_at', created_at)"
                   " from storage.objects where bucket_id = $1 and name = $2",
                   call->bucket, call->name));
}

void move_object(const struct call *call) {
  const char *bucket = json_text(json_member(call->body, "bucketId")),
             *from = json_text(json_member(call->body, "sourceKey")),
             *to = json_text(json_member(call->body, "destinationKey")),
             *other = json_text(json_member(call->body, "destinationBucket")) ?: bucket;
  if (!bucket || !from || !to || !*to)
    return refuse(call, 400, "InvalidRequest", "bucketId, sourceKey and destinationKey are needed");
  answer_value(call, ask(database, call->caller,
                         "update storage.objects set bucket_id = $3, name = $4, updated_at = now()"
                         " where bucket_id = $1 and name = $2 returning json_build_object("
                         "   'message', 'Successfully moved', 'Id', id, 'Key', bucket_id || '/' || name)",
                         bucket, from, other, to));
}

static struct rows delete_named(const struct call *call, const char *names) {
  struct rows rows = ask(database, call->caller,
                         "delete from storage.objects where bucket_id = $1 and name in"
                         " (select json_array_elements_text($2::json)) returning version, to_json(objects.*)",
                         call->bucket, names);
  for (int i = 0; i < rows.count && !rows.code; i++) remove_version(rows.values[2 * i]);
  return rows;
}

void delete_object(const struct call *call) {
  struct rows rows = delete_named(call, textf("[%s]", json_quoted(call->name)));
  if (rows.code) refuse_rows(call, &rows);
  else if (!rows.count) refuse(call, 404, "not_found", "Object not found");
  else add(&call->answer->body, "{\"message\":\"Successfully deleted\"}");
}

void delete_objects(const struct call *call) {
  const char *names = json_member(call->body, "prefixes");
  if (!names || *names != '[') return refuse(call, 400, "InvalidRequest", "prefixes must be an array");
  struct rows rows = delete_named(call, json_source(names));
  if (rows.code) return refuse_rows(call, &rows);
  add(&call->answer->body, "[");
  for (int i = 0; i < rows.count; i++)
    addf(&call->answer->body, "%s%s", i ? "," : "", rows.values[2 * i + 1]);
  add(&call->answer->body, "]");
}
