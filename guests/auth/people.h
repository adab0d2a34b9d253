// The accounts themselves.
#pragma once

#include "guests/auth/call.h"

namespace kivo::guests::auth {

// An SQL expression: the row `u` of auth.users as people and programs see it, JSON.
extern const std::string shown_person;

// SQL: an address as it is compared, with what lower_ascii() gives of another. They may differ in the case of
// ASCII letters and in nothing else: by the rules of a language some are alike that lead to different people.
#define ADDRESS(column) "lower(" column " collate \"C\")"

struct Known {
  std::string id = {};                    // empty: nobody has the address
  std::string email = {}, password = {};  // as the account has them, the latter as a hash
  bool confirmed = false;
};

// The account of an address. None after a failure, which is answered.
Task<std::optional<Known>> find_person(Call& call, std::string email);
Task<std::optional<Known>> find_person(Call& call, Transaction& change, std::string email);

struct NewPerson {
  std::string id = {};                    // empty: any
  std::string email = {}, password = {};  // the latter as a hash; empty: none
  bool confirmed = false;
  bool trusted = false;  // confirmed without a proof
  std::string role = "authenticated";
  std::string data = "{}", app_data = "{}";  // JSON objects
  std::string provider = "email";
  std::string provider_id = {}, profile = "{}";  // what the provider tells of the person

  // For who signs up before the address is proved: until then `data` is nothing that the project has noted.
  NewPerson& unproved();
};

// Statements that make an account, to be followed by others. Their last one gives its JSON.
void add_person(Batch& batch, NewPerson& person);

// Adds statements for when somebody has proved an account's address. If it wasn't confirmed, the account
// keeps what the project has noted, and else only what came with the proof: whoever signed up before may be
// somebody else. If it was only trusted, those are out who got in without a proof, unless it was from this
// place.
void prove_person(Batch& batch, const std::string& account, const std::string& place,
                  const std::string& password = "", const std::string& data = "{}");

// For when somebody signs up for such an account once more, with the same password.
void restate_person(Batch& batch, const std::string& account, const std::string& data);

// For when somebody asks for such an account who may be another one than those before. It forgets what they
// brought, and notes that several have come: until the address is proved, a password counts only where it
// came from.
void doubt_person(Batch& batch, const std::string& account);

// For when the project itself makes an account that somebody has signed up for: from now on it's the
// project's.
void claim_person(Batch& batch, const std::string& account, const std::string& data);

Task<Rows> show_person(Service& service, std::string id);

}  // namespace kivo::guests::auth
