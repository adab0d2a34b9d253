#include "clerk/refusal.h"

#include <algorithm>
#include <cstdlib>

#include "common/numbers.h"
#include "common/text.h"

namespace kivo::clerk {
namespace {

// The line that holds the character with this number, and a "^" below that.
std::string marked_line(std::string_view sql, std::size_t position) {
  constexpr std::size_t longest_line = 10'000;  // that anybody would look through
  std::size_t left = position ? position - 1 : 0;
  for (int number = 1;; number++) {
    const std::string_view line = sql.substr(0, sql.find('\n'));
    const std::size_t length = count_characters(line);
    if (left <= length) {
      if (length > longest_line) return "";
      const std::string label = "LINE " + std::to_string(number) + ": ";
      return label + std::string(line) + "\n" + std::string(label.size() + left, ' ') + "^\n";
    }
    if (line.size() == sql.size()) return "";
    left -= length + 1;
    sql.remove_prefix(line.size() + 1);
  }
}

// The text's bytes from `begin` to `end`, and what else belongs to their first and last character.
std::string_view piece(std::string_view text, std::size_t begin, std::size_t end) {
  while (!starts_character(text, begin)) --begin;
  while (!starts_character(text, end)) ++end;
  return text.substr(begin, end - begin);
}

}  // namespace

Json describe_refusal(const DatabaseError& error, const std::string& sql) {
  const auto& fields = error.fields();
  const auto field = [&](char letter) { return error.field(letter); };
  Json description = Json::object();
  constexpr std::pair<char, const char*> names[] = {{'M', "message"},
                                                    {'C', "code"},
                                                    {'S', "severity"},
                                                    {'P', "position"},
                                                    {'p', "internalPosition"},
                                                    {'q', "internalQuery"},
                                                    {'D', "detail"},
                                                    {'H', "hint"},
                                                    {'W', "where"},
                                                    {'s', "schema"},
                                                    {'t', "table"},
                                                    {'c', "column"},
                                                    {'n', "constraint"}};
  for (const auto& [letter, name] : names)
    if (fields.contains(letter)) description[name] = field(letter);

  std::string text = field('S') + ":  " + field('C') + ": " + field('M') + "\n";
  if (fields.contains('P'))
    text += marked_line(sql, std::strtoul(field('P').c_str(), nullptr, 10));
  else if (fields.contains('p'))
    text += "QUERY:  " + field('q') + "\n";
  constexpr std::pair<char, const char*> labels[] = {{'D', "DETAIL"}, {'H', "HINT"}, {'W', "CONTEXT"}};
  for (const auto& [letter, label] : labels)
    if (fields.contains(letter)) text += std::string(label) + ":  " + field(letter) + "\n";
  description["formattedError"] = text;
  return description;
}

std::string reason_of(const DatabaseError& error, std::string_view sql) {
  constexpr std::size_t longest_place = 1000;
  std::string reason = error.message();
  if (reason.starts_with("extension ") && reason.ends_with(" is not available"))
    return reason;                      // the rest tells of files that nobody can put there
  for (const char letter : {'D', 'H'})  // its detail, and how it may be mended
    if (const std::string more = error.field(letter); !more.empty()) reason += "\n" + more;
  // A function that a trigger has called stands nowhere in the text.
  reason += line_at(sql, read_number<std::size_t>(error.field('P')).value_or(0));
  reason += line_at(error.field('q'), read_number<std::size_t>(error.field('p')).value_or(0));
  if (const std::string place = error.field('W'); !place.empty())
    reason += "\nIn " + std::string(piece(place, 0, std::min(place.size(), longest_place)));
  return reason;
}

std::string line_at(std::string_view sql, std::size_t position) {
  constexpr std::size_t around = 100;
  if (position == 0 || (sql.size() <= 2 * around && sql.find('\n') == sql.npos)) return "";
  std::size_t at = 0;
  for (std::size_t count = 0; at < sql.size(); ++at)
    if (starts_character(sql, at) && ++count == position) break;
  const std::size_t begin = at == 0 ? 0 : sql.rfind('\n', at - 1) + 1,
                    end = std::min(sql.find('\n', at), sql.size());
  return "\nIn this line: " +
         std::string(piece(sql, at - std::min(at - begin, around), std::min(end, at + around)));
}

}  // namespace kivo::clerk
