// Mails on their way to the mail server.
#pragma once

#include "guests/auth/links.h"

namespace kivo::guests::auth {

// Sends one, and gives why it wasn't sent. As mail servers refuse more than a few at a time, those who have
// asked for them take turns, by the places where they are.
Task<std::string> send(Service& service, Mail mail, std::string place);

// Promises a link by mail to who has the address, and answers "{}". Whether anybody has it, and what becomes
// of the mail, is found out afterwards: nobody shall learn that from the answer or its time. Who `joins` gets
// an account if he has none.
Task<> promise_link(Call& call, Link link, bool joins = false);

// Keeps these promises, for a day if the mail server can't be reached or wants a mail later. Never ends.
Task<> keep_promises(Service& service);

}  // namespace kivo::guests::auth
