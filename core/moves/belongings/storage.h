// Files and buckets of a project, as its service key may use them.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "core/moves/inspection/descriptions.h"
#include "core/moves/inspection/destination.h"
#include "core/moves/run/runs.h"

namespace kivo::moves {

Storage local_storage(const records::ConnectionDetails& details);

// With the keys that the platform gives out; to store files in the name of their owners takes one more.
Task<Storage> open_storage(const Destination& destination, bool for_owners);

// Throws where no project would take the file, because of its name or of what is kept with it.
void check_object(const Object& object);

// Throws where the user couldn't own a file.
Task<> check_owner(const Storage& storage, std::string owner);

// As the project's database describes them. They are private until they're published.
Task<> create_bucket(const Storage& storage, const Json& bucket);
Task<> publish_bucket(const Storage& storage, const Json& bucket);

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

}  // namespace kivo::moves
