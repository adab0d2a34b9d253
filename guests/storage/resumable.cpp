// Uploads that go on where they were cut off (tus 1.0.0).
#include <algorithm>
#include <map>

#include "guests/storage/calls.h"
#include "guests/storage/files.h"
#include "guests/storage/objects.h"

namespace kivo::guests::storage {
namespace {

// A request that writes an upload right now, for as long as this lives.
struct Writing;
std::map<std::string, Writing*> busy;
Signal ended;

struct Writing {
  const std::string id;
  Request& request;
  const bool alone;
  bool complete = false;  // all has come, and the database is asked to take it
  Writing(std::string upload, Request& request)
      : id(std::move(upload)), request(request), alone(busy.emplace(id, this).second) {}
  Writing(const Writing&) = delete;
  ~Writing() {
    if (alone) busy.erase(id);
    ended.raise();
  }
};

struct Upload {
  Draft draft;
  std::string expires;
  bool complete;
  std::int64_t offset = 0;
};

bool check_version(const Call& call) {
  call.response.headers.set("Tus-Resumable", "1.0.0");
  call.response.headers.set("Cache-Control", "no-store");
  if (call.header("tus-resumable") == "1.0.0") return true;
  call.response.headers.set("Tus-Version", "1.0.0");
  call.refuse(412, "InvalidRequest", "Tus-Resumable has to be 1.0.0");
  return false;
}

// Waits until nobody writes the upload any more; `complete`: only for one that becomes an object. False after
// the limit.
Task<bool> wait_for(std::string id, bool complete, Time limit) {
  while (true) {
    const auto other = busy.find(id);
    if (other == busy.end() || (complete && !other->second->complete)) co_return true;
    if (!co_await ended.wait(limit)) co_return false;
  }
}

// Each upload belongs to who began it; or refuses. A complete one is known for as long as its object is
// there: a client that has missed the last answer asks how far it came. As long as there is no object, its
// last byte is still wanted, though all may have come: so clients try again what the database has refused.
Task<std::optional<Upload>> find_upload(Call& call) {
  co_await wait_for(call.name, true, now() + 10 * second);
  for (int tries = 2; tries; --tries) {  // it may become an object while we ask
    const Rows row = co_await call.service.database.ask(
        "select bucket_id, name, size, mimetype, cache_control, user_metadata, replaces,"
        " to_char((created_at + interval '1 day') at time zone 'UTC', 'Dy, DD Mon YYYY HH24:MI:SS \"GMT\"'),"
        " exists (select from storage.objects o"
        "   where o.bucket_id = u.bucket_id and o.name collate \"C\" = u.name and version = u.id)"
        " from storage.uploads u where id = $1 and resumable and role = $2 and coalesce(owner_id, '') = $3"
        " and created_at > now() - interval '1 day'",
        {call.name, call.caller.role, owner_of(call.caller)});
    if (row.failed()) {
      call.refuse(row);
      co_return std::nullopt;
    }
    if (!row.count()) break;
    Upload upload{.draft = {.bucket = row.text(0),
                            .name = row.text(0, 1),
                            .type = row.text(0, 3),
                            .cache_control = row.text(0, 4),
                            .metadata = row.text(0, 5),
                            .replaces = row.text(0, 6) == "t",
                            .size = whole_number(row.text(0, 2)).value_or(0)},
                  .expires = row.text(0, 7),
                  .complete = row.text(0, 8) == "t"};
    const std::int64_t size = upload.draft.size;
    const auto writer = busy.find(call.name);
    const bool here_whole = writer != busy.end() && writer->second->complete;
    const std::int64_t here = here_whole ? size : Growing::size(call.name);
    upload.offset = upload.complete ? size : std::min(here, std::max<std::int64_t>(size - 1, 0));
    if (upload.offset >= 0) co_return upload;
  }
  call.refuse(404, "not_found", "There is no such upload, or not any more");
  co_return std::nullopt;
}

// The same for who changes it. A client that has lost its connection is back before we notice that it left.
Task<std::optional<Upload>> take_upload(Call& call) {
  auto upload = co_await find_upload(call);
  const auto other = busy.find(call.name);
  if (!upload || other == busy.end()) co_return upload;
  other->second->request.hang_up();
  if (co_await wait_for(call.name, false, now() + 5 * second)) co_return co_await find_upload(call);
  call.refuse(423, "InvalidRequest", "Another request writes this upload");
  co_return std::nullopt;
}

Task<> forget(Service& service, std::string id) {
  co_await service.database.ask("delete from storage.uploads where id = $1", {id});
  Growing::remove(id);
}

// Takes what the body brings, and makes the object once all of it is there.
Task<> take_more(Call& call, std::string id, Upload upload) {
  Writing writing(id, call.request);
  if (!writing.alone) co_return call.refuse(423, "InvalidRequest", "Another request writes this upload");
  std::int64_t size = upload.offset;
  if (Growing::size(id) != size && !Growing::cut(id, size)) co_return call.refuse(disk_refuses);
  while (true) {
    const std::string_view piece = co_await call.request.read();
    if (piece.empty()) break;
    if (size + std::int64_t(piece.size()) > upload.draft.size)
      co_return call.refuse(413, "Payload too large", "This is more than Upload-Length said");
    if (!Growing::add(id, piece)) co_return call.refuse(disk_refuses);
    size += std::int64_t(piece.size());
  }
  // What came before the line broke is kept: the client goes on from there.
  if (size == upload.draft.size && !call.request.trouble()) {
    writing.complete = true;
    if (!Growing::save(id)) co_return call.refuse(disk_refuses);
    upload.draft.grows = true;
    upload.draft.version = id;
    upload.draft.etag = tag_without_sum(id);
    const Stored stored = co_await store_object(call.service, call.caller, upload.draft);
    if (stored.refusal) co_return call.refuse(stored.refusal);
  }
  call.response.headers.set("Upload-Offset", std::to_string(size));
  call.response.headers.set("Upload-Expires", upload.expires);
}

}  // namespace

Task<> tell_abilities(Call& call) {
  call.response.status = 204;
  call.response.headers.set("Tus-Resumable", "1.0.0");
  call.response.headers.set("Tus-Version", "1.0.0");
  call.response.headers.set("Tus-Extension", "creation,creation-with-upload,termination,expiration");
  call.response.headers.set("Tus-Max-Size", std::to_string(call.service.largest));
  co_return;
}

Task<> begin_upload(Call& call) {
  if (!check_version(call)) co_return;
  const auto size = whole_number(call.header("upload-length"));
  if (!size) co_return call.refuse(400, "InvalidRequest", "Upload-Length is missing");
  Draft draft{.replaces = lower_ascii(call.header("x-upsert")) == "true", .size = *size};
  const std::string sent = call.header("upload-metadata");
  for (std::string_view list = sent; !list.empty();) {
    std::string_view value = trim_blanks(cut(list, ','));
    const std::string_view name = cut(value, ' ');
    auto text = from_base64(trim_blanks(value));
    if (!text || !is_utf8(*text) || text->find('\0') != text->npos)
      co_return call.refuse(400, "InvalidRequest", "Upload-Metadata has names with values in base64");
    if (name == "bucketName")
      draft.bucket = *text;
    else if (name == "objectName")
      draft.name = *text;
    else if (name == "contentType")
      draft.type = *text;
    else if (name == "cacheControl")
      draft.cache_control = whole_number(*text) ? "max-age=" + *text : *text;
    else if (name == "metadata")
      draft.metadata = *text;
    else
      co_return call.refuse(400, "InvalidRequest", "Unknown name in Upload-Metadata: " + std::string(name));
  }
  if (!is_name(draft.name)) co_return call.refuse(400, "InvalidKey", "An object can't have this name");
  if (const Refusal why = co_await try_object(call.service, call.caller, draft)) co_return call.refuse(why);

  const std::string id = random_name();
  const Rows made = co_await call.service.database.ask(
      "insert into storage.uploads (id, resumable, bucket_id, name, size, mimetype, cache_control, user_metadata,"
      " replaces, role, owner_id) values ($1, true, $2, $3, $4, $5, $6, nullif($7, '')::jsonb, $8, $9, $10)",
      {id, draft.bucket, draft.name, draft.size, draft.type, draft.cache_control, draft.metadata,
       draft.replaces, call.caller.role, owner_of(call.caller)});
  if (made.failed()) co_return call.refuse(made);
  if (!Growing::begin(id)) co_return call.refuse(disk_refuses);
  call.response.status = 201;
  call.response.headers.set("Location", call.service.uploads_path + "/" + id);
  call.name = id;
  if (auto upload = co_await find_upload(call)) co_await take_more(call, id, std::move(*upload));
  // Without this answer nobody knows its address.
  if (call.response.status != 201) co_await forget(call.service, id);
}

Task<> tell_upload(Call& call) {
  if (!check_version(call)) co_return;
  const auto upload = co_await find_upload(call);
  if (!upload) co_return;
  call.response.headers.set("Upload-Offset", std::to_string(upload->offset));
  call.response.headers.set("Upload-Length", std::to_string(upload->draft.size));
  call.response.headers.set("Upload-Expires", upload->expires);
}

Task<> continue_upload(Call& call) {
  if (!check_version(call)) co_return;
  if (call.header("content-type") != "application/offset+octet-stream")
    co_return call.refuse(415, "InvalidRequest", "Content-Type has to be application/offset+octet-stream");
  auto upload = co_await take_upload(call);
  if (!upload) co_return;
  if (whole_number(call.header("upload-offset")) != upload->offset)
    co_return call.refuse(409, "InvalidRequest", "Upload-Offset isn't where the upload ended");
  call.response.status = 204;
  if (!upload->complete) co_return co_await take_more(call, call.name, std::move(*upload));
  call.response.headers.set("Upload-Offset", std::to_string(upload->offset));
}

Task<> abort_upload(Call& call) {
  if (!check_version(call)) co_return;
  const auto upload = co_await take_upload(call);
  if (!upload) co_return;
  if (upload->complete) co_return call.refuse(409, "InvalidRequest", "This upload is complete");
  co_await forget(call.service, call.name);
  call.response.status = 204;
}

namespace {

Task<> end_old_uploads(Service& service) {
  Transaction change(service.database);
  const Rows old = co_await change.ask(
      "with old as (select id from storage.uploads"
      "    where created_at < now() - case when resumable then interval '1 day' else interval '7 days' end),"
      "  parts as (select version from storage.upload_parts where upload_id in (select id from old)),"
      "  gone as (delete from storage.uploads where id in (select id from old))"
      " select id, false from old union all select version, true from parts");
  std::vector<std::string> parts;
  for (size_t row = 0; row < old.count(); ++row)
    if (old.text(row, 1) == "t") parts.push_back(old.text(row));
  const Rows done = co_await commit_without(service, change, std::move(parts));
  for (size_t row = 0; !done.failed() && row < old.count(); ++row)
    if (old.text(row, 1) != "t") Growing::remove(old.text(row));
}

}  // namespace

Task<> tidy_uploads(Service& service) {
  while (true) {
    co_await end_old_uploads(service);
    co_await sleep_until(now() + 60 * minute);
  }
}

}  // namespace kivo::guests::storage
