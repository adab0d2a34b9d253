// Objects in the database: the rows that files belong to.
#pragma once

#include "guests/storage/call.h"
#include "guests/storage/files.h"

namespace kivo::guests::storage {

// What an object is to become.
struct Draft {
  std::string bucket, name;
  std::string type = "application/octet-stream", cache_control = "no-cache";
  std::string metadata = {};  // a JSON object, or ""
  bool replaces = false;      // what is there
  std::int64_t size = 0;
  std::string version = {}, etag = {};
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
};
Task<Found> find_object(Service& service, Caller caller, std::string bucket, std::string name);

// Appends a part of a version to a file, and lets others have their turns.
Task<bool> append(NewFile& file, std::string version, std::int64_t first, std::int64_t end);

Task<Stored> copy_object(Service& service, Caller caller, std::string bucket, std::string name, Draft draft);

// Deletes what the caller may delete of these names (a JSON array), and gives the rows, as JSON.
Task<Rows> delete_objects(Service& service, Caller caller, std::string bucket, std::string names);

// Deletes a bucket, if it is empty and the caller may, and with it the uploads to it that are under way.
Task<Rows> drop_bucket(Service& service, Caller caller, std::string bucket);

// A page of names in their order, from behind `after`. What has the delimiter behind the prefix is shown
// once, up to there.
struct Listing {
  std::string bucket, prefix, delimiter, after;
  std::int64_t limit = 1000;
};
struct Listed {
  std::string name;
  bool folder;
  std::string id, size, etag, date, row;
};
struct Page {
  Refusal refusal = {};
  std::vector<Listed> entries = {};
  bool more = false;
};
Task<Page> list_page(Service& service, Caller caller, Listing listing);

}  // namespace kivo::guests::storage
