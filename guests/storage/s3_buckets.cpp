#include <algorithm>

#include "guests/storage/listing.h"
#include "guests/storage/s3.h"

namespace kivo::guests::storage::s3 {

Task<> list_all(Call& call, SignedBody&) {
  const std::string most = call.parameter("max-buckets");
  const auto limit = whole_number(most.empty() ? "10000" : most, 10000);
  const auto after = from_base64(call.parameter("continuation-token"), Base64::url);
  if (!limit || !*limit || !after) co_return refuse(call, "InvalidArgument");
  const Rows rows = co_await call.service.database.ask(
      "select id, to_char(created_at at time zone 'UTC', 'YYYY-MM-DD\"T\"HH24:MI:SS.MS\"Z\"') from storage.buckets"
      " where id collate \"C\" > $1 and starts_with(id, $2) order by id collate \"C\" limit $3",
      {*after, call.parameter("prefix"), *limit + 1});
  if (rows.failed()) co_return refuse(call, refusal_of(rows));
  const size_t shown = std::min(rows.count(), size_t(*limit));
  std::string buckets;
  for (size_t row = 0; row < shown; ++row)
    buckets += xml::with(
        "Bucket", xml::element("Name", rows.text(row)) + xml::element("CreationDate", rows.text(row, 1)));
  answer(call, "ListAllMyBucketsResult",
         xml::with("Owner", xml::element("ID", "kivo") + xml::element("DisplayName", "kivo")) +
             xml::with("Buckets", buckets) +
             (shown < rows.count()
                  ? xml::element("ContinuationToken", to_base64(rows.text(shown - 1), Base64::url))
                  : ""));
}

Task<> make_bucket(Call& call, SignedBody& body) {
  const auto text = co_await body.text(largest_text);
  if (!text) co_return refuse(call, body.trouble());
  if (!is_bucket_name(call.bucket) ||
      call.bucket.find_first_not_of("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-_.") !=
          call.bucket.npos)
    co_return refuse(call, "InvalidBucketName");
  const auto open = read_access(call);
  if (!open) co_return;
  const Rows made = co_await call.service.database.ask(
      service_role, "insert into storage.buckets (id, name, public) values ($1, $1, $2)",
      {call.bucket, *open});
  if (made.code == "23505") co_return refuse(call, "BucketAlreadyOwnedByYou");
  if (made.failed()) co_return refuse(call, refusal_of(made));
  call.response.headers.set("Location", "/" + call.bucket);
}

Task<bool> has_bucket(Call& call) {
  co_return is_there(
      call, co_await call.service.database.ask("select from storage.buckets where id = $1", {call.bucket}),
      "NoSuchBucket");
}

Task<> show_bucket_there(Call& call, SignedBody&) { co_await has_bucket(call); }

Task<> remove_bucket(Call& call, SignedBody&) {
  if (!co_await has_bucket(call)) co_return;
  const Rows gone = co_await drop_bucket(call.service, service_role, call.bucket);
  if (gone.code == "23503") co_return refuse(call, "BucketNotEmpty");
  if (gone.failed()) co_return refuse(call, refusal_of(gone));
  call.response.status = 204;
}

Task<> tell_location(Call& call, SignedBody&) {
  if (co_await has_bucket(call)) answer(call, "LocationConstraint", "local");
}

Task<> tell_versioning(Call& call, SignedBody&) {  // there is none
  if (co_await has_bucket(call)) answer(call, "VersioningConfiguration", "");
}

Task<> list_objects(Call& call, SignedBody&) {
  if (!co_await has_bucket(call)) co_return;
  const bool second = call.parameter("list-type") == "2", encodes = call.parameter("encoding-type") == "url";
  const std::string most = call.parameter("max-keys");
  const auto limit = whole_number(most.empty() ? "1000" : most);
  const auto token = from_base64(call.parameter("continuation-token"), Base64::url);
  if (!limit || !token) co_return refuse(call, "InvalidArgument");
  const std::string after = !second           ? call.parameter("marker")
                            : !token->empty() ? *token
                                              : call.parameter("start-after");
  Page page =
      co_await list_page(call.service, {service_role.role, service_role.claims, call.request.presence},
                         {.bucket = call.bucket,
                          .prefix = call.parameter("prefix"),
                          .delimiter = call.parameter("delimiter"),
                          .after = after,
                          .limit = std::min<std::int64_t>(*limit, 1000)});
  if (page.refusal) co_return refuse(call, page.refusal);
  if (!*limit) page.more = false;
  auto name = [&](const std::string& text) { return encodes ? percent_encode(text, "/-._~") : text; };
  std::string entries;
  for (const Listed& entry : page.entries)
    entries += entry.folder ? xml::with("CommonPrefixes", xml::element("Prefix", name(entry.name)))
                            : xml::with("Contents", xml::element("Key", name(entry.name)) +
                                                        xml::element("LastModified", entry.date) +
                                                        xml::element("ETag", entry.etag) +
                                                        xml::element("Size", entry.size) +
                                                        xml::element("StorageClass", "STANDARD"));
  std::string head = xml::element("Name", call.bucket) +
                     xml::element("Prefix", name(call.parameter("prefix"))) +
                     xml::element("MaxKeys", std::to_string(*limit)) +
                     xml::element("IsTruncated", page.more ? "true" : "false");
  if (!call.parameter("delimiter").empty())
    head += xml::element("Delimiter", name(call.parameter("delimiter")));
  if (encodes) head += xml::element("EncodingType", "url");
  const std::string last = page.more ? page.entries.back().name : "";
  if (second) {
    head += xml::element("KeyCount", std::to_string(page.entries.size()));
    if (page.more) head += xml::element("NextContinuationToken", to_base64(last, Base64::url));
  } else {
    head += xml::element("Marker", name(after));
    if (page.more) head += xml::element("NextMarker", name(last));
  }
  answer(call, "ListBucketResult", head + entries);
}

Task<> remove_objects(Call& call, SignedBody& body) {
  const auto text = co_await body.text(largest_text);
  if (!text) co_return refuse(call, body.trouble());
  std::string names, answers;
  size_t count = 0;
  const bool quiet = xml::find_text(*text, "Quiet") == "true";
  auto tell_deleted = [&](const std::string& name) {
    if (!quiet) answers += xml::with("Deleted", xml::element("Key", name));
  };
  struct Conditional {
    std::string name;
    Conditions conditions;
  };
  std::vector<Conditional> conditional;
  std::vector<std::string> others;
  for (const std::string_view one : xml::find_all(*text, "Object")) {
    const auto name = xml::find_text(one, "Key");
    if (!name || name->empty() || ++count > 1000) co_return refuse(call, "MalformedXML");
    for (const char* unknown : {"LastModifiedTime", "Size", "VersionId"})
      if (const auto value = xml::find_all(one, unknown); !value.empty() && value[0] != "null")
        co_return refuse(call, "NotImplemented", std::string("This isn't supported: ") + unknown);
    if (!xml::find_all(one, "ETag").empty()) {
      const auto tag = xml::find_text(one, "ETag");
      if (!tag || tag->empty()) co_return refuse(call, "MalformedXML");
      conditional.push_back({*name, {.match = *tag}});
    } else {
      names += (names.empty() ? "" : ",") + json::quoted(*name);
      others.push_back(*name);
    }
  }
  if (!count) co_return refuse(call, "MalformedXML");
  const Rows gone = co_await delete_objects(call.service, service_role, call.bucket, "[" + names + "]");
  if (gone.failed()) co_return refuse(call, refusal_of(gone));
  for (const std::string& name : others) tell_deleted(name);  // what wasn't there counts as deleted
  for (const auto& [name, conditions] : conditional) {
    const Refusal why = co_await delete_object(call.service, service_role, call.bucket, name, conditions);
    if (why && why.status != 404)
      answers += xml::with("Error", xml::element("Key", name) + xml::element("Code", code_of(why)) +
                                        xml::element("Message", why.message));
    else
      tell_deleted(name);
  }
  answer(call, "DeleteResult", answers);
}

}  // namespace kivo::guests::storage::s3
