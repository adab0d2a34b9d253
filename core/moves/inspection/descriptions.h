// Descriptions of a database, which differ only when the databases do.
#pragma once

#include <string>
#include <vector>

#include "common/record.h"
#include "core/moves/inspection/plan.h"
#include "core/moves/inspection/reader.h"

namespace kivo::moves {

// The schemas of the application, in order.
Task<std::vector<std::string>> list_schemas(const Reader& reader);

// Of each: its relations, and digests of all that is defined in it, by names for people.
Task<Json> describe_schemas(const Reader& reader);

// For SQL: the number of a relation's rows, and a digest that is the same for the same rows in whatever
// order.
std::string digest_of(const std::string& relation);

// That of each table, and where sequences stand: all that a dump has, so neither generated columns nor what
// materialized views hold. `as_moved`: as it will be where only the selection has arrived.
Task<Json> digest_contents(const Reader& reader, Selection selection, bool as_moved);

// Who may do what, as the statements that bring it about: for the roles that requests act as.
Task<std::vector<std::string>> read_permissions(const Reader& reader);

// Likewise, on the platform's own tables.
Task<std::vector<std::string>> read_platform_permissions(const Reader& reader);

// What the application has added to the platform's own tables: triggers, policies, and the tables whose
// changes clients may follow. As statements, too.
Task<std::vector<std::string>> read_customizations(const Reader& reader);

// A digest of each object in the platform's schemas, by a name for people: "column auth.users.email".
Task<Json> digest_managed_schemas(const Reader& reader);

// For SQL: a file's size, or null where its row doesn't say.
inline constexpr std::string_view file_size =
    "CASE WHEN metadata->>'size' ~ '^[0-9]{1,18}$' THEN (metadata->>'size')::bigint END";

// A file in the project's storage.
struct Object {
  std::string bucket, name;
  std::uint64_t size = 0;
  std::optional<std::string> owner_id;
  std::string content_type, cache_control;
  std::string user_metadata;  // JSON as the database writes it, with all digits; cut where it's too long
};
BOOST_DESCRIBE_STRUCT(Object, (), (bucket, name, size, owner_id, content_type, cache_control, user_metadata))

Task<> read_objects(const Reader& reader, std::function<void(Object)> take);  // sorted
Task<Json> read_buckets(const Reader& reader);  // with "id", "name", "public" and their limits

}  // namespace kivo::moves
