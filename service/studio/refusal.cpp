/*
 * Turns a database's error into JSON for an editor. describe_refusal() copies the fields that the
 * error has, then builds one text from them, for which marked_line() finds the place in the SQL.
 */
#include "service/studio/refusal.h"

#include <cstdlib>

#include "common/text.h"

namespace kivo::studio {
namespace {

// The line that holds the character with this number, and a "^" below that.
std::string marked_line(std::string_view sql, std::size_t position) {
  std::size_t left = position ? position - 1 : 0;
  for (int number = 1;; number++) {
    const std::string_view line = sql.substr(0, sql.find('\n'));
    // Characters, as the position counts them; remove_prefix() below needs bytes.
    const std::size_t length = count_characters(line);
    if (left <= length) {
      const std::string label = "LINE " + std::to_string(number) + ": ";
      return label + std::string(line) + "\n" + std::string(label.size() + left, ' ') + "^\n";
    }
    // This was the last line, so the position lies beyond the text and nothing is marked.
    if (line.size() == sql.size()) return "";
    left -= length + 1;
    sql.remove_prefix(line.size() + 1);
  }
}

}  // namespace

Json describe_refusal(const projects::DatabaseError& error, const std::string& sql) {
  const auto& fields = error.fields();
  auto field = [&](char letter) {
    const auto found = fields.find(letter);
    return found == fields.end() ? "" : found->second;
  };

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
  // 'P' is a place in the caller's SQL. 'p' belongs to the query in 'q', so that is shown without
  // a mark.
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

}  // namespace kivo::studio
