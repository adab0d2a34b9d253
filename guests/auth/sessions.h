// Sessions: what a person who has signed in gets, renews and gives back.
#pragma once

#include "guests/auth/call.h"

namespace kivo::guests::auth {

// A code that a page exchanges for a session with the secret that it kept (PKCE).
struct Challenge {
  std::string text, method;  // empty: none
};
bool read_challenge(const Call& call, Challenge& challenge);  // of the body or the parameters; or refuses
Task<> exchange_code(Call& call);                             // POST /token?grant_type=pkce

// Both sign an account in and end the transaction, in which its proof has been used up: that is undone after
// a refusal, which is answered. `method` is how it was proved: password, otp, oauth.
Task<> begin_session(Call& call, Transaction& change, std::string account, std::string method);

// The address of a page that finds a session behind "#", or a code if it has a challenge. "" after a refusal.
Task<std::string> lead_in(Call& call, Transaction& change, std::string account, std::string method,
                          std::string type, Challenge challenge, std::string page);

// After a second factor: the same session, raised. Likewise.
Task<> raise_session(Call& call, Transaction& change, std::string factor);

// Ends the account's other sessions; and the caller's, too, if it has been renewed since his token was made,
// for then others may have it. Who hasn't shown the second factor ends no session of somebody who has.
void end_others(Batch& batch, const Account& account);

// Takes a second factor away, one in use only if `proved`. The account's sessions but that of the caller have
// to show another one again: who has the old one may be in them. Gives its ID.
Task<Rows> forget_factor(Call& call, std::string account, std::string factor, bool proved);

// The mark by which auth.known_places remembers where somebody was signed in.
std::string place_of(const Service& service, const std::string& client);
std::string place_of(const Call& call);

// Whether somebody with one of these addresses, which have blanks between them, was signed in here before.
Task<bool> was_here(Call& call, std::string emails);

Task<> renew_session(Call& call);  // POST /token?grant_type=refresh_token
Task<> sign_out(Call& call);       // POST /logout

// Finds the account of the access token, or refuses.
Task<bool> identify_account(Call& call);

}  // namespace kivo::guests::auth
