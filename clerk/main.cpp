// kivo-clerk: answers the questions of common/clerk_protocol.h, one after another, until nobody asks any
// more.
#include <sys/prctl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <functional>
#include <map>
#include <new>

#include "clerk/advice.h"
#include "clerk/asker.h"
#include "clerk/branches.h"
#include "clerk/content.h"
#include "clerk/functions.h"
#include "clerk/leavings.h"
#include "clerk/logs.h"
#include "clerk/moves.h"
#include "clerk/notebooks.h"
#include "clerk/query.h"
#include "clerk/run.h"
#include "clerk/tables.h"
#include "clerk/types.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/files.h"
#include "common/scrypt.h"

namespace {

using namespace kivo;
using namespace kivo::clerk;
using namespace std::string_literals;

struct Finished {
  std::string record, text;
};
using Answers =
    std::map<std::string, std::function<Finished(const std::string& record, const std::string& text)>>;

template <class Question>
Answers::value_type to(Reply<Question> (*answer)(const Question&, const std::string&)) {
  return {Question::name, [answer](const std::string& record, const std::string& text) {
            Reply<Question> reply = answer(record::from_text<Question>(record), text);
            return Finished{record::to_text(reply.record), std::move(reply.text)};
          }};
}

Reply<Scrypt> make_key(const Scrypt& question, const std::string& passphrase) {
  return {{}, scrypt(passphrase, crypto::from_base64(question.salt).value(), question.factor)};
}

const Answers answers = {to(query_logs),      to(list_logs),       to(function_log),   to(last_words),
                         to(sign_in),         to(query),           to(describe),       to(see_to),
                         to(history),         to(replay),          to(fingerprint),    to(differences),
                         to(describe_tables), to(advise),          to(generate_types), to(serve_content),
                         to(export_content),  to(serve_notebooks), to(read_function),  to(look),
                         to(change),          to(make_key)};

// What is asked for can take any amount, and nobody else may notice. Nothing of it may stay in a file, as
// questions hold passwords.
void limit_ourselves() {
  const auto limit = [](__rlimit_resource what, rlim_t most) {
    const rlimit both = {most, most};
    if (::setrlimit(what, &both) != 0) throw Error::system("cannot set a limit");
  };
#if !__has_feature(address_sanitizer) && !__has_feature(thread_sanitizer)  // which take far more
  limit(RLIMIT_DATA, most_memory);
#endif
  limit(RLIMIT_FSIZE, 64 << 20);
  std::ofstream("/proc/self/oom_score_adj") << 1000;  // the system ends us first
  ::prctl(PR_SET_DUMPABLE, 0);
  std::set_new_handler([] { ::_exit(1); });
}

void answer(const Message& question) {
  constexpr std::size_t longest_refusal = 32 << 10, largest_text = 64 << 20;
  try {
    const Finished answer = answers.at(question.name)(
        question.record, question.file ? files::read(question.file, largest_text) : question.text);
    send(asker(), "answer", answer.record, answer.text);
  } catch (const std::exception&) {
    const Error error = Error::current();
    std::string chain;
    for (const std::string& message : error.chain()) chain += (chain.empty() ? "" : "\0"s) + message;
    send(asker(), "refusal", error.code(), chain.substr(0, longest_refusal));
  }
}

}  // namespace

int main() try {
  std::signal(SIGPIPE, SIG_IGN);
  limit_ourselves();
  while (true) answer(*receive(asker(), true));
} catch (const std::exception&) {
  return Error::current().code() != "closed";
}
