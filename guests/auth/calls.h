// What the service answers, call by call; main.cpp has their addresses.
#pragma once

#include "guests/auth/call.h"

namespace kivo::guests::auth {

// Signing up and in (sign_in.cpp)
Task<> sign_up(Call& call);
Task<> sign_in(Call& call);       // POST /token
Task<> send_sign_in(Call& call);  // POST /otp and /magiclink
Task<> send_recovery(Call& call);
Task<> send_again(Call& call);

// One's own account (account.cpp)
Task<> show_account(Call& call);
Task<> change_account(Call& call);
Task<> add_factor(Call& call);
Task<> challenge_factor(Call& call);
Task<> verify_factor(Call& call);
Task<> remove_factor(Call& call);

// Through others (external.cpp)
Task<> go_to_provider(Call& call);
Task<> come_from_provider(Call& call);

// With the service's key (administration.cpp)
Task<> list_people(Call& call);
Task<> create_person(Call& call);
Task<> get_person(Call& call);
Task<> change_person(Call& call);
Task<> delete_person(Call& call);
Task<> invite_person(Call& call);
Task<> generate_link(Call& call);
Task<> list_factors(Call& call);
Task<> delete_factor(Call& call);

// Whether one more account may begin where the caller is; or refuses. It counts if it `begins`.
bool may_sign_up(Call& call, bool begins = true);

// The address of a body, in lower case; or refuses.
std::optional<std::string> read_address(const Call& call, const char* member = "email");

// What people write about themselves goes along with each of their requests, in the access token.
constexpr size_t largest_data = 16 << 10;
constexpr char too_much_data[] = "What is kept about a user has at most 16 KiB";

// The JSON object of a body, "{}" if it has none; or refuses.
std::optional<std::string> read_data(const Call& call, const char* member = "data");

}  // namespace kivo::guests::auth
