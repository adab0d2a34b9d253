// Whose an account is.
//
// Anybody can write down an address, as his own when he signs up, or as the new one of an account that he
// has. Its owner is who reads its mails. He shows himself by a link or a code that went there, or by a
// provider who has proved the address. What strangers have brought before then has to be gone, and nothing
// tells them from him but the place where he is. So it depends on what the address was until now:
//
// - Only claimed, by who signed up: the account keeps the password that came from here, if he follows a mail
//   about signing up. One that came from elsewhere it keeps only if he says that he chose it, and if nobody
//   else has asked for the address. There are no other ways in yet.
// - Trusted without a proof, as projects may do: all stays if somebody was signed in here before. Else all
//   that lets in is over: password, sessions, second factors, providers, and codes under way.
// - Proved: he has been here before, and all stays.
// - To become another account's: that account gets it if it was signed in here before, or if the
//   project asked for it. Anybody can sign others in to his own account, by a link, so a browser asks them.
//   But who has asked for an account of his own with the address, from here, comes into that one.
//
// What the project itself has noted or chosen always stays, and all older links are over. The first second
// factor makes all places new but the one where it was added, also for an owner who added it himself.
//
// Where addresses must be confirmed, a provider that hasn't proved somebody's address leads him to a new
// account without one, and stays with that. Into an old one with the address lead a mail and its password.
// Only where that was signed in before is he refused. And nobody learns there whether an address has an
// account: who has signed up hears that it isn't confirmed, also if the account is another one's.
#pragma once

#include "guests/auth/links.h"

namespace kivo::guests::auth {

enum class Use { refused, half, done };

// Does what a link is for, which the transaction has taken away, and makes it the link of the account that it
// leads into. An answer is there only after a refusal. Half is done when a new address waits for the old
// one's owner to agree, or the other way round; that is committed.
Task<Use> use_link(Call& call, Transaction& change, Link& link);

// What a link's reader has to say first, if it came from another place than his: whether he chose the
// password, or has the account that shall get his address. A yes is the parameter `own`. Without a text there
// is none.
struct Question {
  std::string text = {}, yes = {}, no = {};
};
Task<Question> question_before(Call& call, std::string token);

// Adds statements for when somebody at this place has proved an account's address. If it was only claimed,
// the account gets what came with the proof.
void prove_person(Batch& batch, const std::string& account, const std::string& place,
                  const std::string& password = "", const std::string& data = "{}");

// Adds a statement that takes an address from who only signed up with it and never proved it, for when an
// account gets it that need not, or has.
void free_address(Batch& batch, const std::string& email, const std::string& account = "");

// While an address is only claimed ---------------------------------------------------------------

// For when somebody signs up once more, with the same password.
void restate_person(Batch& batch, const std::string& account, const std::string& data);

// For when somebody asks who may be another one than those before. It forgets what they brought, and notes
// that several have come.
void doubt_person(Batch& batch, const std::string& account);

// For when the project itself makes the account: from now on it's the project's.
void claim_person(Batch& batch, const std::string& account, const std::string& data);

}  // namespace kivo::guests::auth
