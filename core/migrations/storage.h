// Files and buckets of a project, as its service key may use them.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "common/https/client.h"
#include "core/migrations/descriptions.h"

namespace kivo::migrations {

struct Storage {
  std::string address;         // of the project's API
  std::string upload_address;  // where large files go
  std::string host = {};       // by which the gateway of this machine knows the project
  std::string key = {};
  std::string owner_secret = {};  // to store files in the name of their owners
  https::Line line = {};          // for many files, one after another
};

Storage local_storage(const records::ConnectionDetails& details);

// Throws where no project would take the file, because of its name or its type.
void check_object(const Object& object);

// Throws where the user couldn't own a file.
Task<> check_owner(const Storage& storage, std::string owner);

// As the project's database describes them. They are private until they're published.
Task<> create_bucket(const Storage& storage, const Json& bucket);
Task<> publish_bucket(const Storage& storage, const Json& bucket);

// Says what a file was when it was copied.
struct Receipt {
  std::string bucket, name;
  std::uint64_t bytes = 0;
  std::string sha256;

  bool operator==(const Receipt&) const = default;
};
BOOST_DESCRIBE_STRUCT(Receipt, (), (bucket, name, bytes, sha256))

// Of the file that is there, if there is one.
Task<std::optional<Receipt>> read_back(const Storage& storage, const Object& object);

// Throws where the file isn't there, or isn't the same any more.
Task<> verify_file(const Storage& storage, const Object& object, const Receipt& receipt);

// Copies a file without replacing another, and reads it back. A large one goes on where an earlier attempt
// ended.
struct Copying {
  std::filesystem::path folder, stage;           // of the move, and for what is only needed now
  std::function<void()> check_stop;              // called at every point where it can end, from any thread
  std::function<void(const Receipt&)> announce;  // before anything is sent; may take its time
};
Task<Receipt> copy_file(const Storage& source, const Storage& destination, const Object& object,
                        const Copying& copying);

}  // namespace kivo::migrations
