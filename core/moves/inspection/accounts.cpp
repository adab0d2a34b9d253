/*
 * Works out how account rows get from one project's auth tables into another's, and digests them
 * for comparison. match_account_table reads the columns of both sides from PostgreSQL's catalog,
 * turns each source column into an SQL expression through moved_account_column, and then looks for
 * destination columns that nothing would fill. Any difference it can't bridge throws, so no
 * partial lists come out.
 */
#include "core/moves/inspection/accounts.h"

#include <algorithm>
#include <vector>

#include "common/error.h"
#include "common/record.h"
#include "core/moves/inspection/names.h"

namespace kivo::moves {
namespace {

struct Column {
  std::string name, type, generated, identity;  // PostgreSQL's letters, empty where it has no such thing
  bool required = false, has_default = false;
};
BOOST_DESCRIBE_STRUCT(Column, (), (name, type, generated, identity, required, has_default))

using Columns = std::vector<Column>;

Error another_form(const std::string& column) {
  return Error("The hosted project keeps users in another form: it differs in the column " + column +
               ". So they can’t be moved.");
}

// What becomes of an account's column on the way.
std::string moved_account_column(const Column& column, const Columns& destination, bool of_users) {
  const std::string& name = column.name;
  const auto same = std::ranges::find(destination, name, &Column::name);
  // Types are compared as PostgreSQL writes them, length included, so varchar(255) doesn't match
  // text. A generated column over there can't be written to.
  if (same == destination.end() || same->type != column.type || !same->generated.empty())
    throw another_form(name);
  const std::string quoted = identifier(name);
  if (!of_users) return quoted;
  // What is under way ends with the move, so it has to be known and may be emptied.
  constexpr std::string_view texts[] = {"email_change",           "phone_change",
                                        "recovery_token",         "confirmation_token",
                                        "phone_change_token",     "email_change_token_new",
                                        "reauthentication_token", "email_change_token_current"},
                             times[] = {"confirmation_sent_at", "email_change_sent_at",
                                        "phone_change_sent_at", "recovery_sent_at",
                                        "reauthentication_sent_at"};
  // The value replaces the column in the SELECT, in a form that the column takes: empty text, zero
  // or NULL.
  if (std::ranges::count(texts, name)) return "''";
  if (name == "email_change_confirm_status") return "0";
  if (std::ranges::count(times, name)) {
    // A NOT NULL column couldn't take the NULL.
    if (column.required) throw another_form(name);
    return "NULL";
  }
  // Has to come after the lists, whose names contain "token" too. One that isn't listed is refused
  // rather than copied, as it may belong to something under way.
  if (name.find("token") != name.npos) throw another_form(name);
  return quoted;
}

// The table's name goes into the SQL as it is, so it must be a fixed one. System columns have
// numbers below 1, and dropped ones keep their row in the catalog, so both are filtered out.
Task<Columns> read_account_columns(const Reader& reader, std::string table) {
  const Json found = co_await reader.ask(R"(
      SELECT json_agg(json_build_object('name', attname, 'type', format_type(atttypid, atttypmod),
        'generated', attgenerated, 'required', attnotnull, 'hasDefault', atthasdef, 'identity', attidentity)
        ORDER BY attnum)
      FROM pg_attribute WHERE attnum > 0 AND NOT attisdropped AND attrelid = 'auth.)" +
                                         table + "'::regclass");
  co_return record::from_json<Columns>(found);
}

}  // namespace

Task<std::uint64_t> count_unsupported_factors(const Reader& reader) {
  // A factor counts if one condition holds, such as a secret that isn't base32 of 16 to 128
  // characters. Going through to_jsonb lets the query run where a column doesn't exist: the lookup
  // gives NULL, which counts nothing.
  const Json count = co_await reader.ask(
      "SELECT to_json(count(*)) FROM auth.mfa_factors f WHERE factor_type::text<>'totp' OR status::text NOT "
      "IN ('verified','unverified') OR secret IS NULL OR secret !~ '^[A-Z2-7]{16,128}={0,6}$' OR "
      "nullif(to_jsonb(f)->>'phone','') IS NOT NULL OR (to_jsonb(f)->'web_authn_credential') NOT IN "
      "('null'::jsonb,'{}'::jsonb)");
  co_return record::from_json<std::uint64_t>(count);
}

Task<AccountColumns> match_account_table(const Reader& source, const Reader& destination, std::string table) {
  const Columns ours = co_await read_account_columns(source, table),
                theirs = co_await destination.understood(read_account_columns(destination, table));
  bool has_key = false;
  AccountColumns result;
  for (const Column& column : ours) {
    // Left out of both lists, which must stay parallel: for id and email_change of users, names
    // has both columns and values has id and ''.
    if (!column.generated.empty()) continue;  // made anew over there
    const std::string comma = result.names.empty() ? "" : ",";
    result.values += comma + moved_account_column(column, theirs, table == "users");
    result.names += comma + identifier(column.name);
    has_key = has_key || column.name == "id";
  }
  if (!has_key) throw another_form("id");
  // A column only the destination has passes if it may be NULL or fills itself. A NOT NULL one
  // without default throws, as each insert would fail on it.
  for (const Column& column : theirs) {
    const bool filled =
        !column.required || column.has_default || !column.generated.empty() || !column.identity.empty();
    if (!filled && !std::ranges::count(ours, column.name, &Column::name)) throw another_form(column.name);
  }
  co_return result;
}

// Sorted by id, so equal rows give equal digests, and an empty table gives 0 and the md5 of empty
// text. The fields that moved_account_column blanks aren't included, so they make no difference
// between the two sides.
Task<Json> digest_accounts(const Reader& reader) {
  const auto digest = [](const char* table, const char* text) {
    return "(SELECT json_build_array(count(*),md5(coalesce(string_agg(" + std::string(text) +
           ",'|' ORDER BY id),''))) FROM auth." + table + ")";
  };
  co_return co_await reader.ask(
      "SELECT json_build_object('users'," +
      digest("users", "id::text||coalesce(email,'')||coalesce(encrypted_password,'')") + ",'identities'," +
      digest("identities", "id::text||user_id::text||provider||provider_id") + ",'totpFactors'," +
      digest("mfa_factors", "id::text||user_id::text||status::text||coalesce(secret,'')") + ")");
}

}  // namespace kivo::moves
