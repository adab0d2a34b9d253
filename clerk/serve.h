// What every clerk does. Its main() says which questions of common/clerk_protocol.h it knows:
//
//   int main() { return serve({to(query), to(describe_tables)}, most_memory); }
#pragma once

#include <functional>
#include <map>
#include <string>

#include "clerk/reply.h"

namespace kivo::clerk {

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

// Answers one question after another, until nobody asks any more. The process ends where that takes more than
// so many bytes. Before the first one it gives up what it won't need.
int serve(const Answers& answers, std::uint64_t memory, void (*give_up)() = nullptr);

}  // namespace kivo::clerk
