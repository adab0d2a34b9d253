#include "guests/storage/objects.h"

#include <algorithm>
#include <set>
#include <utility>

#include "common/file_metadata.h"
#include "guests/lib/crypto.h"

namespace kivo::guests::storage {
namespace {

void add_row(Batch& batch, const Draft& draft, const std::string& owner, const std::string& id, bool fresh) {
  const std::string metadata =
      " jsonb_build_object('eTag', '\"' || $4::text || '\"', 'size', $5::bigint, 'mimetype', $6::text,"
      " 'cacheControl', $7::text, 'lastModified', now(), 'contentLength', $5::bigint, 'httpStatusCode', 200)";
  const std::string kept = draft.metadata.empty() ? "null" : draft.metadata;
  // Whoever writes an object needn't be able to read it: so the row is not asked back.
  if (fresh)
    batch.add(
        "insert into storage.objects (bucket_id, name, version, metadata, user_metadata, owner_id, owner, id)"
        " values ($1, $2, $3," +
            metadata +
            ", nullif($8::jsonb, 'null'), nullif($9, ''),"
            " case when $9 ~* '^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$' then $9::uuid end, $10)",
        {draft.bucket, draft.name, draft.version, draft.etag, draft.size, draft.type, draft.cache_control,
         kept, owner, id});
  else
    batch.add("update storage.objects set version = $3, metadata =" + metadata +
                  ", user_metadata = nullif($8::jsonb, 'null'), updated_at = now(), last_accessed_at = now()"
                  " where bucket_id = $1 and name collate \"C\" = $2",
              {draft.bucket, draft.name, draft.version, draft.etag, draft.size, draft.type,
               draft.cache_control, kept});
}

void add_search(Batch& batch, const std::string& bucket, const std::string& name) {
  batch.add(
      "select version, metadata ->> 'mimetype', metadata ->> 'cacheControl', metadata ->> 'eTag',"
      " to_char(updated_at at time zone 'UTC', 'Dy, DD Mon YYYY HH24:MI:SS \"GMT\"'), user_metadata,"
      " metadata ->> 'size' from storage.objects where bucket_id = $1 and name collate \"C\" = $2",
      {bucket, name});
}

Found found_in(const Rows& row) {
  if (row.failed()) return {.refusal = refusal_of(row)};
  if (!row.count()) return {.refusal = {404, "not_found", "Object not found"}};
  return {.version = row.text(0),
          .type = read_media_type(row.text(0, 1)).value_or(any_type),
          .cache_control = row.text(0, 2),
          .etag = row.text(0, 3),
          .date = row.text(0, 4),
          .metadata = row.text(0, 5),
          .size = whole_number(row.text(0, 6))};
}

// Whether the bucket takes a file of this size and type. Its rules hold for whatever comes in, also from
// elsewhere in the project.
struct Rules {
  Refusal refusal = {};
  bool open = false;  // to everybody
};
Task<Rules> ask_bucket(Transaction& change, std::string bucket, std::int64_t size, std::string type) {
  const Rows rules = co_await change.ask(
      "select $2::bigint <= coalesce(file_size_limit, $2::bigint), coalesce(allowed_mime_types, '{}') = '{}'"
      "   or exists (select from unnest(allowed_mime_types) type where type in ($3, '*/*')"
      "     or type = split_part($3, '/', 1) || '/*'), public from storage.buckets where id = $1",
      {bucket, size, without_parameters(type)});
  if (rules.failed()) co_return Rules{refusal_of(rules)};
  if (!rules.count()) co_return Rules{{404, "Bucket not found", "Bucket not found"}};
  if (rules.text(0) != "t") co_return Rules{too_large};
  if (rules.text(0, 1) != "t")
    co_return Rules{{415, "invalid_mime_type", "The bucket doesn't take this type of file"}};
  co_return Rules{.open = rules.text(0, 2) == "t"};
}

// A refusal of something that the caller, whose rights the transaction has, can't see. Who may put nothing
// there either gets the same answer as if nothing was there.
Task<Refusal> refuse_unseen(Transaction& change, Draft draft, std::string owner, Refusal refusal) {
  Batch batch;
  add_row(batch, draft, owner, random_uuid(), true);
  const Rows written = co_await change.run(std::move(batch));
  co_return written.code == "42501" ? refusal_of(written) : refusal;
}

// Everything that comes before the commit.
struct Trial {
  Refusal refusal = {};
  std::string id = {}, old_version = {};
};
Task<Trial> write_row(Transaction& change, const Service& service, Caller caller, Draft draft) {
  auto refused = [](int status, const char* error, const std::string& message) {
    return Trial{.refusal = {status, error, message}};
  };
  const auto type = read_media_type(draft.type.empty() ? any_type : draft.type);
  if (!type) co_return refused(415, "invalid_mime_type", "This is no type of a file: " + draft.type);
  draft.type = *type;
  if (draft.size > service.largest) co_return Trial{.refusal = too_large};
  const Rules bucket = co_await ask_bucket(change, draft.bucket, draft.size, draft.type);
  if (bucket.refusal) co_return Trial{.refusal = bucket.refusal};
  if (draft.open && !bucket.open)
    co_return refused(400, "AccessControlListNotSupported",
                      "Only what is in public buckets is for everybody");

  const Rows old = co_await change.ask(
      "select id, version from storage.objects where bucket_id = $1 and name collate \"C\" = $2 for update",
      {draft.bucket, draft.name});
  if (old.failed()) co_return Trial{.refusal = refusal_of(old)};

  Trial trial{.id = old.count() ? old.text(0) : random_uuid(),
              .old_version = old.count() ? old.text(0, 1) : ""};
  Batch batch(caller);     // whose rights all that follows has, too
  if (draft.conditions) {  // which nobody can use to find out about what he may not see
    add_search(batch, draft.bucket, draft.name);
    const Found seen = found_in(co_await change.run(std::exchange(batch, {})));
    const bool none = seen.refusal.status == 404;
    if (seen.refusal && !none) co_return Trial{.refusal = seen.refusal};
    if (none && (old.count() || !draft.conditions.hold_for_none()))
      co_return Trial{.refusal = co_await refuse_unseen(change, draft, owner_of(caller), unfit)};
    if (!none && draft.conditions.judge(seen.etag, seen.date)) co_return Trial{.refusal = unfit};
  }
  // Whether he may put something there counts before what is there.
  add_row(batch, draft, owner_of(caller), trial.id, !old.count() || !draft.replaces);
  const Rows written = co_await change.run(std::move(batch));
  if (written.failed())
    trial.refusal = refusal_of(written);
  else if (!written.affected)
    trial.refusal = co_await refuse_unseen(change, draft, owner_of(caller),
                                           {403, "Unauthorized", "The policies don't allow to replace this"});
  co_return trial;
}

// Who replaces an object may find none, and then that somebody else was quicker to make it.
bool came_late(const Trial& trial, const Draft& draft) {
  return draft.replaces && trial.refusal.status == 409;
}

Task<Refusal> judge_metadata(Transaction& change, std::string metadata) {
  const Refusal wrong{400, "InvalidRequest", "Metadata is a JSON object of at most 2 KiB"};
  const auto read = Json::read(metadata);
  // A few signs can be a long number, so even those aren't taken that are much too many.
  if (!read || !read->is_object() || metadata.size() > 4 * largest_file_metadata) co_return wrong;
  const Rows fits =
      co_await change.ask("select octet_length($1::jsonb::text) <= $2", {metadata, largest_file_metadata});
  co_return fits.failed() ? refusal_of(fits) : fits.text(0) == "t" ? Refusal{} : wrong;
}

}  // namespace

Task<Refusal> try_object(Service& service, Caller caller, Draft draft) {
  Transaction undone(service.database, {.address = caller.address});
  if (!draft.metadata.empty())
    if (const Refusal why = co_await judge_metadata(undone, draft.metadata)) co_return why;
  const Trial trial = co_await write_row(undone, service, caller, draft);
  co_return came_late(trial, draft) ? Refusal{} : trial.refusal;
}

Task<Stored> store_object(Service& service, Caller caller, Draft draft) {
  for (int tries = 5;; --tries) {
    Transaction change(service.database, {.address = caller.address});
    Ended upload;
    if (!draft.upload.empty()) upload = co_await end_upload(change, draft.upload);
    Trial trial{.refusal = upload.refusal};
    if (!trial.refusal) trial = co_await write_row(change, service, caller, draft);
    if (came_late(trial, draft) && tries) continue;
    if (!trial.refusal && draft.grows && !Growing::keep(draft.version)) trial.refusal = disk_refuses;
    if (!trial.refusal) {
      std::vector<std::string> replaced = std::move(upload.versions);
      replaced.push_back(trial.old_version);
      const Rows done = co_await commit_without(service, change, std::move(replaced));
      if (!done.failed()) {
        trust_version(draft.version);
        co_return Stored{{}, trial.id};
      }
      trial.refusal = refusal_of(done);
      if (is_unknown(done)) co_return Stored{trial.refusal, ""};
    }
    draft.grows ? Growing::go_on(draft.version) : remove_version(draft.version);
    co_return Stored{trial.refusal, ""};
  }
}

Task<Rows> commit_without(Service& service, Transaction& change, std::vector<std::string> versions) {
  // Then they keep their rows, and are in no doubt.
  if (change.failed()) co_return co_await change.commit();
  constexpr size_t step = 100;  // after which others have a turn
  std::erase(versions, "");
  std::string all;
  for (size_t i = 0; i < versions.size(); ++i) {
    if (i % step == step - 1) co_await SpareTime();
    doubt_version(versions[i]);
    all += (all.empty() ? "" : ",") + versions[i];
  }
  Rows done = co_await change.commit();
  if (done.failed() || versions.empty()) co_return std::move(done);
  // People's own triggers and SQL copy rows, into a waste bin say: those have the same file.
  const Rows others = co_await service.database.ask(
      "select version from storage.objects where version = any(string_to_array($1, ','))", {all});
  if (others.failed()) co_return std::move(done);  // the next run decides
  std::set<std::string> kept;
  for (size_t row = 0; row < others.count(); ++row) kept.insert(others.text(row));
  for (size_t i = 0; i < versions.size(); ++i) {
    if (i % step == step - 1) co_await SpareTime();
    kept.contains(versions[i]) ? trust_version(versions[i]) : remove_version(versions[i]);
  }
  co_return std::move(done);
}

Task<Found> find_object(Service& service, Caller caller, std::string bucket, std::string name) {
  Batch batch(caller);
  batch.while_there(caller);
  add_search(batch, bucket, name);
  const auto results = co_await service.database.run(std::move(batch));
  co_return found_in(results.back());
}

Task<Opened> open_object(Service& service, Caller caller, std::string bucket, std::string name) {
  // Somebody may replace it just now.
  for (int tries = 5;; --tries) {
    Opened opened{co_await find_object(service, caller, bucket, name)};
    if (opened.found.refusal) co_return std::move(opened);
    opened.file = std::make_unique<OpenFile>(opened.found.version);
    if (*opened.file) {
      if (opened.found.size.value_or(opened.file->size) != opened.file->size)
        opened.found.refusal = {500, "InternalError",
                                "The file is damaged: it doesn't have its size any more"};
      co_return std::move(opened);
    }
    if (!tries) co_return Opened{{.refusal = {404, "not_found", "Object not found"}}};
  }
}

Task<bool> append(NewFile& file, const OpenFile& from, std::int64_t first, std::int64_t end) {
  std::string space(1 << 20, '\0');
  while (first < end) {
    const std::string_view piece = from.read(first, end, space);
    if (piece.empty() || !file.write(piece)) co_return false;
    first += std::int64_t(piece.size());
    co_await SpareTime();
  }
  co_return true;
}

Task<Stored> copy_object(Service& service, Caller caller, Source source, Draft draft) {
  caller.presence = nullptr;  // who leaves gets his copy
  const auto [found, file] = co_await open_object(service, caller, source.bucket, source.name);
  if (found.refusal) co_return Stored{found.refusal, ""};
  if (source.conditions.judge(found.etag, found.date)) co_return Stored{unfit, ""};
  NewFile copy(false);
  if (!co_await append(copy, *file, 0, file->size) || !copy.keep())
    co_return Stored{{500, "InternalError", "The file can't be copied"}, ""};
  draft.version = copy.version;
  draft.size = copy.size();
  draft.etag =
      found.etag.size() > 2 ? found.etag.substr(1, found.etag.size() - 2) : tag_without_sum(copy.version);
  if (draft.type.empty()) {
    draft.type = found.type;
    draft.cache_control = found.cache_control;
    draft.metadata = found.metadata;
  }
  co_return co_await store_object(service, caller, draft);
}

Task<Stored> move_object(Service& service, Caller caller, Source source, std::string bucket,
                         std::string name) {
  // Of what he may not see nobody learns more, such as how large it is by what a bucket takes.
  const Stored missing{{404, "not_found", "Object not found, or the other bucket doesn't take it"}};
  Transaction change(service.database, {.address = caller.address});
  const Rows file = co_await change.ask(
      "select coalesce((metadata ->> 'size')::bigint, 0), metadata ->> 'mimetype' from storage.objects"
      " where bucket_id = $1 and name collate \"C\" = $2 for update",
      {source.bucket, source.name});
  if (file.failed()) co_return Stored{refusal_of(file)};
  if (!file.count()) co_return missing;
  if (bucket != source.bucket) {
    const Rules rules = co_await ask_bucket(change, bucket, whole_number(file.text(0)).value_or(0),
                                            read_media_type(file.text(0, 1)).value_or(any_type));
    if (rules.refusal) co_return rules.refusal.status < 500 ? missing : Stored{rules.refusal};
  }
  Batch batch(caller);  // whose rights all that follows has, too
  if (source.conditions) {
    add_search(batch, source.bucket, source.name);
    const Found found = found_in(co_await change.run(std::exchange(batch, {})));
    if (found.refusal) co_return found.refusal.status == 404 ? missing : Stored{found.refusal};
    if (source.conditions.judge(found.etag, found.date)) co_return Stored{unfit};
  }
  batch.add(
      "update storage.objects set bucket_id = $3, name = $4, updated_at = now()"
      " where bucket_id = $1 and name collate \"C\" = $2 returning id",
      {source.bucket, source.name, bucket, name});
  const Rows moved = co_await change.run(std::move(batch));
  if (!moved.failed() && !moved.count()) co_return missing;
  const Rows done = co_await change.commit();
  co_return done.failed() ? Stored{refusal_of(done)} : Stored{{}, moved.text(0)};
}

Task<Refusal> delete_object(Service& service, Caller caller, std::string bucket, std::string name,
                            Conditions conditions) {
  caller.presence = nullptr;  // who leaves has it deleted all the same
  std::optional<std::string> last;
  while (true) {
    const Found found = co_await find_object(service, caller, bucket, name);
    if (found.refusal) co_return found.refusal;
    if (conditions.judge(found.etag, found.date)) co_return unfit;
    if (found.version == last)
      co_return Refusal{403, "Unauthorized", "The policies don't allow to delete this"};
    last = found.version;
    // What was judged is what goes.
    Transaction change(service.database, caller);
    const Rows gone = co_await change.ask(
        "delete from storage.objects where bucket_id = $1 and name collate \"C\" = $2"
        " and coalesce(version, '') = $3",
        {bucket, name, found.version});
    if (!gone.failed() && !gone.affected) continue;
    const Rows done = co_await commit_without(service, change, {found.version});
    co_return done.failed() ? refusal_of(done) : Refusal{};
  }
}

Task<Rows> delete_objects(Service& service, Caller caller, std::string bucket, std::string names) {
  Transaction change(service.database, caller);
  Rows rows = co_await change.ask(
      "with gone as (delete from storage.objects where bucket_id = $1 and name collate \"C\" in"
      "   (select jsonb_array_elements_text($2::jsonb)) returning *)"
      " select coalesce(jsonb_agg(to_jsonb(gone)), '[]'), string_agg(version, ' ') from gone",
      {bucket, names});
  if (rows.failed()) co_return std::move(rows);
  std::vector<std::string> versions;
  const std::string all = rows.text(0, 1);
  for (std::string_view rest = all; !rest.empty();) versions.emplace_back(cut(rest, ' '));
  Rows done = co_await commit_without(service, change, std::move(versions));
  co_return done.failed() ? std::move(done) : std::move(rows);
}

Task<Ended> end_upload(Transaction& change, std::string id) {
  Batch batch;
  batch.add("select from storage.uploads where id = $1 for update", {id});  // no more parts come
  batch.add(
      "with ended as (delete from storage.uploads where id = $1 returning id)"
      " select version from ended left join storage.upload_parts on upload_id = ended.id",
      {id});
  const Rows parts = co_await change.run(std::move(batch));
  if (parts.failed()) co_return Ended{.refusal = refusal_of(parts)};
  if (!parts.count())
    co_return Ended{.refusal = {404, "NoSuchUpload", "There is no such upload, or not any more"}};
  Ended ended;
  for (size_t row = 0; row < parts.count(); ++row) ended.versions.push_back(parts.text(row));
  co_return std::move(ended);
}

Task<Rows> drop_bucket(Service& service, Caller caller, std::string bucket) {
  Transaction change(service.database, {.address = caller.address});
  const Rows begun = co_await change.ask(
      "select u.id, p.version from storage.uploads u left join storage.upload_parts p on p.upload_id = u.id"
      " where u.bucket_id = $1 for update of u",
      {bucket});
  Batch batch(caller);  // whose rights all that follows has, too
  batch.add("delete from storage.buckets where id = $1", {bucket});
  Rows gone = co_await change.run(std::move(batch));
  std::vector<std::string> versions;
  for (size_t row = 0; gone.affected && row < begun.count(); ++row) versions.push_back(begun.text(row, 1));
  Rows done = co_await commit_without(service, change, std::move(versions));
  if (done.failed()) co_return std::move(done);
  for (size_t row = 0; gone.affected && row < begun.count(); ++row) Growing::remove(begun.text(row));
  co_return std::move(gone);
}

}  // namespace kivo::guests::storage
