// Accounts on the hosted platform, into which people sign in with their browser.
//
//   const SignIn started = co_await start_sign_in(installation);
//   ...  // the user opens started.authorization_url
//   while (!co_await poll_sign_in(installation, started.id)) co_await sleep_for(2s);
//   const std::string token = co_await access_token(installation, {.oauth_account_id = started.id});
//
// A service of the application's maker stands between us and the platform. It gives the tokens only to
// whoever can prove to have begun the sign-in. They lie in the secret store.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/record.h"
#include "core/hosted/platform.h"

namespace kivo::hosted {

struct Account {
  std::string id;
  std::uint64_t created_at = 0;
  std::string status;  // "pending" until the sign-in is complete, then "connected"
};
BOOST_DESCRIBE_STRUCT(Account, (), (id, created_at, status))

struct SignIn {
  std::string id;                 // of the account
  std::string authorization_url;  // for the user's browser
};
BOOST_DESCRIBE_STRUCT(SignIn, (), (id, authorization_url))

Task<std::vector<Account>> list_accounts(std::shared_ptr<Installation> installation);
Task<SignIn> start_sign_in(std::shared_ptr<Installation> installation);

// Whether the user has signed in. That has to happen within ten minutes.
Task<bool> poll_sign_in(std::shared_ptr<Installation> installation, std::string account);

Task<> disconnect_account(std::shared_ptr<Installation> installation, std::string account);

// How a request reaches the platform: by a token that the user has made there, or by an account, which wins.
struct Access {
  std::string access_token = {};
  std::optional<std::string> oauth_account_id = {};
};

// For the management API. That of an account holds for another minute and a half at least.
Task<std::string> access_token(std::shared_ptr<Installation> installation, Access access);

}  // namespace kivo::hosted
