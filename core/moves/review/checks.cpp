/*
 * Looks for what would stop a move and appends a sentence for each case to the inventory's
 * obstacles. The three checks don't depend on one another: one compares digests with a baseline,
 * one runs the query of obstacles.sql over what the selection takes along, and one goes through
 * the files. They add to the list and remove nothing, so their order shows in the review.
 */
#include "core/moves/review/checks.h"

#include "common/error.h"
#include "common/text_file.h"
#include "core/moves/belongings/storage.h"
#include "core/moves/inspection/names.h"

KIVO_TEXT_FILE(obstacles_sql, "core/moves/review/obstacles.sql");

namespace kivo::moves {

Task<> check_managed_schemas(const Reader& source, const Json& baseline, Inventory& inventory) {
  const Json digests = co_await digest_managed_schemas(source);
  // Usually all there is to do. Past this point a general sentence comes first, then the schemas
  // by name.
  if (digests == baseline) co_return;
  inventory.obstacles.push_back(
      "The platform’s own schemas aren’t as managed-schema.json has them. If you’ve changed nothing there "
      "yourself, the services are newer than that file: write it anew with build/managed-schema");
  // Also catches a name the baseline doesn't have, as null differs from its digest. Names that
  // only the baseline has need the second loop.
  for (const auto& [name, digest] : digests.items())
    if (baseline.value(name, Json()) != digest)
      inventory.obstacles.push_back(name + ": it isn’t as the platform made it");
  for (const auto& [name, digest] : baseline.items())
    if (!digests.contains(name)) inventory.obstacles.push_back(name + ": it’s missing here");
}

Task<> check_things(const Reader& source, const Selection& selection, Inventory& inventory) {
  // No list of IDs means all buckets, but an empty list means none, as nothing equals ANY of an
  // empty array.
  const std::string buckets =
                        selection.bucket_ids ? "id=ANY(" + text_array(*selection.bucket_ids) + ")" : "true",
                    files = selection.files ? "bucket_id IN (SELECT id FROM moved_buckets)" : "false";
  // obstacles.sql is placed inside this query and can read application, moved_buckets and
  // moved_files. Files are found through moved_buckets, so without buckets there are none, even if
  // files are selected.
  const Json found = co_await source.ask(
      "WITH application AS (SELECT * FROM pg_namespace n WHERE " + is_application() +
      "),moved_buckets AS (SELECT * FROM storage.buckets WHERE " + (selection.buckets ? buckets : "false") +
      "),moved_files AS (SELECT * FROM storage.objects WHERE " + files + "),obstacles(sentence) AS (" +
      obstacles_sql + ") SELECT coalesce(json_agg(sentence),'[]'::json) FROM obstacles");
  for (std::string& sentence : record::from_json<std::vector<std::string>>(found))
    inventory.obstacles.push_back(std::move(sentence));
}

Task<> check_files(const Reader& source, Destination destination, const HostedSettings& hosted,
                   const Selection& selection, Inventory& inventory) {
  std::string owner;  // of one file, who stands for all
  // A position, not an iterator, because the sentences added below may move the vector's memory.
  const auto before = std::ptrdiff_t(inventory.obstacles.size());
  co_await read_objects(source, [&](const Object& object) {
    if (!selection.includes_bucket(object.bucket)) return;
    const std::string file = "File " + object.bucket + "/" + object.name + ": ";
    try {
      check_object(object);
    } catch (const Error& error) {
      inventory.obstacles.push_back(file + error.message());
    }
    if (hosted.largest_file && object.size > *hosted.largest_file)
      inventory.obstacles.push_back(file + "the hosted project doesn’t allow files that large");
    if (owner.empty()) owner = object.owner_id.value_or("");
  });
  // Without a file that has an owner there is nothing to lose, and the destination's storage isn't
  // opened.
  if (owner.empty()) co_return;
  try {
    co_await check_owner(co_await open_storage(destination, true), owner);
  } catch (const Error& error) {
    // First, as what is said of single files may be too much to be shown.
    inventory.obstacles.insert(inventory.obstacles.begin() + before,
                               "Files would lose their owners. " + error.message());
  }
}

}  // namespace kivo::moves
