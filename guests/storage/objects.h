// Objects in the database: the rows that files belong to.
#pragma once

#include "guests/storage/call.h"
#include "guests/storage/files.h"
#include "guests/storage/media_type.h"

namespace kivo::guests::storage {

// What S3's clients say of a file to those who read it. It's kept in the metadata, by these names: the others
// that such clients send are in lower case there.
inline constexpr std::string_view file_headers[] = {"Content-Disposition", "Content-Encoding",
                                                    "Content-Language", "Expires"};

// What an object is to become.
struct Draft {
  std::string bucket, name;
  std::string type = any_type, cache_control = "no-cache";
  std::string metadata = {};   // a JSON object, or ""
  bool open = false;           // meant for everybody, so only for public buckets
  bool replaces = false;       // what is there
  Conditions conditions = {};  // for what is there
  std::int64_t size = 0;
  std::string version = {}, etag = {};
  std::string upload = {};  // in parts, of which it is made: it goes in the same step
  bool grows = false;       // the file, until the row can be stored, and on where it can't
};

// Whether the caller may store it and the bucket takes it, as far as the draft tells. Changes nothing: for
// before a large body comes.
Task<Refusal> try_object(Service& service, Caller caller, Draft draft);

// Stores the row for a file that is kept. After a refusal the file is gone; else the one that it replaces.
struct Stored {
  Refusal refusal = {};
  std::string id = {};
};
Task<Stored> store_object(Service& service, Caller caller, Draft draft);

struct Found {
  Refusal refusal = {};
  std::string version = {}, type = {}, cache_control = {}, etag = {}, date = {}, metadata = {};
  std::optional<std::int64_t> size = {};
};
Task<Found> find_object(Service& service, Caller caller, std::string bucket, std::string name);

// The same with its contents, which stay readable whatever happens to the object meanwhile.
struct Opened {
  Found found;
  std::unique_ptr<OpenFile> file = {};
};
Task<Opened> open_object(Service& service, Caller caller, std::string bucket, std::string name);

const Refusal too_large{413, "Payload too large", "The object exceeded the maximum allowed size"};
const Refusal disk_refuses{503, "InternalError", "The disk refuses the file"};

// For a request whose conditions don't hold.
const Refusal unfit{412, "PreconditionFailed", "The object isn't the one that the request's conditions mean"};

// Appends a part of a file to a new one, and lets others have their turns.
Task<bool> append(NewFile& file, const OpenFile& from, std::int64_t first, std::int64_t end);

// The conditions are for the source. A draft without a type takes over what is told of that.
struct Source {
  std::string bucket, name;
  Conditions conditions = {};
};
Task<Stored> copy_object(Service& service, Caller caller, Source source, Draft draft);

// Gives an object another name, or another bucket that takes it.
Task<Stored> move_object(Service& service, Caller caller, Source source, std::string bucket,
                         std::string name);

Task<Refusal> delete_object(Service& service, Caller caller, std::string bucket, std::string name,
                            Conditions conditions);

// Ends a change by which these versions lose their rows: their files go with it, even if this run is killed.
Task<Rows> commit_without(Service& service, Transaction& change, std::vector<std::string> versions);
inline bool is_unknown(const Rows& done) { return done.code.starts_with("08"); }  // whether it was made

// Deletes what the caller may delete of these names (a JSON array), and gives the rows, as JSON.
Task<Rows> delete_objects(Service& service, Caller caller, std::string bucket, std::string names);

// Ends an upload in parts, with whatever else the transaction does. Its files are to go after that.
struct Ended {
  Refusal refusal = {};
  std::vector<std::string> versions = {};
};
Task<Ended> end_upload(Transaction& change, std::string id);

// Deletes a bucket, if it is empty and the caller may, and with it the uploads to it that are under way.
Task<Rows> drop_bucket(Service& service, Caller caller, std::string bucket);

}  // namespace kivo::guests::storage
