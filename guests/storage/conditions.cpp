#include "guests/storage/conditions.h"

#include <ctime>

#include "guests/lib/text.h"

namespace kivo::guests::storage {
namespace {

std::string_view without_quotes(std::string_view tag) {
  return tag.size() > 1 && tag.starts_with('"') && tag.ends_with('"') ? tag.substr(1, tag.size() - 2) : tag;
}

// Some clients leave the quotes out. A tag that begins with W/ names no exact content.
bool names(std::string_view list, std::string_view tag, bool exactly) {
  if (trim_blanks(list) == "*") return true;
  while (!list.empty()) {
    std::string_view one = trim_blanks(cut(list, ','));
    if (!exactly && one.starts_with("W/")) one.remove_prefix(2);
    if (!tag.empty() && without_quotes(one) == without_quotes(tag)) return true;
  }
  return false;
}

// In any of the three forms that HTTP has had.
std::optional<std::int64_t> read_date(const std::string& text) {
  for (const char* form :
       {"%a, %d %b %Y %H:%M:%S GMT", "%A, %d-%b-%y %H:%M:%S GMT", "%a %b %d %H:%M:%S %Y"}) {
    tm date{};
    const char* end = strptime(text.c_str(), form, &date);
    if (end && !*end) return timegm(&date);
  }
  return {};
}

}  // namespace

int Conditions::judge(std::string_view tag, std::string_view date) const {
  const auto changed = read_date(std::string(date));
  if (match.empty() ? unmodified && changed && *changed > *unmodified : !names(match, tag, true)) return 412;
  if (none_match.empty() ? modified && changed && *changed <= *modified : names(none_match, tag, false))
    return 304;
  return 0;
}

std::optional<Conditions> read_conditions(const Headers& headers, const std::string& before) {
  auto find = [&](const char* name) { return headers.find(before + name); };
  Conditions conditions{.match = headers.get(before + "if-match"),
                        .none_match = headers.get(before + "if-none-match")};
  if ((find("if-match") && conditions.match.empty()) ||
      (find("if-none-match") && conditions.none_match.empty()))
    return {};
  if (const std::string* date = find("if-unmodified-since"))
    if (!(conditions.unmodified = read_date(*date))) return {};
  // Pages write "0" there to get a file anew.
  if (const std::string* date = find("if-modified-since")) conditions.modified = read_date(*date);
  return conditions;
}

}  // namespace kivo::guests::storage
