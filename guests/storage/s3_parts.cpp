#include <algorithm>

#include "guests/storage/s3.h"

namespace kivo::guests::storage::s3 {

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

namespace {

Task<Rows> find_upload(Call& call) {
  return call.service.database.ask(
      "select mimetype, cache_control, user_metadata, replaces from storage.uploads"
      " where id = $1 and bucket_id = $2 and name = $3 and not resumable",
      {call.parameter("uploadId"), call.bucket, call.name});
}

Task<bool> has_upload(Call& call) { co_return is_there(call, co_await find_upload(call), "NoSuchUpload"); }

// Keeps a part, in place of an earlier one of the same number.
Task<> keep_part(Call& call, std::string version, std::int64_t size, std::string etag) {
  Transaction change(call.service.database);
  Batch batch;
  batch.add("select from storage.uploads where id = $1 for no key update", {call.parameter("uploadId")});
  batch.add(
      "with old as (select version from storage.upload_parts where upload_id = $1 and number = $2),"
      " kept as (insert into storage.upload_parts (upload_id, number, version, size, etag)"
      "   values ($1, $2, $3, $4, $5) on conflict (upload_id, number) do update"
      "   set version = excluded.version, size = excluded.size, etag = excluded.etag, created_at = now())"
      " select version from old",
      {call.parameter("uploadId"), call.parameter("partNumber"), version, size, etag});
  const Rows old = co_await change.run(std::move(batch));
  const Rows done = co_await commit_without(call.service, change, {old.count() ? old.text(0) : ""});
  if (done.failed()) {
    if (!is_unknown(done)) remove_version(version);
    if (done.code == "23503") co_return refuse(call, "NoSuchUpload");
    co_return refuse(call, refusal_of(done));
  }  // it stays in doubt: its row can go in many ways
  call.response.headers.set("ETag", "\"" + etag + "\"");
}

bool is_part_number(Call& call) {
  const auto number = whole_number(call.parameter("partNumber"), 10000);
  if (number && *number) return true;
  refuse(call, "InvalidArgument", "partNumber is a number from 1 to 10000");
  return false;
}

}  // namespace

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

namespace {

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

}  // namespace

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
  const std::string host = call.header("x-forwarded-host"),
                    place = host.empty() ? "" : call.header("x-forwarded-proto") + "://" + host;
  answer(call, "CompleteMultipartUploadResult",
         xml::element("Location", place + call.service.s3_prefix + call.request.path) +
             xml::element("Bucket", call.bucket) + xml::element("Key", call.name) +
             xml::element("ETag", "\"" + etag + "\""));
}

Task<> abort_parts(Call& call, SignedBody&) {
  if (!co_await has_upload(call)) co_return;
  Transaction change(call.service.database);
  Ended ended = co_await end_upload(change, call.parameter("uploadId"));
  if (ended.refusal) co_return refuse(call, ended.refusal);
  const Rows done = co_await commit_without(call.service, change, std::move(ended.versions));
  if (done.failed()) co_return refuse(call, refusal_of(done));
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
  if (!call.parameter("delimiter").empty())
    co_return refuse(call, "NotImplemented", "This parameter isn't supported: delimiter");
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

}  // namespace kivo::guests::storage::s3
