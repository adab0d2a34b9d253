// Whose an account is.
//
// Anybody can write down an address, as his own when he signs up, or as the new one of an account that he
// has. Its owner is who reads its mails. He shows himself by a link or a code that went there, or by a
// provider who has proved the address. Others may have come before him, so his browser asks:
//
// - Where mails have to prove addresses, an account holds nothing until then but what the project has noted
//   or chosen. What sign-ups bring lies in auth.sign_ups. The page of a sign-up's mail asks whether that was
//   him: about what came from where he is, or if there is none, about the others. Where different passwords
//   were chosen, he goes on without one, unless the mail is that of the one sign-up from there. So does who
//   comes in another way.
// - Where addresses are trusted, an account is whose signs up first, and its identities are `unproved`. When
//   the address's owner first comes in, his page asks whether that was him. If not, all that lets in is over:
//   password, sessions, second factors, providers, and codes under way. From then on all stays.
// - For an address to become another account's, he's asked whether that is his. But who has asked for an
//   account of his own with the address, from here, comes into that one.
//
// Apps that take a code ask nobody. There a password counts if it's the only one, and came from here, and
// accounts that are unproved or shall get another address let in only where they have been used. Who chooses
// a new password wants no old one.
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

// What a link's reader has to say first: whether he has signed up, or has the account that shall get his
// address. His answer is the parameter `own`. Without a text there is no question, without a yes only one
// answer.
struct Question {
  std::string text = {}, yes = {}, no = {};
  std::string about = "true";  // comes back as the parameter `opened`
};
Task<Question> question_before(Call& call, std::string token);

// The account of an address that a provider has proved, if somebody may be in it who hasn't: its owner is to
// be asked first. None if he has another account with that provider.
Task<Rows> find_unproved(Transaction& change, std::string email, std::string provider, std::string id);

// Each of these adds statements -------------------------------------------------------------------

// For when the owner of an account's address has shown himself. If mails had to prove it, the account gets
// what he has brought.
void prove_person(Batch& batch, const std::string& account, const std::string& password = "",
                  const std::string& data = "{}");

// For when he has said what becomes of an unproved account: he keeps all that lets in, or it ends.
void settle_account(Batch& batch, const std::string& account, bool keeps);

// Keeps what somebody has brought who signed up. Of who was refused, and has no password, it only notes that
// there is one more.
void note_sign_up(Batch& batch, const Link& link, const std::string& password = "");

// Takes an address from who has only asked for a mail there, for when an account gets it that need not, or
// has.
void free_address(Batch& batch, const std::string& email, const std::string& account = "");

// For when the project itself makes an account that somebody has asked for: from now on it's the project's.
void claim_person(Batch& batch, const std::string& account, const std::string& data);

}  // namespace kivo::guests::auth
