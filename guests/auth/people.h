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

// The same, and nobody else makes one for the address until the transaction ends, or deletes the one that is
// there. Where nobody waits for the answer, the transaction knows of a failure.
Task<std::optional<Known>> hold_address(Call& call, Transaction& change, std::string email);
Task<Known> hold_address(Transaction& change, std::string email);

// Adds a statement that comes before all that changes who may come in, or takes a proof away: until the
// transaction ends nobody comes in, and who was quicker is seen by the statements that follow.
void hold_person(Batch& batch, const std::string& account);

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

Task<Rows> show_person(Service& service, std::string id);

}  // namespace kivo::guests::auth
