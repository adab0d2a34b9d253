#include "runtime/run/checks.h"

#include <gtest/gtest.h>

#include "common/error.h"

namespace kivo::run {
namespace {

Options valid() {
  Options options;
  options.jwt_secret = std::string(32, 's');
  options.data_dir = "/data";
  return options;
}

// The refusal, or "" when the options are fine.
std::string check(const std::function<void(Options&)>& change) {
  Options options = valid();
  change(options);
  try {
    check_options(options);
    return "";
  } catch (const Error& error) {
    return error.what();
  }
}

TEST(Checks, NameTheFirstOptionThatDoesNotFit) {
  const Address everywhere{"0.0.0.0", 5432};
  const std::pair<const char*, std::function<void(Options&)>> cases[] = {
      {"", [](Options&) {}},
      {"", [](Options& o) { o.public_url = "https://kivo.example:8443/"; }},
      {"--public-url must be", [](Options& o) { o.public_url = "https://kivo.example/path"; }},
      {"--public-url must be", [](Options& o) { o.public_url = "https://kivo.example?"; }},
      {"--public-url must be", [](Options& o) { o.public_url = "https://me@kivo.example"; }},
      {"--public-url must be", [](Options& o) { o.public_url = "ftp://kivo.example"; }},
      {"--jwt-secret must be", [](Options& o) { o.jwt_secret = std::string(31, 's'); }},
      {"--jwt-secret must be", [](Options& o) { o.jwt_secret = "éééééééééééééééé"; }},
      {"--jwt-secret must not", [](Options& o) { *o.jwt_secret += '\n'; }},
      {"--auth-db-url, ", [](Options& o) { o.storage_db_url = "x"; }},
      {"--data-dir configures", [](Options& o) { o.db_url = "x", o.db_password = "x"; }},
      {"--storage-db-url has sslmode=require, ",
       [](Options& o) {
         o.data_dir.reset();
         o.db_url = "postgres://me:x@db.example/x?sslmode=prefer";
         o.storage_db_url = "postgres://me:x@db.example/x?connect_timeout=9&sslmode=require";
       }},
      {"--db-password must", [](Options& o) { o.db_password = ""; }},
      {"--db-password: ", [](Options& o) { o.db_password = "a\nb"; }},
      {"--db-tls-cert and", [](Options& o) { o.db_tls_key = "x"; }},
      {"",
       [](Options& o) {
         o.db_listen = {Address{"127.3.2.1", 1}};
       }},
      {"", [](Options& o) { o.db_listen = {parse_address("[::ffff:7f00:1]:1")}; }},
      {"--db-listen 0.0.0.0:5432 is not",
       [=](Options& o) { o.db_listen = {everywhere}, o.db_password = "x"; }},
  };
  for (const auto& [refusal, change] : cases) {
    const std::string told = check(change);
    EXPECT_TRUE(*refusal ? told.starts_with(refusal) : told.empty()) << refusal << " | " << told;
  }
}

TEST(Checks, GiveEachServiceItsDatabase) {
  Options options = valid();
  options.data_dir.reset();
  options.db_url = "all";
  options.auth_db_url = "postgres://me:m%C2%B2%2F@db.example/x";
  options.storage_db_url = "own";
  const auto urls = std::get<ExternalDatabase>(check_options(options));
  EXPECT_EQ(urls.auth + urls.postgrest + urls.realtime + urls.storage,
            "postgres://me:m2%2F@db.example/xallallown");
}

}  // namespace
}  // namespace kivo::run
