// Sessions: what a person who has signed in gets, renews and gives back.
#pragma once

#include "guests/auth/call.h"

namespace kivo::guests::auth {

// Begins a session for an account, and answers with it. `method` is how it was proved: password, otp, oauth.
Task<> begin_session(Call& call, std::string account, std::string method);

// The same, but as the part of an address behind "#".
Task<std::string> session_for_page(Call& call, std::string account, std::string method, std::string type);

// After a second factor: the same session, raised.
Task<> raise_session(Call& call, std::string factor);

Task<> renew_session(Call& call);  // POST /token?grant_type=refresh_token
Task<> sign_out(Call& call);       // POST /logout

// Finds the account of the access token, or refuses.
Task<bool> identify_account(Call& call);

// A code that a page exchanges for a session with the secret that it kept (PKCE).
struct Challenge {
  std::string text, method;  // empty: none
};
bool read_challenge(const Call& call, Challenge& challenge);  // of the body or the parameters; or refuses
Task<std::string> make_code(Service& service, std::string account, std::string method, Challenge challenge);
Task<> exchange_code(Call& call);  // POST /token?grant_type=pkce

}  // namespace kivo::guests::auth
