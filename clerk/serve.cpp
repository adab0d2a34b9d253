#include "clerk/serve.h"

#include <sys/prctl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <new>

#include "clerk/asker.h"
#include "common/error.h"
#include "common/files.h"

namespace kivo::clerk {
namespace {

using namespace std::string_literals;

// What is asked for can take any amount, and nobody else may notice. Nothing of it may stay in a file, as
// questions hold passwords.
void limit_ourselves([[maybe_unused]] std::uint64_t memory, [[maybe_unused]] void (*give_up)()) {
  const auto limit = [](__rlimit_resource what, rlim_t most) {
    const rlimit both = {most, most};
    if (::setrlimit(what, &both) != 0) throw Error::system("cannot set a limit");
  };
  limit(RLIMIT_FSIZE, 64 << 20);
  std::ofstream("/proc/self/oom_score_adj") << 1000;  // the system ends us first
  (void)::nice(5);                                    // and serves the application before us
  ::prctl(PR_SET_DUMPABLE, 0);
  std::set_new_handler([] { ::_exit(1); });
#if !__has_feature(address_sanitizer) && !__has_feature(thread_sanitizer)  // which take far more
  limit(RLIMIT_DATA, memory);
  if (give_up) give_up();
#endif
}

void answer(const Answers& answers, const Message& question) {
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

int serve(const Answers& answers, std::uint64_t memory, void (*give_up)()) try {
  std::signal(SIGPIPE, SIG_IGN);
  limit_ourselves(memory, give_up);
  while (true) answer(answers, *receive(asker(), true));
} catch (const std::exception&) {
  return Error::current().code() != "closed";
}

}  // namespace kivo::clerk
