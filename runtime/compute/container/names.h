// Questions about names, as every program asks them of a name server. For this room.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace kivo::compute {

struct Question {
  std::string name;  // in lower case
  bool wants_v4;
  size_t size;  // of the query up to the question's end
};

// Nothing for what is no question about a name.
std::optional<Question> parse_question(const std::string& query);

// The answer to `query`: that there is no such name, or its address if one of that kind was asked for.
std::string answer_question(std::string query, const Question& question,
                            std::optional<std::uint32_t> address);

}  // namespace kivo::compute
