// Signed S3 requests (Signature V4), and bodies that come with them.
#pragma once

#include <list>

#include "guests/storage/call.h"
#include "guests/storage/checksum.h"

namespace kivo::guests::storage {

struct Signature {
  std::string error;  // an S3 code, if the request isn't to be trusted
  std::string key, date, scope, value;
  std::string content;  // what the signature says of the body
};
bool is_signed(const Call& call);
Signature check_signature(const Call& call);

// The body of a signed request, freed from the form in which it was sent, and compared with its checksums.
class SignedBody {
 public:
  // What completes an upload comes with checksums of the object, which aren't the body's.
  SignedBody(Request& request, Signature signature, bool completes = false);

  // The next part, which lasts until the next call. Empty at the end, and when there is trouble().
  Task<std::string_view> read();
  Task<std::optional<std::string>> text(size_t most);
  const std::string& trouble() const { return trouble_; }  // an S3 code

  std::optional<std::int64_t> size() const { return size_; }

 private:
  struct Expected {
    std::string name, value;  // the latter may come behind the body
    Checksum sum;
  };
  Task<bool> fill();
  Task<std::optional<std::string>> line();
  Task<bool> begin_chunk();
  Task<bool> end_chunk();
  Task<bool> read_trailers();
  bool fail(const char* code);
  bool verify();
  std::string sign(std::string_view what, std::string_view hashes) const;
  std::string_view take(std::string_view part);

  Request& request_;
  Signature signature_;
  const bool chunked_, signed_chunks_;
  std::optional<std::int64_t> size_;
  std::list<Expected> expected_;
  std::string_view piece_;  // that has come, and isn't used up
  std::int64_t left_ = 0;   // of the chunk
  bool in_chunk_ = false, ended_ = false;
  std::string chunk_signature_, trouble_;
  std::optional<Hash> chunk_;
};

}  // namespace kivo::guests::storage
