/*
 * Looks for known kinds of trouble in a project's database and answers with those found, one group
 * for each kind. Two queries deliver rows with a name, a detail and metadata. The name ties a row
 * to an entry of the constant table of lints, which adds the title, level and description, and
 * remediation adds a link or a sentence on what to do. advise keeps the kinds of the category
 * asked for that have at least one row, sorts them by their text, and passes the list on with the
 * question's result.
 */
#include "clerk/advice.h"

#include <algorithm>
#include <cctype>

#include "clerk/finished.h"
#include "clerk/query.h"
#include "common/error.h"
#include "common/text_file.h"

// The query's rows need the columns name, detail and metadata, as advise reads them with at(),
// which throws where one is missing.
KIVO_TEXT_FILE(findings_sql, "clerk/findings.sql");

namespace kivo::clerk {
namespace {

// The name must equal what the SQL gives as name. The code is used for nothing but the end of the
// link in remediation. The views point to literals, which last as long as the program.
struct Lint {
  std::string_view name, code, title, level, category, description;
};

// A row whose name has no entry here is dropped without a word, so a new check in the SQL needs
// one. The order of the entries doesn't matter for the answer, which is sorted. Categories are
// written in capitals and compared in small letters.
constexpr Lint lints[] = {
    {"unindexed_foreign_keys", "0001_unindexed_foreign_keys", "Unindexed foreign keys", "INFO", "PERFORMANCE",
     "Without an index on its columns, a foreign key makes deletes and joins read the whole table. Create "
     "one."},
    {"auth_users_exposed", "0002_auth_users_exposed", "Exposed Auth Users", "ERROR", "SECURITY",
     "A view in a schema of the API shows data of auth.users. Move it to another schema, or copy what may be "
     "seen into a table of its own."},
    {"auth_rls_initplan", "0003_auth_rls_initplan", "Auth RLS Initialization Plan", "WARN", "PERFORMANCE",
     "A policy that calls auth.uid() or the like does so for every row. Write (select auth.uid()), which is "
     "asked once."},
    {"no_primary_key", "0004_no_primary_key", "No Primary Key", "INFO", "PERFORMANCE",
     "Without a primary key single rows can't be found quickly, nor changed by many tools. Add one."},
    {"unused_index", "0005_unused_index", "Unused Index", "INFO", "PERFORMANCE",
     "An index that no query uses slows down every change. Drop it, unless the database is new."},
    {"multiple_permissive_policies", "0006_multiple_permissive_policies", "Multiple Permissive Policies",
     "WARN", "PERFORMANCE",
     "All permissive policies for a role and an action are checked for every row. Make one of them."},
    {"policy_exists_rls_disabled", "0007_policy_exists_rls_disabled", "Policy Exists RLS Disabled", "ERROR",
     "SECURITY",
     "Policies do nothing until row level security is on: alter table ... enable row level security."},
    {"rls_enabled_no_policy", "0008_rls_enabled_no_policy", "RLS Enabled No Policy", "INFO", "SECURITY",
     "With row level security on and no policy, nobody reaches the table through the API. Add a policy if "
     "somebody should."},
    {"duplicate_index", "0009_duplicate_index", "Duplicate Index", "WARN", "PERFORMANCE",
     "Equal indexes cost time and room, and help no more than one. Drop all but one."},
    {"security_definer_view", "0010_security_definer_view", "Security Definer View", "ERROR", "SECURITY",
     "A view reads with its owner's rights, past the policies of its tables. Set security_invoker = on for "
     "it."},
    {"function_search_path_mutable", "0011_function_search_path_mutable", "Function Search Path Mutable",
     "WARN", "SECURITY",
     "Whoever calls the function decides which schemas it looks into. Set search_path = '' for it, and "
     "write names with their schemas."},
    {"rls_disabled_in_public", "0013_rls_disabled_in_public", "RLS Disabled in Public", "ERROR", "SECURITY",
     "Everybody who may use the API reads and changes the whole table. Switch row level security on, and "
     "write policies."},
    {"extension_in_public", "0014_extension_in_public", "Extension in Public", "WARN", "SECURITY",
     "What an extension brings is part of the API where it lies in the schema public. Move it to the schema "
     "extensions."},
    {"rls_references_user_metadata", "0015_rls_references_user_metadata", "RLS references user metadata",
     "ERROR", "SECURITY",
     "Users can change their user_metadata themselves, so no policy may rely on it. Use app_metadata."},
    {"materialized_view_in_api", "0016_materialized_view_in_api", "Materialized View in API", "WARN",
     "SECURITY",
     "Materialized views have no row level security. Revoke the API roles' rights, or move it to another "
     "schema."},
    {"foreign_table_in_api", "0017_foreign_table_in_api", "Foreign Table in API", "WARN", "SECURITY",
     "Foreign tables have no row level security. Revoke the API roles' rights, or move it to another "
     "schema."},
    {"unsupported_reg_types", "unsupported_reg_types", "Unsupported reg types", "WARN", "SECURITY",
     "Upgrades of the database fail with columns of these types. Store the name as text."},
    {"insecure_queue_exposed_in_api", "0019_insecure_queue_exposed_in_api", "Insecure Queue Exposed in API",
     "ERROR", "SECURITY",
     "Everybody who may use the API reads and changes the queue. Switch row level security on for it."},
    {"table_bloat", "", "Table Bloat", "INFO", "PERFORMANCE",
     "The table takes far more room than its rows need, which makes reading it slow."},
    {"fkey_to_auth_unique", "", "Foreign Key to Auth Unique Constraint", "ERROR", "SECURITY",
     "The constraints of the schema auth change with its service, which can't be updated then."},
    {"extension_versions_outdated", "0022_extension_versions_outdated", "Extension Versions Outdated", "WARN",
     "SECURITY", "A newer version of the extension is there: alter extension ... update."},
    {"sensitive_columns_exposed", "0023_sensitive_columns_exposed", "Sensitive Columns Exposed", "ERROR",
     "SECURITY",
     "By their names, these columns hold what only few may see, and everybody who may use the API reads "
     "them. Switch row level security on, and write policies."},
    {"rls_policy_always_true", "0024_permissive_rls_policy", "RLS Policy Always True", "WARN", "SECURITY",
     "The policy lets everybody change every row, as if there were no row level security. Say who may."},
    {"public_bucket_allows_listing", "0025_public_bucket_allows_listing", "Public Bucket Allows Listing",
     "WARN", "SECURITY",
     "Files of a public bucket are read by their addresses alone; this policy lets everybody list them, "
     "too. Drop it."},
    {"pg_graphql_anon_table_exposed", "0026_pg_graphql_anon_table_exposed",
     "Public Can See Object in GraphQL Schema", "WARN", "SECURITY",
     "Everybody sees the names of the table and its columns. Revoke the rights of the role anon if nobody "
     "should."},
    {"pg_graphql_authenticated_table_exposed", "0027_pg_graphql_authenticated_table_exposed",
     "Signed-In Users Can See Object in GraphQL Schema", "WARN", "SECURITY",
     "Every user sees the names of the table and its columns. Revoke the rights of the role authenticated if "
     "nobody should."},
    {"anon_security_definer_function_executable", "0028_anon_security_definer_function_executable",
     "Public Can Execute SECURITY DEFINER Function", "WARN", "SECURITY",
     "Everybody can run a function that has its owner's rights. If only policies or triggers need it, move "
     "it out of the API's reach, where they still find it: alter function … set schema private. Else "
     "revoke the right to execute it, or make it security invoker."},
    {"authenticated_security_definer_function_executable",
     "0029_authenticated_security_definer_function_executable",
     "Signed-In Users Can Execute SECURITY DEFINER Function", "WARN", "SECURITY",
     "Every user can run a function that has its owner's rights. If only policies or triggers need it, "
     "move it out of the API's reach, where they still find it: alter function … set schema private. Else "
     "revoke the right to execute it, or make it security invoker."},
};

// Finds public buckets whose files a permissive policy lets everybody list. Such a policy is for
// select ('r') or all actions ('*'), and for public, which polroles holds as 0, or one of the two
// API roles. Its condition is stripped of spaces, parentheses and ::text before it is compared:
// (bucket_id = 'avatars'::text) becomes bucket_id='avatars', which matches the bucket avatars. A
// condition that asks for anything more doesn't match. Several policies for one bucket make one
// row with all their names.
constexpr const char* lint_buckets = R"(
  select 'public_bucket_allows_listing' as name, format('Everybody can list the files of the bucket `%s`.', b.id) as detail,
    jsonb_build_object('schema', 'storage', 'name', b.id, 'type', 'bucket', 'policies', jsonb_agg(p.polname)) as metadata
  from storage.buckets b join pg_policy p on p.polrelid = 'storage.objects'::regclass
  where b.public and p.polpermissive and p.polcmd in ('r', '*')
    and (0 = any (p.polroles) or exists (
      select from pg_roles r where r.oid = any (p.polroles) and r.rolname in ('anon', 'authenticated')))
    and regexp_replace(pg_get_expr(p.polqual, p.polrelid), '[\s()]|::text', '', 'g')
      in ('true', '1=1', 'bucket_id=' || quote_literal(b.id))
  group by b.id)";

// Where people read more. The two without a page say what to do.
Json remediation(const Lint& lint, const std::string& documentation) {
  // Has to come before the link is built: this lint and the next have an empty code, which would
  // leave the link without a target.
  if (lint.name == "table_bloat")
    return "Consider running vacuum full (WARNING: incurs downtime) and tweaking autovacuum settings to "
           "reduce bloat.";
  if (lint.name == "fkey_to_auth_unique")
    return "Drop the foreign key constraint that references the auth schema.";
  // Keeps what stands before the first /docs/ and replaces the rest: HOST/docs/guides/api gives
  // HOST/docs/guides/database/database-linter?lint=0005_unused_index for an unused index.
  const size_t path = documentation.find("/docs/");
  // Becomes a JSON null, so the group still has the field, without a link in it.
  if (path == documentation.npos) return nullptr;
  return documentation.substr(0, path) +
         "/docs/guides/database/database-linter?lint=" + std::string(lint.code);
}

}  // namespace

