#include "core/moves/inspection/plan.h"

#include <algorithm>

#include "common/failures.h"
#include "core/moves/inspection/names.h"

namespace kivo::moves {

std::string Table::quoted() const { return identifier(schema) + "." + identifier(name); }

bool Selection::includes_table(const Table& table) const {
  return application_data && (!data_tables || std::ranges::count(*data_tables, table));
}

bool Selection::includes_bucket(const std::string& id) const {
  return buckets && (!bucket_ids || std::ranges::count(*bucket_ids, id));
}

void shorten(std::vector<std::string>& list) {
  constexpr std::size_t most = 1000, longest = 128 << 10;
  std::size_t kept = 0;
  for (std::size_t size = 0; kept < list.size() && (size += list[kept].size()) <= longest;) kept++;
  // The last one takes no more room than such an end, which it may be.
  if (kept == list.size() && kept <= most + 1) return;
  kept = std::min(kept, most);
  const std::string rest = "and " + std::to_string(list.size() - kept) + " more";
  list.resize(kept);
  list.push_back(rest);
}

void check_unchanged(const Plan& plan, std::uint64_t source_revision, const std::string& source_fingerprint,
                     const Target& target) {
  if (plan.format != 1) throw Error("Unsupported migration plan format");
  if (!plan.blockers.empty()) throw Error("Resolve migration blockers before starting");
  if (plan.source_revision != source_revision || plan.inventory.fingerprint != source_fingerprint)
    throw named_error("source_changed");
  if (plan.target.fingerprint != target.fingerprint || !target.empty)
    throw named_error("destination_changed");
}

}  // namespace kivo::moves
