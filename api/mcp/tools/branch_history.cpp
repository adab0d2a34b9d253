/*
 * Compares, cuts and joins migration histories, which are JSON arrays of records. The comparing
 * functions look at whole records, so two migrations with the same version but other statements
 * are different. Joining is the one operation that changes records: appended() gives the added
 * ones new versions where needed, so that versions compared as texts keep their order.
 */
#include "api/mcp/tools/branch_history.h"

#include <algorithm>

#include "common/error.h"

namespace kivo::mcp {
namespace {

// Versions are decimal numbers, and compared as texts: so they keep their length.
std::string raised(std::string version) {
  // Adds one from the right with carry: "0199" becomes "0200". The text grows just when all digits
  // are nines, as "999" to "1000". It expects digits only.
  for (size_t at = version.size(); at-- > 0;) {
    if (version[at] != '9') {
      ++version[at];
      return version;
    }
    version[at] = '0';
  }
  return "1" + version;
}

bool is_number(const std::string& text) {
  return !text.empty() && text.size() <= 38 && text.find_first_not_of("0123456789") == text.npos;
}

std::string version_of(const Json& migration) {
  if (!migration.is_object() || !migration.contains("version") || !migration["version"].is_string())
    throw Error("Invalid migration version");
  return migration["version"];
}

// Of equal length, with zeros in front.
bool is_less(std::string left, std::string right) {
  // Without the zeros "9" would come after "10" as text; with them "09" comes before it.
  const size_t size = std::max(left.size(), right.size());
  left.insert(0, size - left.size(), '0');
  right.insert(0, size - right.size(), '0');
  return left < right;
}

}  // namespace

// An empty history begins every other. The sizes are compared first, because std::equal reads as
// many records of the longer one as the shorter one has.
bool is_prefix(const Json& longer, const Json& shorter) {
  return longer.is_array() && shorter.is_array() && shorter.size() <= longer.size() &&
         std::equal(shorter.begin(), shorter.end(), longer.begin());
}

Json common_start(const Json& one, const Json& other) {
  return Json(
      Json::array_t(one.begin(), std::mismatch(one.begin(), one.end(), other.begin(), other.end()).first));
}

Json tail(const Json& history, size_t from) {
  // Gives an empty array if the start lies at or behind the end.
  Json rest = Json::array();
  for (size_t at = from; at < history.size(); ++at) rest.push_back(history[at]);
  return rest;
}

Json appended(const Json& history, const Json& more) {
  // The highest numeric version, wherever it stands in the history. Recorded versions that aren't
  // numbers are passed over, whereas in the added ones they are an error.
  std::string last = "0";
  for (const Json& migration : history)
    if (const std::string version = version_of(migration); is_number(version) && is_less(last, version))
      last = version;
  Json all = history;
  for (Json migration : more) {
    std::string version = version_of(migration);
    if (version.starts_with('+')) version.erase(0, 1);
    if (!is_number(version)) throw Error("Invalid migration version");
    // Behind "0009", the versions "5" and "12" become "0010" and "0012": the first isn't higher
    // and so is raised from the last, the second is and just gets zeros up to the same length.
    if (!is_less(last, version)) version = raised(last);
    if (version.size() < last.size()) version.insert(0, last.size() - version.size(), '0');
    migration["version"] = last = version;
    all.push_back(std::move(migration));
  }
  return all;
}

}  // namespace kivo::mcp
