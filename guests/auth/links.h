// Mails with a link and a code, either of which proves the address once.
#pragma once

#include "guests/auth/call.h"
#include "guests/auth/sessions.h"

namespace kivo::guests::auth {

struct Link {
  std::string type;            // signup, invite, magiclink, recovery or email_change
  std::string account, email;  // the address as the account has it, or shall have it
  std::string data = "{}";     // what who asked for it says of himself
  Challenge challenge = {};
  std::string place = {};  // from where it's asked for, as place_of() has it; empty: by the project itself
  std::string about = {};  // what else the mail says
  std::string id = {};     // that of the sign-up that it belongs to; empty: any
};

// What both mails about a change of address say first, whoever has them sent.
std::string about_change(const std::string& old, const std::string& email);

struct MadeLink {
  std::string token, code, address;  // what the mail has
};

// Adds statements that make a link to the page, or the call's. It holds for a day, that of an invitation for
// a week.
MadeLink add_link(const Service& service, Batch& batch, const Link& link, const std::string& page);
MadeLink add_link(const Call& call, Batch& batch, const Link& link);

Mail mail_with(const Settings& settings, const Link& link, const MadeLink& made);

// Sends one that was made, or makes it before. False after a failure, which is answered.
Task<bool> send_link(Call& call, Link link, MadeLink made);
Task<bool> send_link(Call& call, Link link);

// Tells the owner of an address that somebody wanted to sign up with it. Otherwise as send_link().
Task<bool> tell_owner(Call& call, std::string email);

// Whether these addresses may get a mail each now; if not, that is answered. Counts for addresses that nobody
// has too. What the project itself sends has no limit but that of each address. What others have asked for
// keeps nobody waiting who was signed in from the same place before.
Task<bool> may_send(Call& call, std::vector<std::string> emails, bool for_project = false);

Task<> verify_by_link(Call& call);  // GET /verify
Task<> verify_by_code(Call& call);  // POST /verify

}  // namespace kivo::guests::auth
