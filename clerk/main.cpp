// kivo-clerk: answers all questions of common/clerk_protocol.h but those about pictures (images/main.cpp).
#include "clerk/advice.h"
#include "clerk/branches.h"
#include "clerk/content.h"
#include "clerk/functions.h"
#include "clerk/leavings.h"
#include "clerk/logs.h"
#include "clerk/moves.h"
#include "clerk/notebooks.h"
#include "clerk/query.h"
#include "clerk/run.h"
#include "clerk/serve.h"
#include "clerk/tables.h"
#include "clerk/types.h"
#include "common/crypto.h"
#include "common/scrypt.h"

using namespace kivo;
using namespace kivo::clerk;

// The key is the text of the reply. The salt comes in base64, and value() throws if it can't be
// decoded, so scrypt() never runs with a salt that is missing.
static Reply<Scrypt> make_key(const Scrypt& question, const std::string& passphrase) {
  return {{}, scrypt(passphrase, crypto::from_base64(question.salt).value(), question.factor)};
}

int main() {
  // All that this process can answer is in this one list, which serve() gets together with the
  // limit on memory. What serve() returns becomes the exit code of the process.
  return serve(
      {to(query_logs),    to(list_logs),      to(function_log),    to(last_words),    to(sign_in),
       to(query),         to(describe),       to(see_to),          to(history),       to(replay),
       to(fingerprint),   to(differences),    to(describe_tables), to(advise),        to(generate_types),
       to(serve_content), to(export_content), to(serve_notebooks), to(read_function), to(look),
       to(change),        to(make_key)},
      most_memory);
}
