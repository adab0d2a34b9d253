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

#include "clerk/logs.h"
#include "common/error.h"
#include "common/files.h"

namespace {

using namespace kivo;
using namespace kivo::clerk;

struct Answer {
  std::string record, text;
};
using Answers =
    std::map<std::string, std::function<Answer(const std::string& record, const std::string& text)>>;

template <class Question>
Answers::value_type to(Reply<Question> (*answer)(const Question&, const std::string&)) {
  return {Question::name, [answer](const std::string& record, const std::string& text) {
            Reply<Question> reply = answer(record::from_text<Question>(record), text);
            return Answer{record::to_text(reply.record), std::move(reply.text)};
          }};
}

const Answers answers = {to(query_logs), to(list_logs), to(function_log), to(last_words)};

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

void answer(const Fd& socket, const Message& question) {
  constexpr std::size_t longest_refusal = 32 << 10, largest_text = 64 << 20;
  Answer answer;
  try {
    answer = answers.at(question.name)(
        question.record, question.file ? files::read(question.file, largest_text) : question.text);
  } catch (const std::exception&) {
    const Error error = Error::current();
    return send(socket, "refusal", error.code(), error.message().substr(0, longest_refusal));
  }
  send(socket, "answer", answer.record, answer.text);
}

}  // namespace

int main() try {
  std::signal(SIGPIPE, SIG_IGN);
  limit_ourselves();
  const Fd socket(socket_number);
  while (true) answer(socket, *receive(socket, true));
} catch (const std::exception&) {
  return Error::current().code() != "closed";
}
