// What lies in a bucket.
#pragma once

#include "guests/storage/call.h"

namespace kivo::guests::storage {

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
