// Our own SQL, which may take its time.
#pragma once

#include "clerk/database.h"
#include "clerk/reply.h"

namespace kivo::clerk {

// What the first column of the text's last row holds; "" without any.
Task<std::string> last_value(Session& session, const std::string& text);

// Runs the text as the database's owner and gives the last value of its last row; "" without any. After
// `limit` the server is told to end it, and the error has the code "timed_out".
std::string run(const Database& database, std::string settings, std::string text, Duration limit);

Reply<SignIn> sign_in(const SignIn& question, const std::string& text);

}  // namespace kivo::clerk
