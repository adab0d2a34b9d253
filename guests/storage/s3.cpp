// The S3 protocol, for the clients that speak it. Its one key stands for the service role.
#include <algorithm>
#include <ctime>

#include "guests/storage/calls.h"
#include "guests/storage/files.h"
#include "guests/storage/objects.h"
#include "guests/storage/send.h"
#include "guests/storage/signature.h"
#include "guests/storage/xml.h"

namespace kivo::guests::storage {
namespace {

const Caller service_role{"service_role", R"({"role":"service_role"})"};
constexpr size_t largest_text = 2 << 20;

struct Error {
  std::string_view code;
  int status;
  std::string_view message;
};
constexpr Error errors[] = {
    {"AccessDenied", 403, "The request isn't signed, or not any more"},
    {"AuthorizationHeaderMalformed", 400, "The signature's date or scope makes no sense"},
    {"BadDigest", 400, "The checksum doesn't fit what has arrived"},
    {"BucketAlreadyOwnedByYou", 409, "The bucket exists already"},
    {"BucketNotEmpty", 409, "The bucket isn't empty"},
    {"EntityTooLarge", 400, "The object exceeded the maximum allowed size"},
    {"IncompleteBody", 400, "The body didn't arrive whole"},
    {"InternalError", 500, "The file can't be kept or read"},
    {"InvalidAccessKeyId", 403, "There is no such key"},
    {"InvalidArgument", 400, "An argument makes no sense"},
    {"InvalidBucketName", 400, "A bucket can't have this name"},
    {"InvalidPart", 400, "A part wasn't uploaded, or has another tag"},
    {"InvalidPartOrder", 400, "The parts aren't in their order"},
    {"InvalidRange", 416, "The object doesn't have this range"},
    {"InvalidRequest", 400, "The request makes no sense"},
    {"MalformedXML", 400, "The body isn't what this call takes"},
    {"NoSuchBucket", 404, "There is no such bucket"},
    {"NoSuchKey", 404, "There is no such object"},
    {"NoSuchUpload", 404, "There is no such upload, or not any more"},
    {"NotImplemented", 501, "This isn't supported here"},
    {"PreconditionFailed", 412, "The object isn't the one that the request's conditions mean"},
    {"RequestTimeTooSkewed", 403, "The clocks differ by more than 15 minutes"},
    {"SignatureDoesNotMatch", 403, "The signature doesn't fit the request"},
    {"SlowDown", 503, "The database can't be reached"},
    {"XAmzContentSHA256Mismatch", 400, "The body isn't the one that was signed"},
};

void refuse(Call& call, std::string_view code, std::string_view message = "") {
  const Error* error = std::ranges::find(errors, code, &Error::code);
  if (error == std::end(errors)) error = std::ranges::find(errors, "InternalError", &Error::code);
  call.response.status = error->status;
  call.response.headers.set("Content-Type", "application/xml");
  call.response.body =
      "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n" +
      xml::with("Error", xml::element("Code", error->code) +
                             xml::element("Message", message.empty() ? error->message : message) +
                             xml::element("Resource", call.request.path));
}

// What went wrong elsewhere in the service, in S3's words.
std::string_view code_of(const Refusal& why) {
  if (std::ranges::find(errors, why.error, &Error::code) != std::end(errors)) return why.error;
  return why.status == 404 && why.error.starts_with("Bucket") ? "NoSuchBucket"
         : why.status == 404                                  ? "NoSuchKey"
         : why.status == 403                                  ? "AccessDenied"
         : why.status == 409                                  ? "PreconditionFailed"
         : why.status == 413                                  ? "EntityTooLarge"
                                                              : "InvalidArgument";
}
void refuse(Call& call, const Refusal& why) { refuse(call, code_of(why), why.message); }

void answer(Call& call, std::string_view name, const std::string& elements) {
  call.response.headers.set("Content-Type", "application/xml");
  call.response.body = xml::document(name, elements);
}

std::string iso_date(std::int64_t seconds) {
  const time_t when = time_t(seconds);
  char text[40];
  strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%S.000Z", gmtime(&when));
  return text;
}

// Buckets -----------------------------------------------------------------------------------

Task<> list_all(Call& call, SignedBody&) {
  const Rows rows = co_await call.service.database.ask(
      "select id, to_char(created_at at time zone 'UTC', 'YYYY-MM-DD\"T\"HH24:MI:SS.MS\"Z\"') from storage.buckets"
      " order by id");
  if (rows.failed()) co_return refuse(call, refusal_of(rows));
  std::string buckets;
  for (size_t row = 0; row < rows.count(); ++row)
    buckets += xml::with(
        "Bucket", xml::element("Name", rows.text(row)) + xml::element("CreationDate", rows.text(row, 1)));
  answer(call, "ListAllMyBucketsResult",
         xml::with("Owner", xml::element("ID", "kivo") + xml::element("DisplayName", "kivo")) +
             xml::with("Buckets", buckets));
}

Task<> make_bucket(Call& call, SignedBody& body) {
  const auto text = co_await body.text(largest_text);
  if (!text) co_return refuse(call, body.trouble());
  if (call.bucket.find_first_not_of("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-_.") !=
      call.bucket.npos)
    co_return refuse(call, "InvalidBucketName");
  const Rows made = co_await call.service.database.ask(
      service_role, "insert into storage.buckets (id, name) values ($1, $1)", {call.bucket});
  if (made.code == "23505") co_return refuse(call, "BucketAlreadyOwnedByYou");
  if (made.failed()) co_return refuse(call, refusal_of(made));
  call.response.headers.set("Location", "/" + call.bucket);
}

Task<bool> has_bucket(Call& call) {
  const Rows found =
      co_await call.service.database.ask("select from storage.buckets where id = $1", {call.bucket});
  if (found.failed())
    refuse(call, refusal_of(found));
  else if (!found.count())
    refuse(call, "NoSuchBucket");
  else
    co_return true;
  co_return false;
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

// Objects -----------------------------------------------------------------------------------

// What the headers say of a new object; or refuses what would be lost.
std::optional<Draft> read_draft(Call& call) {
  Draft draft{.bucket = call.bucket, .name = call.name, .replaces = true, .conditions = call.conditions};
  std::string metadata;
  for (const auto& [header, value] : call.request.headers) {
    const std::string name = lower_ascii(header);
    if (name == "content-type")
      draft.type = value;
    else if (name == "cache-control")
      draft.cache_control = value;
    else if (name.starts_with("x-amz-meta-"))
      metadata += (metadata.empty() ? "" : ",") + json::quoted(name.substr(11)) + ":" + json::quoted(value);
    else if ((name == "x-amz-acl" && value != "private") ||
             (name == "x-amz-storage-class" && value != "STANDARD") || name == "x-amz-tagging" ||
             name == "content-disposition" || name == "content-language" || name == "expires" ||
             name.starts_with("x-amz-server-side") || name.starts_with("x-amz-object-lock") ||
             name.starts_with("x-amz-grant") || name == "x-amz-website-redirect-location" ||
             (name == "content-encoding" && lower_ascii(value) != "aws-chunked" && !value.empty())) {
      refuse(call, "NotImplemented", "This header isn't supported: " + header + ": " + value);
      return {};
    }
  }
  if (!metadata.empty()) draft.metadata = "{" + metadata + "}";
  if (draft.metadata.size() > 2048)
    refuse(call, "InvalidArgument", "Metadata has at most 2 KiB");
  else if (!is_name(call.name))
    refuse(call, "InvalidArgument", "An object can't have this name");
  else
    return draft;
  return {};
}

// Takes the whole body into a file; or refuses.
Task<bool> take_file(Call& call, SignedBody& body, NewFile& file) {
  while (true) {
    const std::string_view part = co_await body.read();
    if (part.empty()) break;
    if (file.size() + std::int64_t(part.size()) > call.service.largest) {
      refuse(call, "EntityTooLarge");
      co_return false;
    }
    if (!file.write(part)) {
      refuse(call, "InternalError");
      co_return false;
    }
  }
  if (!body.trouble().empty())
    refuse(call, body.trouble());
  else if (!file.keep())
    refuse(call, "InternalError");
  else
    co_return true;
  co_return false;
}

Task<> put_object(Call& call, SignedBody& body) {
  auto draft = read_draft(call);
  if (!draft) co_return;
  draft->size = body.size().value_or(0);
  if (const Refusal why = co_await try_object(call.service, service_role, *draft))
    co_return refuse(call, why);
  NewFile file;
  if (!co_await take_file(call, body, file)) co_return;
  draft->size = file.size();
  draft->version = file.version;
  draft->etag = file.md5();
  const Stored stored = co_await store_object(call.service, service_role, *draft);
  if (stored.refusal) co_return refuse(call, stored.refusal);
  call.response.headers.set("ETag", "\"" + draft->etag + "\"");
}

// Other calls store metadata with any names.
bool can_be_header(std::string_view name, std::string_view value) {
  constexpr std::string_view marks = "!#$%&'*+-.^_`|~";
  return std::ranges::all_of(
             name, [&](unsigned char c) { return std::isalnum(c) || marks.find(c) != marks.npos; }) &&
         std::ranges::none_of(value, [](unsigned char c) { return c < ' ' || c == 0x7f; });
}

Task<> get_object(Call& call, SignedBody&) {
  auto change = [&call](Found& shown) {
    if (const std::string type = call.parameter("response-content-type"); !type.empty()) shown.type = type;
    if (const std::string wish = call.parameter("response-cache-control"); !wish.empty())
      shown.cache_control = wish;
    if (const std::string wish = call.parameter("response-content-disposition"); !wish.empty())
      call.response.headers.set("Content-Disposition", wish);
    int missing = 0;
    const auto metadata = Json::read(shown.metadata);
    for (const auto& [name, value] : (metadata ? *metadata : Json()).members()) {
      const auto text = value.text();
      const bool fits = text && can_be_header(name, *text);
      if (fits) call.response.headers.set("x-amz-meta-" + name, *text);
      missing += !fits;
    }
    if (missing) call.response.headers.set("x-amz-missing-meta", std::to_string(missing));
  };
  if (const Refusal why = co_await send_object(call, service_role, change)) co_return refuse(call, why);
  if (call.response.status == 416) refuse(call, "InvalidRange");
}

Task<> remove_object(Call& call, SignedBody&) {
  const Refusal why =
      co_await delete_object(call.service, service_role, call.bucket, call.name, call.conditions);
  if (why && why.status != 404) co_return refuse(call, why);
  call.response.status = 204;  // also if there was none
}

// What "x-amz-copy-source" names, and what is wanted of it; or refuses.
std::optional<Source> read_source(Call& call) {
  const std::string header = call.header("x-amz-copy-source");
  const auto path = decoded_text(header);
  const auto conditions = read_conditions(call.request.headers, "x-amz-copy-source-");
  std::string_view rest = path ? std::string_view(*path) : "";
  if (rest.starts_with('/')) rest.remove_prefix(1);
  const std::string bucket(cut(rest, '/'));
  if (rest.empty() || header.find("?versionId=") != header.npos)
    refuse(call, "InvalidArgument", "x-amz-copy-source is BUCKET/NAME");
  else if (!conditions)
    refuse(call, "InvalidArgument", "The conditions for the source aren't well formed");
  else
    return Source{bucket, std::string(rest), *conditions};
  return {};
}

Task<> put_copy(Call& call, SignedBody&) {
  auto draft = read_draft(call);
  const auto source = draft ? read_source(call) : std::nullopt;
  if (!source) co_return;
  if (call.header("x-amz-metadata-directive") != "REPLACE") draft->type.clear();
  const Stored stored = co_await copy_object(call.service, service_role, *source, *draft);
  if (stored.refusal) co_return refuse(call, stored.refusal);
  const Found found = co_await find_object(call.service, service_role, call.bucket, call.name);
  answer(call, "CopyObjectResult",
         xml::element("ETag", found.etag) + xml::element("LastModified", iso_date(time(nullptr))));
}

// Uploads in parts --------------------------------------------------------------------------

Task<> begin_parts(Call& call, SignedBody&) {
  auto draft = read_draft(call);
  if (!draft) co_return;
  draft->replaces = call.conditions.none_match != "*";  // all that is known of them at the end
  if (call.conditions && draft->replaces)
    co_return refuse(call, "NotImplemented", "Such conditions come when the upload is completed");
  if (const Refusal why = co_await try_object(call.service, service_role, *draft))
    co_return refuse(call, why);
  const std::string id = random_name();
  const Rows made = co_await call.service.database.ask(
      "insert into storage.uploads (id, resumable, bucket_id, name, mimetype, cache_control, user_metadata,"
      " replaces, role) values ($1, false, $2, $3, $4, $5, nullif($6, '')::jsonb, $7, 'service_role')",
      {id, call.bucket, call.name, draft->type, draft->cache_control, draft->metadata, draft->replaces});
  if (made.failed()) co_return refuse(call, refusal_of(made));
  answer(call, "InitiateMultipartUploadResult",
         xml::element("Bucket", call.bucket) + xml::element("Key", call.name) + xml::element("UploadId", id));
}

Task<Rows> find_upload(Call& call) {
  return call.service.database.ask(
      "select mimetype, cache_control, user_metadata, replaces from storage.uploads"
      " where id = $1 and bucket_id = $2 and name = $3 and not resumable",
      {call.parameter("uploadId"), call.bucket, call.name});
}

Task<bool> has_upload(Call& call) {
  const Rows found = co_await find_upload(call);
  if (found.failed())
    refuse(call, refusal_of(found));
  else if (!found.count())
    refuse(call, "NoSuchUpload");
  else
    co_return true;
  co_return false;
}

// Keeps a part, in place of an earlier one of the same number.
Task<> keep_part(Call& call, std::string version, std::int64_t size, std::string etag) {
  Batch batch;
  batch.add("select from storage.uploads where id = $1 for no key update", {call.parameter("uploadId")});
  batch.add("select version from storage.upload_parts where upload_id = $1 and number = $2",
            {call.parameter("uploadId"), call.parameter("partNumber")});
  batch.add(
      "insert into storage.upload_parts (upload_id, number, version, size, etag) values ($1, $2, $3, $4, $5)"
      " on conflict (upload_id, number) do update set version = excluded.version, size = excluded.size,"
      "   etag = excluded.etag, created_at = now()",
      {call.parameter("uploadId"), call.parameter("partNumber"), version, size, etag});
  const auto results = co_await call.service.database.run(std::move(batch));
  if (results[2].failed()) {
    results[2].code.starts_with("08") ? doubt_version(version) : remove_version(version);
    if (results[2].code == "23503") co_return refuse(call, "NoSuchUpload");
    co_return refuse(call, refusal_of(results[2]));
  }
  if (results[1].count()) remove_version(results[1].text(0));
  call.response.headers.set("ETag", "\"" + etag + "\"");
}

bool is_part_number(Call& call) {
  const auto number = whole_number(call.parameter("partNumber"), 10000);
  if (number && *number) return true;
  refuse(call, "InvalidArgument", "partNumber is a number from 1 to 10000");
  return false;
}

Task<> put_part(Call& call, SignedBody& body) {
  if (!is_part_number(call) || !co_await has_upload(call)) co_return;
  NewFile file;
  if (!co_await take_file(call, body, file)) co_return;
  co_await keep_part(call, file.version, file.size(), file.md5());
}

Task<> copy_part(Call& call, SignedBody&) {
  const auto source = is_part_number(call) ? read_source(call) : std::nullopt;
  if (!source || !co_await has_upload(call)) co_return;
  const auto [found, from] = co_await open_object(call.service, service_role, source->bucket, source->name);
  if (found.refusal) co_return refuse(call, found.refusal);
  if (source->conditions.judge(found.etag, found.date)) co_return refuse(call, unfit);
  std::int64_t begin = 0, end = from->size;
  if (std::string range = call.header("x-amz-copy-source-range"); !range.empty()) {
    std::string_view rest = range;
    const bool bytes = cut(rest, '=') == "bytes";
    const auto first = whole_number(cut(rest, '-')), last = whole_number(rest);
    if (!bytes || !first || !last || *last < *first || *last >= end) co_return refuse(call, "InvalidRange");
    begin = *first;
    end = *last + 1;
  }
  NewFile file;
  if (!co_await append(file, *from, begin, end) || !file.keep()) co_return refuse(call, "InternalError");
  const std::string etag = file.md5();
  co_await keep_part(call, file.version, file.size(), etag);
  if (call.response.status == 200)
    answer(call, "CopyPartResult",
           xml::element("ETag", "\"" + etag + "\"") + xml::element("LastModified", iso_date(time(nullptr))));
}

struct Part {
  std::int64_t number;
  std::string etag;
};

// The parts of which an object is to be made; or refuses.
std::vector<Part> read_parts(Call& call, std::string_view text) {
  std::vector<Part> parts;
  for (const std::string_view one : xml::find_all(text, "Part")) {
    const auto number = whole_number(xml::find_text(one, "PartNumber").value_or(""));
    std::string etag = xml::find_text(one, "ETag").value_or("");
    std::erase(etag, '"');
    if (!number) {
      refuse(call, "MalformedXML");
      return {};
    }
    if (!parts.empty() && *number <= parts.back().number) {
      refuse(call, "InvalidPartOrder");
      return {};
    }
    parts.push_back({*number, etag});
  }
  if (parts.empty()) refuse(call, "MalformedXML");
  return parts;
}

// As S3 makes it: the sum of the parts' sums.
std::string tag_of(const std::vector<Part>& parts) {
  std::string sums;
  for (const Part& part : parts)
    for (size_t at = 0; at + 1 < part.etag.size(); at += 2)
      sums += char(std::strtol(part.etag.substr(at, 2).c_str(), nullptr, 16));
  return to_hex(hash(HashKind::md5, sums)) + "-" + std::to_string(parts.size());
}

Task<Refusal> join_parts(Call& call, std::vector<Part> parts, NewFile& file) {
  const Rows rows = co_await call.service.database.ask(
      "select number, version, etag from storage.upload_parts where upload_id = $1 order by number",
      {call.parameter("uploadId")});
  if (rows.failed()) co_return refusal_of(rows);
  size_t row = 0;  // both lists are in order
  for (const Part& part : parts) {
    while (row < rows.count() && rows.text(row) != std::to_string(part.number)) ++row;
    if (row == rows.count() || rows.text(row, 2) != part.etag) co_return Refusal{400, "InvalidPart", ""};
    const OpenFile from(rows.text(row, 1));
    if (file.size() + from.size > call.service.largest) co_return Refusal{400, "EntityTooLarge", ""};
    if (!from || !co_await append(file, from, 0, from.size)) co_return Refusal{500, "InternalError", ""};
  }
  co_return file.keep() ? Refusal{} : Refusal{500, "InternalError", ""};
}

Task<> complete_parts(Call& call, SignedBody& body) {
  const auto text = co_await body.text(largest_text);
  if (!text) co_return refuse(call, body.trouble());
  const auto parts = read_parts(call, *text);
  if (parts.empty()) co_return;
  const std::string etag = tag_of(parts);
  const Rows upload = co_await find_upload(call);
  if (upload.failed()) co_return refuse(call, refusal_of(upload));
  Refusal why{404, "NoSuchUpload", ""};
  if (upload.count()) {
    NewFile file(false);
    why = co_await join_parts(call, parts, file);
    const Draft draft{.bucket = call.bucket,
                      .name = call.name,
                      .type = upload.text(0),
                      .cache_control = upload.text(0, 1),
                      .metadata = upload.text(0, 2),
                      .replaces = upload.text(0, 3) == "t",
                      .conditions = call.conditions,
                      .size = file.size(),
                      .version = file.version,
                      .etag = etag,
                      .upload = call.parameter("uploadId")};
    if (!why) why = (co_await store_object(call.service, service_role, draft)).refusal;
  }
  // Who has missed the answer, or didn't wait for it, finds the object that was made of these parts.
  if (why && !(co_await find_upload(call)).count() &&
      (co_await find_object(call.service, service_role, call.bucket, call.name)).etag == "\"" + etag + "\"")
    why = {};
  if (why) co_return refuse(call, why);
  answer(call, "CompleteMultipartUploadResult",
         xml::element("Bucket", call.bucket) + xml::element("Key", call.name) +
             xml::element("ETag", "\"" + etag + "\""));
}

Task<> abort_parts(Call& call, SignedBody&) {
  if (!co_await has_upload(call)) co_return;
  Transaction change(call.service.database);
  const Ended ended = co_await end_upload(change, call.parameter("uploadId"));
  const Rows done = co_await change.commit();
  if (ended.refusal || done.failed())
    co_return refuse(call, ended.refusal ? ended.refusal : refusal_of(done));
  for (const std::string& version : ended.versions) remove_version(version);
  call.response.status = 204;
}

Task<> list_parts(Call& call, SignedBody&) {
  if (!co_await has_upload(call)) co_return;
  const auto after = whole_number("0" + call.parameter("part-number-marker"));
  const std::string most = call.parameter("max-parts");
  const auto limit = whole_number(most.empty() ? "1000" : most, 1000);
  if (!after || !limit || !*limit) co_return refuse(call, "InvalidArgument");
  const Rows rows = co_await call.service.database.ask(
      "select number, size, etag, to_char(created_at at time zone 'UTC', 'YYYY-MM-DD\"T\"HH24:MI:SS.MS\"Z\"')"
      " from storage.upload_parts where upload_id = $1 and number > $2 order by number limit $3",
      {call.parameter("uploadId"), *after, *limit + 1});
  if (rows.failed()) co_return refuse(call, refusal_of(rows));
  const size_t shown = std::min(rows.count(), size_t(*limit));
  const bool more = rows.count() > shown;
  std::string parts;
  for (size_t row = 0; row < shown; ++row)
    parts += xml::with("Part", xml::element("PartNumber", rows.text(row)) +
                                   xml::element("Size", rows.text(row, 1)) +
                                   xml::element("ETag", "\"" + rows.text(row, 2) + "\"") +
                                   xml::element("LastModified", rows.text(row, 3)));
  answer(call, "ListPartsResult",
         xml::element("Bucket", call.bucket) + xml::element("Key", call.name) +
             xml::element("UploadId", call.parameter("uploadId")) +
             xml::element("IsTruncated", more ? "true" : "false") +
             (more ? xml::element("NextPartNumberMarker", rows.text(shown - 1)) : "") + parts);
}

Task<> list_uploads(Call& call, SignedBody&) {
  if (!co_await has_bucket(call)) co_return;
  const Rows rows = co_await call.service.database.ask(
      "select name, id, to_char(created_at at time zone 'UTC', 'YYYY-MM-DD\"T\"HH24:MI:SS.MS\"Z\"')"
      " from storage.uploads where bucket_id = $1 and not resumable and starts_with(name, $2)"
      " and (name, id) > ($3, $4) order by name, id limit 1001",
      {call.bucket, call.parameter("prefix"), call.parameter("key-marker"),
       call.parameter("upload-id-marker")});
  if (rows.failed()) co_return refuse(call, refusal_of(rows));
  const size_t shown = std::min<size_t>(rows.count(), 1000);
  const bool more = rows.count() > shown;
  std::string uploads;
  for (size_t row = 0; row < shown; ++row)
    uploads += xml::with("Upload", xml::element("Key", rows.text(row)) +
                                       xml::element("UploadId", rows.text(row, 1)) +
                                       xml::element("Initiated", rows.text(row, 2)));
  answer(call, "ListMultipartUploadsResult",
         xml::element("Bucket", call.bucket) + xml::element("IsTruncated", more ? "true" : "false") +
             (more ? xml::element("NextKeyMarker", rows.text(shown - 1)) +
                         xml::element("NextUploadIdMarker", rows.text(shown - 1, 1))
                   : "") +
             uploads);
}

// Calls -------------------------------------------------------------------------------------

enum Place { everything, bucket, object };

// A call is known by its method and one parameter or header that only it has; the first that fits is taken.
struct Operation {
  Place place;
  std::string_view method, mark, parameters;
  Task<> (*answer)(Call&, SignedBody&);
};
constexpr Operation operations[] = {
    {everything, "GET", "", "", list_all},
    {bucket, "PUT", "", "", make_bucket},
    {bucket, "HEAD", "", "", show_bucket_there},
    {bucket, "DELETE", "", "", remove_bucket},
    {bucket, "GET", "location", "", tell_location},
    {bucket, "GET", "versioning", "", tell_versioning},
    {bucket, "GET", "uploads", "prefix key-marker upload-id-marker max-uploads encoding-type", list_uploads},
    {bucket, "POST", "delete", "", remove_objects},
    {bucket, "GET", "",
     "list-type prefix delimiter max-keys marker continuation-token start-after encoding-type fetch-owner",
     list_objects},
    {object, "POST", "uploads", "", begin_parts},
    {object, "POST", "uploadId", "", complete_parts},
    {object, "PUT", "uploadId x-amz-copy-source", "partNumber", copy_part},
    {object, "PUT", "uploadId", "partNumber", put_part},
    {object, "PUT", "x-amz-copy-source", "", put_copy},
    {object, "PUT", "", "", put_object},
    {object, "DELETE", "uploadId", "", abort_parts},
    {object, "DELETE", "", "", remove_object},
    {object, "GET", "uploadId", "part-number-marker max-parts", list_parts},
    {object, "GET", "", "response-content-type response-content-disposition response-cache-control",
     get_object},
    {object, "HEAD", "", "", get_object},
};

// These obey the conditions of a request, as do those that only read.
constexpr Task<> (*conditional[])(Call&, SignedBody&) = {begin_parts, complete_parts, put_copy, put_object,
                                                         remove_object};

bool is_among(std::string_view name, std::string_view words) {
  while (!words.empty())
    if (cut(words, ' ') == name) return true;
  return false;
}

bool fits(const Call& call, const Operation& operation) {
  for (std::string_view marks = operation.mark; !marks.empty();) {
    const std::string_view mark = cut(marks, ' ');
    if (!find(call.parameters, mark) && !call.request.headers.find(mark)) return false;
  }
  return true;
}

}  // namespace

Task<> answer_s3(Call& call) {
  if (call.service.s3_key.empty()) co_return refuse(call, "AccessDenied", "S3 is switched off");
  Signature signature = check_signature(call);
  if (!signature.error.empty()) co_return refuse(call, signature.error);
  const auto path = decoded_text(std::string_view(call.request.path).substr(3));
  if (!path) co_return refuse(call, "InvalidArgument");
  std::string_view rest = *path;
  if (rest.starts_with('/')) rest.remove_prefix(1);
  call.bucket = cut(rest, '/');
  call.name = rest;
  const Place place = call.bucket.empty() ? everything : call.name.empty() ? bucket : object;

  for (const Operation& operation : operations) {
    if (operation.place != place || operation.method != call.request.method || !fits(call, operation))
      continue;
    for (const auto& [name, value] : call.parameters)
      if (!is_among(name, operation.mark) && !is_among(name, operation.parameters) && name != "x-id" &&
          !name.starts_with("X-Amz-") && !name.starts_with("x-amz-"))
        co_return refuse(call, "NotImplemented", "This parameter isn't supported: " + name);
    const bool obeys = call.request.method == "GET" || call.request.method == "HEAD" ||
                       std::ranges::find(conditional, operation.answer) != std::end(conditional);
    for (const auto& [header, value] : call.request.headers)
      if (const std::string name = lower_ascii(header);
          (name.starts_with("if-") && !obeys) || name.starts_with("x-amz-if-"))
        co_return refuse(call, "NotImplemented", "This header isn't supported here: " + header);
    const auto conditions = read_conditions(call.request.headers);
    if (!conditions) co_return refuse(call, "InvalidArgument", "The conditions aren't well formed");
    call.conditions = *conditions;
    SignedBody body(call.request, std::move(signature));
    if (!body.trouble().empty()) co_return refuse(call, body.trouble());
    co_return co_await operation.answer(call, body);
  }
  refuse(call, "NotImplemented");
}

}  // namespace kivo::guests::storage
