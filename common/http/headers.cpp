/*
 * Keeps the text of all header fields in one string, with an entry for each that says where its
 * name and value lie, and tests names, values and comma-separated lists. add() checks a field
 * before append() stores it, and set() goes through add(). Lookups walk the entries in order and
 * return views into the string, so a change to the headers may leave those dangling.
 */
#include "common/http/headers.h"

#include <algorithm>
#include <set>

#include "common/error.h"
#include "common/text.h"

namespace kivo::http {

namespace {

// Calls `action` with each token of a comma-separated value.
template <class Action>
void each_token(std::string_view value, Action action) {
  // Empty tokens are passed over: "a,, b" gives "a" and "b".
  while (!value.empty())
    if (auto token = trim_blanks(cut(value, ',')); !token.empty()) action(token);
}

}  // namespace

bool same_name(std::string_view a, std::string_view b) { return a.size() == b.size() && same_letters(a, b); }

bool valid_name(std::string_view name) {
  constexpr std::string_view marks = "!#$%&'*+-.^_`|~";
  return !name.empty() && std::all_of(name.begin(), name.end(), [&](char c) {
    // Setting bit 32 folds capitals onto small letters: 'A' is 65 and becomes 97, 'a'.
    return (c >= '0' && c <= '9') || ((c | 32) >= 'a' && (c | 32) <= 'z') || marks.find(c) != marks.npos;
  });
}

bool valid_value(std::string_view value) {
  // Blanks at either end are refused, as are line breaks and zero bytes, so a value can't start
  // another header line. Bytes above 127 pass, which is why `c` is unsigned.
  return trim_blanks(value) == value && std::all_of(value.begin(), value.end(), [](unsigned char c) {
           return c == '\t' || (c >= ' ' && c != 127);
         });
}

bool is_visible(std::string_view value) {
  return std::all_of(value.begin(), value.end(), [](char c) { return c == '\t' || (c >= ' ' && c <= '~'); });
}

Headers::Headers(std::initializer_list<Field> fields) {
  for (Field field : fields) add(field.name, field.value);
}

// `index` must be below size(); nothing checks it. The value follows its name directly in text_.
Headers::Field Headers::operator[](std::size_t index) const {
  const Entry& entry = entries_[index];
  std::string_view text = text_;
  return {text.substr(entry.start, entry.name_size),
          text.substr(entry.start + entry.name_size, entry.value_size)};
}

std::optional<std::string_view> Headers::find(std::string_view name) const {
  for (Field field : *this) {
    if (same_name(field.name, name)) return field.value;
  }
  return std::nullopt;
}

std::size_t Headers::count(std::string_view name) const {
  std::size_t count = 0;
  for (Field field : *this) count += same_name(field.name, name);
  return count;
}

bool Headers::has_token(std::string_view name, std::string_view token) const {
  bool found = false;
  for (Field field : *this) {
    // A value with bytes outside visible ASCII is ignored whole, even if one of its tokens would
    // match.
    if (!same_name(field.name, name) || !is_visible(field.value)) continue;
    each_token(field.value, [&](std::string_view each) { found |= same_name(each, token); });
  }
  return found;
}

// Makes no checks, unlike add(). The entry must come first, as its start is the size of text_
// before the name is added.
void Headers::append(std::string_view name, std::string_view value) {
  entries_.push_back({static_cast<std::uint32_t>(text_.size()), static_cast<std::uint32_t>(name.size()),
                      static_cast<std::uint32_t>(value.size())});
  text_ += name;
  text_ += value;
}

void Headers::clear() {
  text_.clear();
  entries_.clear();
}

void Headers::add(std::string_view name, std::string_view value) {
  if (!valid_name(name) || !valid_value(value)) {
    throw Error("Header \"" + std::string(name) + "\" can't be sent", "invalid_header");
  }
  append(name, value);
}

// The new field goes to the end, even if the old one stood earlier.
void Headers::set(std::string_view name, std::string_view value) {
  std::string own(value);  // may be a view of what remove() drops
  remove(name);
  add(name, own);
}

// Erases entries only. The letters stay in text_ until clear(), as taking them out would shift the
// starts of later entries.
void Headers::remove(std::string_view name) {
  std::string own(name);
  std::erase_if(entries_, [&](const Entry& entry) {
    return same_name(std::string_view(text_).substr(entry.start, entry.name_size), own);
  });
}

void strip_hop_by_hop(Headers& headers) {
  std::set<std::string> names = {"connection",
                                 "keep-alive",
                                 "proxy-connection",
                                 "proxy-authorization",
                                 "proxy-authenticate",
                                 "te",
                                 "trailer",
                                 "transfer-encoding",
                                 "upgrade"};
  // Needs a pass of its own, since a Connection header may come after the fields it names. "close,
  // X-Foo" adds "close" and "x-foo"; lower case is what the lookup below uses.
  for (auto field : headers) {
    if (!same_name(field.name, "connection") || !is_visible(field.value)) continue;
    each_token(field.value, [&](std::string_view token) { names.insert(lower_ascii(token)); });
  }
  Headers kept;  // in one go: both may be thousands
  for (const auto [name, value] : headers)
    if (!names.contains(lower_ascii(name))) kept.add(name, value);
  // Replaced only at the end: the views in the loops point into `headers`, and if add() throws, it
  // is left as it was.
  headers = std::move(kept);
}

// Upgrade must be "websocket" alone, while Connection may list more, as in "keep-alive, Upgrade".
bool is_websocket_upgrade(const Headers& headers) {
  return same_name(headers.get("upgrade"), "websocket") && headers.has_token("connection", "upgrade");
}

}  // namespace kivo::http
