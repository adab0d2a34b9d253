#include "core/moves/inspection/plan.h"

#include <algorithm>

#include "common/error.h"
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
  constexpr std::size_t most = 1000;
  if (list.size() <= most) return;
  const std::string rest = "and " + std::to_string(list.size() - most) + " more";
  list.resize(most);
  list.push_back(rest);
}

void check_unchanged(const Plan& plan, std::uint64_t source_revision, const std::string& source_fingerprint,
                     const Target& target) {
  if (plan.format != 1) throw Error("Unsupported migration plan format");
  if (!plan.blockers.empty()) throw Error("Resolve migration blockers before starting");
  if (plan.source_revision != source_revision || plan.inventory.fingerprint != source_fingerprint)
    throw Error("Source changed; prepare a new plan");
  if (plan.target.fingerprint != target.fingerprint || !target.empty)
    throw Error("Destination changed; prepare a new plan");
}

Plan make_plan(std::string source_id, std::uint64_t source_revision, Selection selection, Inventory inventory,
               Target target) {
  Plan plan = {.source_id = std::move(source_id),
               .source_revision = source_revision,
               .selection = std::move(selection),
               .inventory = std::move(inventory),
               .target = std::move(target),
               .blockers = {},
               .warnings = {}};
  const Selection& chosen = plan.selection;
  Inventory& source = plan.inventory;
  for (auto* list : {&source.user_references, &source.object_id_references, &source.bucket_references,
                     &source.unsupported, &source.unsupported_account_features})
    shorten(*list);
  struct Rule {
    bool applies;
    const char *code, *message;
    std::vector<std::string> objects = {};
  };
  const Rule blockers[] = {
      {!plan.target.empty, "target_not_empty",
       "Choose a new, empty hosted project. Existing contents will not be overwritten."},
      {source.postgres_major > plan.target.postgres_major, "postgres_downgrade",
       "The destination PostgreSQL version is older than the source."},
      {!source.unsupported.empty(), "unsupported_objects",
       "These source features require a migration adapter before they can be transferred.",
       source.unsupported},
      {chosen.users && !source.unsupported_account_features.empty(), "unsupported_account_state",
       "Account security state cannot be dropped during migration.", source.unsupported_account_features},
      {chosen.application_data && !chosen.users && !source.user_references.empty(), "users_required",
       "Selected application rows reference Auth accounts. Include users or omit application rows.",
       source.user_references},
      {chosen.files && !chosen.buckets, "buckets_required", "Include bucket definitions to transfer files."},
      {chosen.files && source.user_owned_files > 0 && !chosen.users, "storage_users_required",
       "Include Auth accounts to preserve ownership of the selected files."},
      {chosen.application_data && !source.object_id_references.empty(), "storage_object_ids",
       "Application rows reference Storage metadata IDs. API uploads create new IDs; an explicit mapping is "
       "required.",
       source.object_id_references},
      {chosen.application_data && !chosen.buckets && !source.bucket_references.empty(),
       "buckets_required_by_rows",
       "Application rows reference Storage buckets. Include bucket definitions or omit application rows.",
       source.bucket_references},
  };
  const Rule warnings[] = {
      {chosen.users && !chosen.application_data, "missing_profiles",
       "Application profiles, memberships and other account-related rows will not be copied."},
      {chosen.application_data && !chosen.files && source.files > 0, "missing_files",
       "Application rows may reference omitted files, even without database foreign keys."},
      {chosen.users, "fresh_login",
       "Passwords and account IDs are retained; existing sessions and pending login flows are not "
       "transferred."},
  };
  for (const Rule& rule : blockers)
    if (rule.applies) plan.blockers.push_back({rule.code, rule.message, rule.objects});
  for (const Rule& rule : warnings)
    if (rule.applies) plan.warnings.push_back({rule.code, rule.message, {}});
  return plan;
}

}  // namespace kivo::moves
