// A project's accounts, and how they get into another one.
#pragma once

#include "core/moves/inspection/reader.h"

namespace kivo::moves {

// Second factors of accounts that no other project could check.
Task<std::uint64_t> count_unsupported_factors(const Reader& reader);

// How the rows of "users", "identities" or "mfa_factors" go from the one to the other, as lists for SQL.
// Throws where they can't. What a user hasn't finished, such as a change of address, stays behind.
struct AccountColumns {
  std::string names, values;
};
Task<AccountColumns> match_account_table(const Reader& source, const Reader& destination, std::string table);

// Of their identifiers, passwords and second factors.
Task<Json> digest_accounts(const Reader& reader);

}  // namespace kivo::moves
