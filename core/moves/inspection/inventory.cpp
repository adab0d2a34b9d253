#include "core/moves/inspection/inventory.h"

#include <algorithm>
#include <map>
#include <set>

#include "common/crypto.h"
#include "common/error.h"
#include "common/text_file.h"
#include "core/moves/inspection/accounts.h"
#include "core/moves/inspection/descriptions.h"
#include "core/moves/inspection/names.h"

KIVO_TEXT_FILE(inventory_sql, "core/moves/inspection/inventory.sql");

namespace kivo::moves {
namespace {

// The rows of one relation, counted and digested as far as it has any of its own.
Task<std::uint64_t> count_rows(const Reader& reader, const Json& relation, const std::string& name,
                               Json& digests) {
  const std::string kind = relation.at("kind");
  if (kind == "f") co_return 0;
  if (kind == "m" && relation.at("populated") == false) {
    digests.push_back({{"relation", name}, {"populated", false}});
    co_return 0;
  }
  if (kind == "p") {  // its partitions hold the rows
    const Json count = co_await reader.ask("SELECT to_json(count(*)) FROM " + name, Reader::for_tables);
    co_return record::from_json<std::uint64_t>(count);
  }
  const Json contents = co_await reader.ask(digest_of("ONLY " + name), Reader::for_tables);
  digests.push_back({{"relation", name}, {"contents", contents}});
  co_return record::from_json<std::uint64_t>(contents.at("count"));
}

Task<std::vector<std::string>> find_account_features(const Reader& reader, const Json& auth_tables) {
  const std::set<std::string> known = {
      "users",          "identities",        "schema_migrations", "instances",       "audit_log_entries",
      "sessions",       "refresh_tokens",    "flow_state",        "one_time_tokens", "mfa_challenges",
      "mfa_amr_claims", "saml_relay_states", "known_places",      "wrong_codes",     "promised_mails",
      "sign_ups"};
  std::vector<std::string> features;
  for (const std::string& table : record::from_json<std::vector<std::string>>(auth_tables)) {
    if (known.contains(table)) continue;
    if (table == "mfa_factors") {
      if (co_await count_unsupported_factors(reader) > 0)
        features.push_back("A second step by phone or passkey");
      continue;
    }
    const Json used =
        co_await reader.ask("SELECT to_json(EXISTS(SELECT 1 FROM auth." + identifier(table) + "))");
    if (used == true) features.push_back("auth." + table);
  }
  co_return features;
}

}  // namespace

Task<Inventory> take_inventory(const Reader& reader) {
  Json found = co_await reader.ask(in_schemas(is_application(), inventory_sql));
  found["fileBytes"] = co_await reader.ask("SELECT to_json(coalesce(sum(" + std::string(file_size) +
                                           "),0)) FROM storage.objects");
  const Json& tables = found.at("tables");
  if (tables.size() > 1000) throw Error("Migration supports at most 1000 application relations");

  Inventory inventory;
  Json digests = Json::array();
  for (const char* relation : {"auth.users", "auth.identities", "storage.buckets", "storage.objects"}) {
    Json contents = co_await reader.ask(digest_of(relation), Reader::for_tables);
    digests.push_back({{"relation", relation}, {"contents", std::move(contents)}});
  }
  std::map<Table, std::uint64_t> rows;
  for (const Json& relation : tables) {
    const Table table = {relation.at("schema"), relation.at("name")};
    const std::uint64_t count = co_await count_rows(reader, relation, table.quoted(), digests);
    rows[table] = count;
    if (relation.at("kind") != "p") inventory.application_rows += count;
  }
  for (const Json& key : found.at("foreignKeys")) {
    const Table table = {key.at("sourceSchema"), key.at("sourceTable")};
    if (rows[table] == 0) continue;
    const std::string label = table.label() + ": " + key.at("name").get<std::string>();
    if (key.at("targetSchema") == "auth")
      inventory.user_references.push_back(label);
    else if (key.at("targetTable") == "objects")
      inventory.object_id_references.push_back(label);
    else if (key.at("targetTable") == "buckets")
      inventory.bucket_references.push_back(label);
  }
  inventory.unsupported_account_features = co_await find_account_features(reader, found.at("authTables"));

  Json all = Json::array({found, std::move(digests)});
  all.push_back(co_await describe_schemas(reader));
  all.push_back(co_await read_customizations(reader));
  all.push_back(co_await read_permissions(reader));
  all.push_back(co_await digest_managed_schemas(reader));
  inventory.fingerprint = crypto::to_hex(crypto::sha256(json::to_text(all)));
  const auto number = [&](const char* member) { return record::from_json<std::uint64_t>(found.at(member)); };
  inventory.postgres_major = std::uint32_t(number("postgresMajor"));
  inventory.application_tables = tables.size();
  inventory.users = number("users");
  inventory.buckets = number("buckets");
  inventory.files = number("files");
  inventory.file_bytes = number("fileBytes");
  inventory.user_owned_files = number("userOwnedFiles");
  co_return inventory;
}

}  // namespace kivo::moves
