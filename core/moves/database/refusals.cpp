/*
 * Turns what psql complained about into sentences that name the objects at fault.
 * explain_refusals() walks the script and the failures side by side, both in order of line; the
 * comments that pg_restore puts before an object tell whose statement a line belongs to and which
 * entries it needs. Objects that fail because of an earlier one are passed over. write_entries()
 * gives other statements comments of the same form, so that their failures can be explained in the
 * same way.
 */
#include "core/moves/database/refusals.h"

#include <algorithm>
#include <fstream>
#include <map>
#include <set>
#include <sstream>

#include "common/crypto.h"
#include "common/numbers.h"
#include "common/text.h"

namespace kivo::moves {
namespace {

// By the line in which psql noticed it, which is that statement's last: "psql:SCRIPT:5: ERROR:  42P01".
std::map<std::size_t, std::string> read_failures(const std::string& said) {
  std::map<std::size_t, std::string> failures;
  for (const std::string_view line : split(said, '\n')) {
    for (const std::string_view severity : {": ERROR:  ", ": FATAL:  "}) {
      // In "psql:SCRIPT:5: ERROR:  42P01", place is "psql:SCRIPT:5", its last part the line's
      // number and the remainder the code. Without this severity rfind gives npos, place is the
      // whole line and the size check drops it.
      const std::string_view place = line.substr(0, line.rfind(severity));
      const auto number = read_number<std::size_t>(place.substr(place.rfind(':') + 1));
      if (place.size() < line.size() && number)
        failures.emplace(*number, line.substr(place.size() + severity.size()));
    }
  }
  return failures;
}

struct Entry {
  std::string number, type, name;
  std::set<std::string> needs;  // numbers of other entries
};

// "215 (class 1259 OID 16404)", "Dependencies: 214 213" and "Name: notes; Type: TABLE; Schema: public; Owner:
// -"
void read_comment(std::string_view comment, Entry& entry) {
  const auto after = [&](std::string_view start) {
    if (!comment.starts_with(start)) return false;
    comment.remove_prefix(start.size());
    return true;
  };
  if (after("TOC entry ")) {
    // A new entry forgets the last one with its needs. "5 (class 1259 OID 1)" gives "5";
    // write_entries() puts nothing after the number, which then counts whole.
    entry = {
        .number = std::string(comment.substr(0, comment.find(' '))), .type = {}, .name = {}, .needs = {}};
  } else if (after("Dependencies: ")) {
    std::istringstream numbers{std::string(comment)};
    for (std::string number; numbers >> number;) entry.needs.insert(number);
  } else if (after("Name: ") || after("Data for Name: ")) {
    // Each search starts where the last one found something, and one that finds nothing makes the
    // later ones find nothing, so looking at owner is enough. For "notes; Type: TABLE; Schema:
    // public; Owner: -" they give 5, 18 and 34; 8 and 10 are the lengths of "; Type: " and ";
    // Schema: ".
    const std::size_t type = comment.find("; Type: "), schema = comment.find("; Schema: ", type),
                      owner = comment.find("; Owner: ", schema);
    // The first name counts: a row in a COPY that looks like such a comment doesn't rename the
    // entry it belongs to.
    if (!entry.type.empty() || owner == comment.npos) return;
    entry.type = comment.substr(type + 8, schema - type - 8);
    const std::string_view place = comment.substr(schema + 10, owner - schema - 10);
    std::string_view name = comment.substr(0, type);
    if (entry.type == "ACL") name.remove_prefix(name.find(' ') + 1);  // "TABLE notes"
    entry.name = (place == "-" ? "" : std::string(place) + ".") + std::string(name);
  }
}

// What people know it by
std::string describe(const Entry& entry) {
  const std::pair<const char*, const char*> words[] = {
      {"TABLE DATA", "Rows of"},           {"TABLE ATTACH", "Partition"},
      {"FK CONSTRAINT", "Foreign key"},    {"MATERIALIZED VIEW DATA", "Rows of materialized view"},
      {"CHECK CONSTRAINT", "Condition"},   {"ACL", "A right on"},
      {"ROW SECURITY", "Row security of"}, {"STATEMENT", ""}};
  for (const auto& [type, word] : words)
    if (entry.type == type) return (*word ? std::string(word) + " " : "") + entry.name;
  std::string type = entry.type;
  std::ranges::transform(type.begin() + 1, type.end(), type.begin() + 1,
                         [](char sign) { return char(std::tolower(sign)); });
  return type + " " + entry.name;
}

// Each reason carries on the sentence that describe() begins, so it starts with a verb. A code
// that isn't listed is given as it is.
std::string explain(const std::string& code) {
  const std::pair<const char*, const char*> reasons[] = {
      {"42883",
       "needs a function that isn't found while the project arrives. Let functions name the schemas of what "
       "they use, as in extensions.digest()"},
      {"42P01",
       "needs a table that can't move, or isn't found while the project arrives. Let functions name the "
       "schemas of what they use, and let conditions and generated columns read no other table"},
      {"42501",
       "takes rights that only a superuser has, and hosted projects don't give. Remove it or do without"},
      {"42P13", "is defined in a way that only a superuser may use. Remove it or define it otherwise"},
      {"42P17",
       "has a definition that doesn't hold there. Hosted databases sort texts by language, not by bytes: "
       "where a partition's bounds are texts, choose others, or give the column COLLATE \"C\""},
      {"23514",
       "break a condition, or belong to another partition in the order of the hosted database. Look for rows "
       "that are older than the condition or than a function in it, and correct them"},
      {"23503",
       "refers to rows that aren't there, or that no move takes along. Correct or remove what refers to "
       "them"},
      {"23505", "has rows that count as equal there. Remove the duplicates"},
      {"23P01", "has rows that exclude each other there. Correct them"},
      {"42704",
       "needs something that isn't there while the project arrives, such as a role, or an operator of "
       "another schema. Name its schema, or remove it"},
      {"P0001",
       "is refused by a function of the project's own, which raises an error while the project arrives"},
  };
  for (const auto& [known, reason] : reasons)
    if (code == known) return reason;
  return "is refused by the hosted database (SQLSTATE " + code + "). Correct or remove it";
}

}  // namespace

std::vector<std::string> explain_refusals(const std::filesystem::path& script, const std::string& said) {
  const std::map<std::size_t, std::string> failures = read_failures(said);
  std::vector<std::string> refusals;
  std::set<std::string> spoiled, named;  // entries that failed or need one that did; those that are listed
  std::ifstream lines(script);
  Entry entry;
  std::string line;
  auto failure = failures.begin();
  for (std::size_t number = 1; failure != failures.end() && std::getline(lines, line); number++) {
    if (line.starts_with("-- ")) read_comment(std::string_view(line).substr(3), entry);
    // pg_restore writes an entry after those it needs, so one pass carries a failure on through
    // whole chains: an entry that needs a spoiled one is spoiled itself, even where its own
    // statement works.
    const bool follows =
        std::ranges::any_of(entry.needs, [&](const auto& need) { return spoiled.contains(need); });
    if (follows) spoiled.insert(entry.number);
    if (failure->first != number) continue;
    if (line.starts_with("SET default_")) {  // for the next table; who reviews names the access method itself
      ++failure;
      continue;
    }
    if (!follows && named.insert(entry.number).second)
      refusals.push_back(describe(entry) + " " + explain(failure->second));
    spoiled.insert(entry.number);
    // Say the rows of entry 9, which needs table 10, fail: then 10 is spoiled too, and a foreign
    // key that needs 10 isn't listed on its own.
    if (entry.type == "TABLE DATA")
      spoiled.insert(entry.needs.begin(), entry.needs.end());  // the table lacks them
    ++failure;
  }
  return refusals;
}

std::string write_entries(const std::vector<std::string>& statements) {
  const std::string key =
      crypto::to_hex(crypto::random_bytes(16));  // psql takes nothing for an order to itself
  std::string script = "\\restrict " + key + "\n";
  for (std::size_t i = 0; i < statements.size(); i++) {
    // Cut before the first parenthesis or semicolon: "CREATE POLICY b ON c USING (true);" becomes
    // "CREATE POLICY b ON c USING". Without a semicolon the name can't hold what read_comment()
    // searches for.
    std::string name = statements[i].substr(0, statements[i].find_first_of("(;"));
    while (name.ends_with(' ')) name.pop_back();
    // A line break would end the comment, and the rest of the name would run as SQL.
    std::ranges::replace_if(
        name, [](char sign) { return sign == '\n' || sign == '\r'; }, ' ');
    script += "-- TOC entry " + std::to_string(i) + "\n-- Name: " + name +
              "; Type: STATEMENT; Schema: -; Owner: -\n" + statements[i] + "\n";
  }
  return script + "\\unrestrict " + key + "\n";
}

}  // namespace kivo::moves
