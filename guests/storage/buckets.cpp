#include <algorithm>

#include "guests/storage/calls.h"
#include "guests/storage/objects.h"

namespace kivo::guests::storage {
namespace {

const std::string shown_bucket =
    "jsonb_build_object('id', id, 'name', name, 'owner', coalesce(owner_id, ''), 'public', public,"
    " 'file_size_limit', file_size_limit, 'allowed_mime_types', allowed_mime_types,"
    " 'created_at', created_at, 'updated_at', updated_at)";

// "20MB", or a number, as bytes. Null takes a limit away. None if it is something else.
std::optional<Value> read_limit(Json value) {
  if (!value || value.is_null()) return Value(std::nullopt);
  if (const auto number = value.number()) return *number < 0 ? std::nullopt : std::optional<Value>(*number);
  const std::string text = lower_ascii(value.text().value_or("x"));
  const size_t end = std::min(text.find_first_not_of("0123456789"), text.size());
  constexpr std::string_view units[] = {"", "b", "kb", "mb", "gb"};
  const auto unit = std::ranges::find(units, trim_blanks(std::string_view(text).substr(end)));
  if (unit == std::end(units)) return {};
  std::int64_t size = 1;
  for (auto step = units + 1; step < unit; ++step) size *= 1024;
  const auto number = whole_number(std::string_view(text).substr(0, end), INT64_MAX / size);
  return number ? std::optional<Value>(*number * size) : std::nullopt;
}

// Types such as "image/*", as an array of the database. None if it is something else.
std::optional<Value> read_types(Json value) {
  if (!value || value.is_null()) return Value(std::nullopt);
  if (!value.is_array()) return {};
  std::string list = "{";
  for (Json item : value) {
    const auto type = item.text();
    // The star may stand for any name.
    std::string example = type.value_or("");
    if (example == "*/*") example = any_type;
    if (example.ends_with("/*")) example.back() = 'x';
    if (read_media_type(example) != lower_ascii(example) || example.find(';') != example.npos) return {};
    list += (list.size() > 1 ? "," : "") + json::quoted(lower_ascii(*type));
  }
  return Value(list + "}");
}

// The members that creating and changing have in common; or refuses.
struct Wish {
  Value open{std::nullopt}, limit{std::nullopt}, types{std::nullopt};
};
std::optional<Wish> read_wish(const Call& call) {
  const Json open = call.body["public"];
  const auto limit = read_limit(call.body["file_size_limit"]);
  const auto types = read_types(call.body["allowed_mime_types"]);
  if (open && !open.is_bool() && !open.is_null())
    call.refuse(400, "InvalidRequest", "public has to be true or false");
  else if (!limit)
    call.refuse(400, "InvalidRequest", "file_size_limit is a number of bytes, or such as 20MB");
  else if (!types)
    call.refuse(400, "InvalidRequest", "allowed_mime_types is a list of types, such as image/*");
  else
    return Wish{open.is_bool() ? Value(open.is_true()) : Value(std::nullopt), *limit, *types};
  return {};
}

}  // namespace

Task<> list_buckets(Call& call) {
  const std::string column = call.parameter("sortColumn"), order = lower_ascii(call.parameter("sortOrder"));
  const std::string most = call.parameter("limit");
  const auto limit = most.empty() ? most_names + 1 : whole_number(most, most_names),
             offset = whole_number("0" + call.parameter("offset"));
  if (!limit || !offset) co_return call.refuse(400, "InvalidRequest", "limit and offset are numbers");
  constexpr std::string_view columns[] = {"", "id", "name", "created_at", "updated_at"};
  if (std::ranges::find(columns, column) == std::end(columns) ||
      (!order.empty() && order != "asc" && order != "desc"))
    co_return call.refuse(400, "InvalidRequest", "Buckets are sorted by id, name, created_at or updated_at");
  Rows rows = co_await call.service.database.read(
      call.caller,
      "select coalesce(jsonb_agg(" + shown_bucket +
          "), '[]'), count(*) from (select * from storage.buckets where strpos(lower(name), lower($1)) > 0 order by " +
          (column.empty() ? "name" : column) + " " + (order.empty() ? "asc" : order) +
          ", id limit $2 offset $3) b",
      {call.parameter("search"), *limit, *offset});
  call.answer_list(std::move(rows));
}

Task<> create_bucket(Call& call) {
  const std::string name = call.text("name"), id = call.text("id").empty() ? name : call.text("id");
  if (!is_bucket_name(id))
    co_return call.refuse(
        400, "InvalidRequest",
        "A bucket's name has up to 100 letters (a to z), digits and simple signs, and isn't "
        "list, list-v2 or sign");
  const auto wish = read_wish(call);
  if (!wish) co_return;
  const Rows made = co_await call.service.database.ask(
      call.caller,
      "insert into storage.buckets (id, name, owner_id, public, file_size_limit, allowed_mime_types)"
      " values ($1, coalesce(nullif($6, ''), $1), nullif($2, ''), coalesce($3::bool, false),"
      "   $4::bigint, $5::text[])",
      {id, owner_of(call.caller), wish->open, wish->limit, wish->types, name});
  if (made.failed()) co_return call.refuse(made);
  call.answer(json::object({{"name", id}}));
}

Task<> show_bucket(Call& call) {
  Rows rows = co_await call.service.database.read(
      call.caller, "select " + shown_bucket + " from storage.buckets where id = $1", {call.bucket});
  if (!rows.failed() && !rows.count()) co_return call.refuse(404, "Bucket not found", "Bucket not found");
  call.answer(std::move(rows));
}

Task<> change_bucket(Call& call) {
  const auto wish = read_wish(call);
  if (!wish) co_return;
  for (const char* name : {"id", "name"})
    if (call.body[name] && call.text(name) != call.bucket)
      co_return call.refuse(400, "InvalidRequest", "A bucket keeps its name");
  const Rows done = co_await call.service.database.ask(
      call.caller,
      "update storage.buckets set updated_at = now(), public = coalesce($2::bool, public),"
      " file_size_limit = case when $3::bool then $4::bigint else file_size_limit end,"
      " allowed_mime_types = case when $5::bool then $6::text[] else allowed_mime_types end where id = $1",
      {call.bucket, wish->open, bool(call.body["file_size_limit"]), wish->limit,
       bool(call.body["allowed_mime_types"]), wish->types});
  if (done.failed()) co_return call.refuse(done);
  if (!done.affected) co_return call.refuse(404, "Bucket not found", "Bucket not found");
  call.answer(json::object({{"message", "Successfully updated"}}));
}

Task<> delete_bucket(Call& call) {
  const Rows done = co_await drop_bucket(call.service, call.caller, call.bucket);
  if (done.failed()) co_return call.refuse(done);
  if (!done.affected) co_return call.refuse(404, "Bucket not found", "Bucket not found");
  call.answer(json::object({{"message", "Successfully deleted"}}));
}

Task<> empty_bucket(Call& call) {
  while (true) {  // in parts, so that none of them takes long
    Transaction change(call.service.database, call.caller);
    Batch some;
    some.set("enable_seqscan", "off")
        .add(
            "delete from storage.objects where ctid = any(array("
            " select ctid from storage.objects where bucket_id = $1 limit 500)) returning version",
            {call.bucket});
    const Rows gone = co_await change.run(std::move(some));
    std::vector<std::string> versions;
    for (size_t row = 0; row < gone.count(); ++row) versions.push_back(gone.text(row));
    const Rows done = co_await commit_without(call.service, change, std::move(versions));
    if (done.failed()) co_return call.refuse(done);
    if (!gone.count()) break;
  }
  Batch question(call.caller);
  question.set("enable_seqscan", "off")
      .add(
          "select exists(select from storage.objects where bucket_id = b.id) from storage.buckets b where id = $1",
          {call.bucket});
  const Rows left = (co_await call.service.database.run(std::move(question))).back();
  if (left.failed()) co_return call.refuse(left);
  if (!left.count()) co_return call.refuse(404, "Bucket not found", "Bucket not found");
  if (left.text(0) == "t")
    co_return call.refuse(403, "Unauthorized", "The policies don't let you delete all that is there");
  call.answer(json::object({{"message", "Successfully emptied"}}));
}

}  // namespace kivo::guests::storage
