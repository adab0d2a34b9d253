#include "core/moves/inspection/accounts.h"

#include <algorithm>
#include <map>

#include "common/error.h"
#include "common/record.h"
#include "core/moves/inspection/names.h"

namespace kivo::moves {
namespace {

// PostgreSQL writes an empty text where a column has no such thing.
bool has(const Json& column, const char* member) {
  return !column.at(member).get_ref<const std::string&>().empty();
}

Error another_form(const std::string& column) {
  return Error("The hosted project keeps users in another form: it differs in the column " + column +
               ". So they can’t be moved.");
}

using Columns = std::map<std::string, Json>;

Columns by_name(const Json& list) {
  Columns columns;
  for (const Json& column : list) columns[column.at("name")] = column;
  return columns;
}

// What becomes of an account's column on the way.
std::string moved_account_column(const Json& column, const Columns& destination, bool of_users) {
  const std::string name = column.at("name");
  const auto same = destination.find(name);
  if (same == destination.end() || same->second.at("type") != column.at("type") ||
      has(same->second, "generated"))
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
  if (std::ranges::count(texts, name)) return "''";
  if (name == "email_change_confirm_status") return "0";
  if (std::ranges::count(times, name)) {
    if (column.at("required") != false) throw another_form(name);
    return "NULL";
  }
  if (name.find("token") != name.npos) throw another_form(name);
  return quoted;
}

Task<Json> read_account_columns(const Reader& reader, std::string table) {
  co_return co_await reader.ask(R"(
      SELECT json_agg(json_build_object('name', attname, 'type', format_type(atttypid, atttypmod),
        'generated', attgenerated, 'required', attnotnull, 'hasDefault', atthasdef, 'identity', attidentity)
        ORDER BY attnum)
      FROM pg_attribute WHERE attnum > 0 AND NOT attisdropped AND attrelid = 'auth.)" +
                                table + "'::regclass");
}

}  // namespace

Task<std::uint64_t> count_unsupported_factors(const Reader& reader) {
  const Json count = co_await reader.ask(
      "SELECT to_json(count(*)) FROM auth.mfa_factors f WHERE factor_type::text<>'totp' OR status::text NOT "
      "IN ('verified','unverified') OR secret IS NULL OR secret !~ '^[A-Z2-7]{16,128}={0,6}$' OR "
      "nullif(to_jsonb(f)->>'phone','') IS NOT NULL OR (to_jsonb(f)->'web_authn_credential') NOT IN "
      "('null'::jsonb,'{}'::jsonb)");
  co_return record::from_json<std::uint64_t>(count);
}

Task<AccountColumns> match_account_table(const Reader& source, const Reader& destination, std::string table) {
  const Json ours = co_await read_account_columns(source, table),
             theirs = co_await read_account_columns(destination, table);
  const Columns our_names = by_name(ours), their_names = by_name(theirs);
  bool has_key = false;
  AccountColumns result;
  for (const Json& column : ours) {
    if (has(column, "generated")) continue;  // made anew over there
    const std::string comma = result.names.empty() ? "" : ",";
    result.values += comma + moved_account_column(column, their_names, table == "users");
    result.names += comma + identifier(column.at("name").get<std::string>());
    has_key = has_key || column.at("name") == "id";
  }
  if (!has_key) throw another_form("id");
  for (const Json& column : theirs) {
    const bool filled = column.at("required") != true || column.at("hasDefault") == true ||
                        has(column, "generated") || has(column, "identity");
    if (!filled && !our_names.contains(column.at("name"))) throw another_form(column.at("name"));
  }
  co_return result;
}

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