// Expects the category in small letters, "security" or "performance"; with another one no lint
// matches and the list is empty. The second argument isn't used. Except for the case caught below,
// a query that fails ends the whole answer, so there is no partial list.
Reply<Advice> advise(const Advice& question, const std::string&) {
  Json findings = rows(question.database, findings_sql);
  // A statement of its own, because a missing table fails the whole statement that names it. This
  // way the rows of the first query stay.
  try {
    // The query is over before the first row is added, so if it fails, findings is unchanged.
    for (Json& finding : rows(question.database, lint_buckets)) findings.push_back(std::move(finding));
  } catch (const Error& error) {
    // Class 42 of the SQLSTATE codes holds 42P01 for a missing table and 42703 for a missing
    // column, among others. Other errors, such as a lost connection, go on to the caller.
    if (!error.code().starts_with("42")) throw;  // the file storage's tables are gone, or other ones
  }

  std::map<std::string, Json> groups;  // in the order of what they say
  for (const Lint& lint : lints) {
    std::string kind(lint.category);
    // Works on a copy, as the table is constant. The parameter is unsigned because tolower is
    // undefined for negative values other than EOF, which a plain char can have.
    std::ranges::transform(kind, kind.begin(), [](unsigned char c) { return std::tolower(c); });
    if (kind != question.category) continue;
    // Holds the fields that are the same for all findings of this kind. Categories is a list,
    // though it has just one member here.
    Json group = {{"name", lint.name},
                  {"title", lint.title},
                  {"level", lint.level},
                  {"facing", "EXTERNAL"},
                  {"categories", Json::array({lint.category})},
                  {"description", lint.description},
                  {"remediation", remediation(lint, question.documentation)}};
    // Taken before the count and the findings are added, so the order of the groups doesn't change
    // with what is found. The names differ from lint to lint, so no two keys are equal and emplace
    // drops nothing.
    const std::string key = json::to_text(group);
    Json found = Json::array();
    // Goes through all rows once for each lint of the category and keeps their order. The name is
    // left out, since the group has it.
    for (const Json& finding : findings)
      if (finding.at("name") == lint.name)
        found.push_back({{"detail", finding.at("detail")}, {"metadata", finding.at("metadata")}});
    // Kinds without findings don't appear at all, rather than with a count of 0.
    if (found.empty()) continue;
    // The count has to stand first: members of a braced list are evaluated from left to right, and
    // found may be empty once it has been moved.
    group.update({{"count", found.size()}, {"findings", std::move(found)}});
    groups.emplace(key, std::move(group));
  }
  // Starts as an array, so that a database without findings gives [] and not null.
  Json list = Json::array();
  // Follows the order of the map's keys, which are dropped here. The groups can be moved, as the
  // map isn't used again.
  for (auto& [key, group] : groups) list.push_back(std::move(group));
  return {{}, finished(question.result, std::move(list))};
}

}  // namespace kivo::clerk
