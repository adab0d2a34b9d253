// The accounts themselves.
#pragma once

#include "guests/auth/call.h"

namespace kivo::guests::auth {

// An SQL expression: the row `u` of auth.users as people and programs see it, JSON.
extern const std::string shown_person;

struct NewPerson {
  std::string id = {};                    // empty: any
  std::string email = {}, password = {};  // the latter as a hash; empty: none
  bool confirmed = false;
  std::string role = "authenticated";
  std::string data = "{}", app_data = "{}";  // JSON objects
  std::string provider = "email";
  std::string provider_id = {}, profile = "{}";  // of other providers
};

// Statements that make an account, to be followed by others. Their last one gives its JSON.
void add_person(Batch& batch, NewPerson& person);

Task<Rows> make_person(Service& service, NewPerson person);

// The JSON of an account as if it had been made: for an address that has one, which nobody shall learn here.
// "" after a failure.
Task<std::string> pretend_person(Service& service, NewPerson person);

Task<Rows> show_person(Service& service, std::string id);

}  // namespace kivo::guests::auth
