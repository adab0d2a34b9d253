/*
 * Lists, creates, changes, empties and deletes buckets, each with one SQL statement run for the
 * caller, so that the policies in the database decide what it reaches. Each handler gets the
 * request through a struct call and writes JSON or a refusal to its answer. Most let the statement
 * build the JSON and hand the result to answer_value; creating and emptying look at the rows
 * themselves.
 */
#include <stdlib.h>
#include <string.h>
#include <strings.h>

#include "guests/old/json.h"
#include "guests/storage/files.h"
#include "guests/storage/storage.h"

#define BUCKET                                                                                   \
  "json_build_object('id', id, 'name', name, 'owner', coalesce(owner_id, ''), 'public', public," \
  " 'file_size_limit', file_size_limit, 'allowed_mime_types', allowed_mime_types,"               \
  " 'created_at', created_at, 'updated_at', updated_at)"

// Works only inside a query that names the parsed body wish.
#define TYPES "array(select jsonb_array_elements_text(wish -> 'allowed_mime_types'))"

void list_buckets(const struct call *call) {
  answer_value(call, ask(database, call->caller,
                         "select coalesce(json_agg(" BUCKET " order by id), '[]') from storage.buckets"));
}

void show_bucket(const struct call *call) {
  answer_value(call, ask(database, call->caller, "select " BUCKET " from storage.buckets where id = $1",
                         call->bucket));
}

// "20MB", or a number, as bytes; null for none.
static const char *size_limit(const char *bucket) {
  // "2KB" fails on B, is multiplied by 1024 once and matches KB as "2048".
  static const char *const units[] = {"B", "KB", "MB", "GB"};
  const char *value = json_member(bucket, "file_size_limit"), *text = json_text(value);
  // An absent member or a null gives a null pointer, meaning no limit.
  if (!text) return value && *value != 'n' ? json_source(value) : 0;
  char *unit;
  double size = strtod(text, &unit);
  for (int i = 0; i < 4; i++, size *= 1024)
    if (!strcasecmp(unit + strspn(unit, " "), units[i])) return textf("%.0f", size);
  return text;
}

void create_bucket(const struct call *call) {
  const char *name = json_text(json_member(call->body, "name")),
             *id = json_text(json_member(call->body, "id")) ?: name;
  // The id has to fit into a URL path as one segment, so separators and escapes are refused.
  if (!id || !*id || strlen(id) > 100 || strpbrk(id, "/?#%\\"))
    return refuse(call, 400, "InvalidRequest", "Bucket name invalid");
  // Name and id stand in for each other when one is absent. Types that aren't an array are stored
  // as null.
  struct rows rows =
      ask(database, call->caller,
          "insert into storage.buckets(id, name, owner_id, public, file_size_limit, allowed_mime_types)"
          " select $1, $2, current_setting('request.jwt.claims')::json ->> 'sub',"
          "   coalesce((wish ->> 'public')::bool, false), $4::bigint,"
          "   case jsonb_typeof(wish -> 'allowed_mime_types') when 'array' then " TYPES
          " end"
          " from (select $3::jsonb) _(wish)",
          id, name ?: id, call->body, size_limit(call->body));
  if (rows.code) return refuse_rows(call, &rows);
  addf(&call->answer->body, "{\"name\":%s}", json_quoted(id));
}

void change_bucket(const struct call *call) {
  // An absent member keeps its value, while a null clears the limit or the types. An unknown
  // bucket updates no row.
  answer_value(
      call,
      ask(database, call->caller,
          "update storage.buckets set updated_at = now(),"
          "   public = coalesce((wish ->> 'public')::bool, public),"
          "   file_size_limit = case when wish ? 'file_size_limit' then $3::bigint else file_size_limit end,"
          "   allowed_mime_types = case jsonb_typeof(wish -> 'allowed_mime_types')"
          "     when 'array' then " TYPES " when 'null' then null else allowed_mime_types end"
          " from (select $2::jsonb) _(wish) where id = $1"
          " returning '{\"message\":\"Successfully updated\"}'",
          call->bucket, call->body, size_limit(call->body)));
}

void delete_bucket(const struct call *call) {
  answer_value(
      call,
      ask(database, call->caller,
          "delete from storage.buckets where id = $1 returning '{\"message\":\"Successfully deleted\"}'",
          call->bucket));
}

void empty_bucket(const struct call *call) {
  struct rows rows = ask(database, call->caller,
                         "delete from storage.objects where bucket_id = $1 returning version", call->bucket);
  // Files are removed only after their rows are gone, and only for rows that the caller could
  // delete.
  if (rows.code) return refuse_rows(call, &rows);
  for (int i = 0; i < rows.count; i++) remove_version(rows.values[i]);
  add(&call->answer->body, "{\"message\":\"Successfully emptied\"}");
}
