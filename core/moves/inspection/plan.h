// What a move to the hosted platform would carry, and what stands in its way.
//
// The records are stored and hashed with their members in the order given here.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "common/record.h"

namespace kivo::moves {

struct Table {
  std::string schema, name;

  std::string quoted() const;                                // for SQL
  std::string label() const { return schema + "." + name; }  // for people
  auto operator<=>(const Table&) const = default;
};
BOOST_DESCRIBE_STRUCT(Table, (), (schema, name))

// What the user wants to take along. A list that isn't there stands for everything.
struct Selection {
  std::optional<std::vector<Table>> data_tables;  // whose rows are taken
  std::optional<std::vector<std::string>> bucket_ids;
  bool keep_source_stopped = false;
  bool application_data = false, users = false, buckets = false, files = false, auth_settings = false,
       smtp = false;
  std::vector<std::string> oauth_providers, functions, function_secrets;

  bool includes_table(const Table& table) const;
  bool includes_bucket(const std::string& id) const;

  static constexpr record::Rules rules = {.defaulted = {"keep_source_stopped"}};
};
BOOST_DESCRIBE_STRUCT(Selection, (),
                      (data_tables, bucket_ids, keep_source_stopped, application_data, users, buckets, files,
                       auth_settings, smtp, oauth_providers, functions, function_secrets))

// Which settings the user has reviewed and wants over there.
struct AuthReview {
  std::string site_url;  // empty: neither this nor the next
  std::vector<std::string> redirect_urls;
  bool copy_email_policy = false, copy_smtp = false;
  std::vector<std::string> providers;
};
BOOST_DESCRIBE_STRUCT(AuthReview, (), (site_url, redirect_urls, copy_email_policy, copy_smtp, providers))

// What a database holds.
struct Inventory {
  std::string fingerprint;  // changes with anything that a move would carry or touch
  std::uint32_t postgres_major = 0;
  std::uint64_t application_tables = 0, application_rows = 0, users = 0, buckets = 0, files = 0,
                file_bytes = 0, user_owned_files = 0;
  std::vector<std::string> user_references, object_id_references, bucket_references;  // foreign keys
  std::vector<std::string> obstacles;  // a sentence for each thing that can't move
  std::vector<std::string> unsupported_account_features;

  static constexpr record::Rules rules = {.stored_as = {"obstacles", "unsupported"}};
};
BOOST_DESCRIBE_STRUCT(Inventory, (),
                      (fingerprint, postgres_major, application_tables, application_rows, users, buckets,
                       files, file_bytes, user_owned_files, user_references, object_id_references,
                       bucket_references, obstacles, unsupported_account_features))

// The hosted project that it goes to.
struct Target {
  std::string project_ref, name, organization_slug, region, fingerprint;
  std::uint32_t postgres_major = 0;
  bool empty = false;
};
BOOST_DESCRIBE_STRUCT(Target, (),
                      (project_ref, name, organization_slug, region, fingerprint, postgres_major, empty))

struct Finding {
  std::string code, message;
  std::vector<std::string> objects;
};
BOOST_DESCRIBE_STRUCT(Finding, (), (code, message, objects))

struct Plan {
  std::uint32_t format = 1;
  std::string source_id;
  std::uint64_t source_revision = 0;
  Selection selection;
  Inventory inventory;
  Target target;
  std::vector<Finding> blockers, warnings;
};
BOOST_DESCRIBE_STRUCT(Plan, (),
                      (format, source_id, source_revision, selection, inventory, target, blockers, warnings))

// Ends a very long list with "and 99000 more": pages show many such records at once.
void shorten(std::vector<std::string>& list);

// Throws where one of the two sides isn't any more what the plan was made for.
void check_unchanged(const Plan& plan, std::uint64_t source_revision, const std::string& source_fingerprint,
                     const Target& target);

}  // namespace kivo::moves
