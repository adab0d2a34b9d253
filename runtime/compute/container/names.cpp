/*
 * Reads and writes DNS messages as plain strings and keeps no state: parse_question() takes the
 * name, the kind and the length from a query, and answer_question() reuses those bytes for the
 * reply.
 */
#include "runtime/compute/container/names.h"

#include <algorithm>

namespace kivo::compute {

std::optional<Question> parse_question(const std::string& query) {
  constexpr size_t head = 12;
  Question question{};
  size_t at = head;
  while (at < query.size() && query[at]) {
    const size_t size = static_cast<unsigned char>(query[at]);
    if (size > 63 || at + size >= query.size()) return std::nullopt;
    question.name += (question.name.empty() ? "" : ".") + query.substr(at + 1, size);
    at += size + 1;
  }
  if (at + 5 > query.size() || question.name.find('\0') != std::string::npos) return std::nullopt;
  std::transform(question.name.begin(), question.name.end(), question.name.begin(),
                 [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; });
  question.wants_v4 = query.compare(at + 1, 4, std::string("\0\1\0\1", 4)) == 0;
  question.size = at + 5;
  return question;
}

std::string answer_question(std::string query, const Question& question,
                            std::optional<std::uint32_t> address) {
  query.resize(question.size);
  std::string head = query.substr(0, 2) + std::string("\x81\x80\0\1\0\0\0\0\0\0", 10);
  if (!address) head[3] = '\x83';  // no such name
  if (address && question.wants_v4) head[7] = 1;
  query.replace(0, head.size(), head);
  // A question of another kind about a known name gets a reply with neither error nor records.
  if (!address || !question.wants_v4) return query;
  query += std::string("\xC0\x0C\0\1\0\1\0\0\0\x3C\0\4", 12);
  for (int shift : {24, 16, 8, 0}) query += char(*address >> shift);
  return query;
}

}  // namespace kivo::compute
