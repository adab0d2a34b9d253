// Sends mail through a server, encrypted from the first secret on.
#pragma once

#include <string>

#include "guests/lib/loop.h"

namespace kivo::guests {

struct MailServer {
  std::string host;
  int port = 587;  // 465 begins encrypted
  std::string user, password;
  std::string sender, sender_name;  // "noreply@shop.example", "Shop"
};

struct Mail {
  std::string to, subject;
  std::string text, html;  // html may be empty
};

// Returns "", or why it wasn't sent. A server that offers no encryption gets no password, unless it runs on
// this machine. There it may have any certificate, too.
Task<std::string> send_mail(const MailServer& server, Mail mail);

// Whether that is the server's last word about the mail: else it may take it later.
bool was_refused(std::string_view why);

// Whether it can be an address to write to: one, and nothing that could be taken for a command.
bool is_mail_address(std::string_view text);

// The message as it is sent, for tests.
std::string write_mail(const MailServer& server, const Mail& mail);

}  // namespace kivo::guests
