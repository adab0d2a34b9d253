#include "core/moves/rehearsal/platform_rights.h"

#include <algorithm>
#include <set>

#include "common/record.h"
#include "core/moves/inspection/descriptions.h"

namespace kivo::moves {
namespace {

constexpr std::string_view all = "REVOKE ALL ON ";

// "TABLE auth.users" of "GRANT SELECT ON TABLE auth.users TO anon;"
std::string object_of(const std::string& statement) {
  const std::size_t start = statement.find(" ON ") + 4;
  return statement.substr(start, statement.rfind(statement.starts_with(all) ? " FROM " : " TO ") - start);
}

struct Permissions {
  std::set<std::string> objects, grants;

  explicit Permissions(const std::vector<std::string>& statements) {
    for (const std::string& statement : statements)
      statement.starts_with(all) ? objects.insert(object_of(statement)) : grants.insert(statement);
  }
};

// "REVOKE SELECT ON TABLE auth.users FROM anon;"
std::string reversed(std::string grant) {
  const std::string option = " WITH GRANT OPTION;";
  if (grant.ends_with(option)) grant.replace(grant.size() - option.size(), option.size(), ";");
  grant.replace(grant.rfind(" TO "), 4, " FROM ");
  return "REVOKE" + grant.substr(5);
}

// Where nobody else has a say: what others have granted, only they can take back.
Task<std::set<std::string>> find_own_objects(const Reader& reader) {
  const std::string there = " WHERE n.nspname IN ('auth','storage','realtime')";
  const Json found = co_await reader.ask(
      "SELECT coalesce(json_agg(object),'[]'::json) FROM (SELECT CASE relkind WHEN 'S' THEN 'SEQUENCE ' ELSE "
      "'TABLE ' END||format('%I.%I',n.nspname,relname),relowner,relacl FROM pg_class c JOIN pg_namespace n "
      "ON n.oid=relnamespace" +
      there +
      " UNION ALL SELECT CASE prokind WHEN 'p' THEN 'PROCEDURE ' ELSE 'FUNCTION ' "
      "END||format('%I.%I(%s)',n.nspname,proname,pg_get_function_identity_arguments(p.oid)),proowner,proacl "
      "FROM pg_proc p JOIN pg_namespace n ON n.oid=pronamespace" +
      there + " UNION ALL SELECT 'SCHEMA '||quote_ident(nspname),nspowner,nspacl FROM pg_namespace n" +
      there +
      ") objects(object,owner,acl) WHERE pg_has_role(owner,'USAGE') AND NOT EXISTS(SELECT 1 FROM "
      "aclexplode(acl) a WHERE a.grantor<>owner AND (a.grantee=0 OR pg_get_userbyid(a.grantee) IN "
      "('anon','authenticated','service_role')))");
  co_return record::from_json<std::set<std::string>>(found);
}

}  // namespace

Task<PlatformRights> find_platform_rights(const Reader& source, const Reader& untouched,
                                          const Reader& destination) {
  const Permissions ours(co_await read_platform_permissions(source)),
      usual(co_await read_platform_permissions(untouched));
  const std::set<std::string> own = co_await destination.understood(find_own_objects(destination));
  PlatformRights rights;
  const auto compare = [&](const Permissions& from, const Permissions& others, const char* what,
                           std::vector<std::string>& changes) {
    for (const std::string& grant : from.grants) {
      const std::string object = object_of(grant);
      if (others.grants.contains(grant) || !others.objects.contains(object)) continue;
      if (own.contains(object))
        changes.push_back(grant);
      else
        rights.refused.push_back(what + grant.substr(0, grant.size() - 1));
    }
  };
  compare(ours, usual, "", rights.given);
  compare(usual, ours, "not any more: ", rights.taken);
  // What is taken from a table goes from its columns, too.
  std::set<std::string> touched;
  for (const std::string& taken : rights.taken) touched.insert(object_of(taken));
  const std::set<std::string> given(rights.given.begin(), rights.given.end());
  for (const std::string& grant : ours.grants)
    if (grant.find(") ON TABLE ") != grant.npos && touched.contains(object_of(grant)) &&
        !given.contains(grant))
      rights.given.push_back(grant);
  co_return rights;
}

std::vector<std::string> PlatformRights::statements() const {
  std::vector<std::string> all;
  for (const std::string& grant : taken) all.push_back(reversed(grant));
  all.insert(all.end(), given.begin(), given.end());
  return all;
}

Task<bool> PlatformRights::hold(const Reader& destination) const {
  const Permissions there(co_await read_platform_permissions(destination));
  const auto is_there = [&](const std::string& grant) { return there.grants.contains(grant); };
  co_return std::ranges::all_of(given, is_there) && std::ranges::none_of(taken, is_there);
}

}  // namespace kivo::moves
