/*
 * Checks JSON text in one pass, hands out its values as views into that text, and writes JSON from
 * parts. Reading drives a Checker, which keeps open containers and member names on its own stacks,
 * so that a long text can be left between values and taken up again. Only a text that passed
 * becomes a Json; the walkers, lookups and decoders lean on that and leave out bounds checks.
 * Strings are decoded when asked for and lookups go through the source anew, so the text has to
 * outlive its values.
 */
#include "guests/lib/json.h"

#include <algorithm>
#include <set>
#include <vector>

#include "guests/lib/text.h"

namespace kivo::guests {
namespace {

constexpr int deepest = 100;
// Bounds the sum over one whole text: 16,794 numbers like 1e999 add 16,777,206 zeros and still
// pass, one more is refused.
constexpr size_t most_zeros = 16 << 20;
constexpr const char* spaces = " \t\r\n";

size_t skip_space(std::string_view text, size_t at) {
  return std::min(text.find_first_not_of(spaces, at), text.size());
}

// Each of these gives the place behind what begins at `at`, or npos if that isn't well formed.
constexpr size_t bad = std::string_view::npos;

size_t end_of_string(std::string_view text, size_t at) {
  for (++at; at < text.size(); ++at) {
    const char byte = text[at];
    if (byte == '"') return at + 1;
    if (static_cast<unsigned char>(byte) < ' ') return bad;
    if (byte != '\\') continue;
    if (++at == text.size()) return bad;
    if (text[at] == 'u') {
      for (int i = 0; i < 4; ++i)
        if (++at >= text.size() || !isxdigit(static_cast<unsigned char>(text[at]))) return bad;
    } else if (std::string_view("\"\\/bfnrt").find(text[at]) == bad) {
      return bad;
    }
  }
  return bad;
}

size_t end_of_digits(std::string_view text, size_t at) {
  const size_t end = std::min(text.find_first_not_of("0123456789", at), text.size());
  return end == at ? bad : end;
}

// Adds to `zeros` what the database adds when it writes out numbers such as 1e99.
size_t end_of_number(std::string_view text, size_t at, size_t& zeros) {
  auto is = [&](std::string_view wanted) { return at < text.size() && wanted.find(text[at]) != bad; };
  at += is("-");
  const bool zero = is("0");
  const size_t begin = at;
  // A leading zero has to stand alone: 0 and 0.5 pass, 01 doesn't, as its digits end two places
  // behind `begin`.
  if ((at = end_of_digits(text, at)) == bad || (zero && at > begin + 1)) return bad;
  if (is(".") && (at = end_of_digits(text, at + 1)) == bad) return bad;
  if (!is("eE")) return at;
  ++at;
  at += is("+-");
  const size_t end = end_of_digits(text, at);
  if (end == bad) return bad;
  // The sign of the exponent doesn't matter, so 1e-99 counts 99. More than three digits go over
  // the limit at once, even in 1e0001.
  zeros += end - at > 3 ? most_zeros + 1 : size_t(*whole_number(text.substr(at, end - at)));
  return end;
}

// Words are compared by their beginning only: for nullx this gives the place of the x, and the
// callers refuse what follows.
size_t end_of_scalar(std::string_view text, size_t at, size_t& zeros) {
  if (at >= text.size()) return bad;
  if (text[at] == '"') return end_of_string(text, at);
  for (std::string_view word : {"true", "false", "null"})
    if (text.substr(at, word.size()) == word) return at + word.size();
  return end_of_number(text, at, zeros);
}

// Of a value that was found well formed.
size_t end_of_value(std::string_view text, size_t at) {
  // Counts brackets without telling the two kinds apart, as the earlier check has matched them.
  // Strings are stepped over whole, so that the inner bracket of ["]"] isn't counted.
  int depth = 0;
  size_t zeros = 0;
  do {
    const char byte = text[at];
    if (byte == '[' || byte == '{')
      ++depth, ++at;
    else if (byte == ']' || byte == '}')
      --depth, ++at;
    else if (byte == '"')
      at = end_of_string(text, at);
    else if (depth)
      ++at;
    else
      return end_of_scalar(text, at, zeros);
  } while (depth);
  return at;
}

std::uint32_t code_unit(std::string_view digits) {
  std::uint32_t unit = 0;
  for (char digit : digits.substr(0, 4))
    unit = unit << 4 | (digit <= '9' ? digit - '0' : (digit | 32) - 'a' + 10);
  return unit;
}

// What a well formed string stands for.
std::optional<std::string> unquoted(std::string_view source) {
  source = source.substr(1, source.size() - 2);
  std::string text;
  text.reserve(source.size());
  for (size_t at = 0; at < source.size(); ++at) {
    if (source[at] != '\\') {
      text += source[at];
      continue;
    }
    // Characters at the same place belong together. An escaped quote, backslash or slash isn't
    // found here and stands for itself.
    static constexpr std::string_view names = "bfnrt", meant = "\b\f\n\r\t";
    const char name = source[++at];
    if (name != 'u') {
      const size_t number = names.find(name);
      text += number == bad ? name : meant[number];
      continue;
    }
    std::uint32_t code = code_unit(source.substr(at + 1));
    at += 4;
    if (code >> 10 == 0xd800 >> 10) {  // the first half of a pair
      const std::string_view next = source.substr(at + 1);
      if (!next.starts_with("\\u") || code_unit(next.substr(2)) >> 10 != 0xdc00 >> 10) return {};
      code = 0x10000 + ((code & 0x3ff) << 10 | (code_unit(next.substr(2)) & 0x3ff));
      at += 6;
    } else if (!code || code >> 10 == 0xdc00 >> 10) {
      return {};
    }
    add_utf8(text, code);
  }
  return text;
}

// Reads through a text once, without recursion.
class Checker {
 public:
  explicit Checker(std::string_view text) : text_(text) {}

  // The place behind the value at `at`; or earlier, if unfinished(), from which it goes on with another call.
  size_t run(size_t at, size_t enough = bad) {
    // Pauses only where a value is due inside an open container. There open_, names_ and zeros_
    // hold all that the next call needs to go on.
    while (true) {
      // Here a value begins.
      if (at >= enough && unfinished()) return at;
      if (at < text_.size() && (text_[at] == '{' || text_[at] == '[')) {
        if (open_.size() == deepest) return fail("is nested deeper than 100 levels");
        open_.push_back({text_[at] == '{', names_.size()});
        at = skip_space(text_, at + 1);
        if (at == text_.size()) return bad;
        if (text_[at] != closing()) {
          if (open_.back().object && (at = name(at)) == bad) return bad;
          continue;
        }
      } else if ((at = end_of_scalar(text_, at, zeros_)) == bad) {
        return bad;
      } else if (zeros_ > most_zeros) {
        return fail("has numbers that are too long when they are written out");
      } else if (open_.empty()) {
        return at;
      } else {
        at = skip_space(text_, at);
      }
      // And here values end, as many as there are.
      while (at < text_.size() && text_[at] == closing()) {
        if (!close()) return fail(twice);
        if (open_.empty()) return at + 1;
        at = skip_space(text_, at + 1);
      }
      // Whatever is still open needs a comma now. A value or name must follow it, so [1,] is
      // refused.
      if (at == text_.size() || text_[at] != ',') return bad;
      at = skip_space(text_, at + 1);
      if (open_.back().object && (at = name(at)) == bad) return bad;
    }
  }
  bool unfinished() const { return !open_.empty(); }
  size_t zeros() const { return zeros_; }
  std::string_view trouble() const { return trouble_; }  // where that isn't plain to see

 private:
  static constexpr char twice[] = "names a member twice";
  size_t fail(std::string_view why) {
    trouble_ = why;
    return bad;
  }

  // The names of an object begin at `first_name` in names_ and reach to its end while the object
  // is the innermost one. Those beyond the first 10,000 go to `more_names`, decoded, where a
  // repeated one is noticed at once.
  struct Container {
    bool object;
    size_t first_name;
    std::set<std::string> more_names = {};  // which would take long to sort at once
  };
  char closing() const { return open_.back().object ? '}' : ']'; }

  // Goes from the quote of a name past the colon to its value. Names in names_ stay as written,
  // with quotes and escapes, until close() compares them.
  size_t name(size_t at) {
    if (at == text_.size() || text_[at] != '"') return bad;
    const size_t end = end_of_string(text_, at);
    if (end == bad) return bad;
    const std::string_view name = text_.substr(at, end - at);
    if (names_.size() - open_.back().first_name < many)
      names_.push_back(name);
    else if (!open_.back().more_names.insert(decoded(name)).second)
      return fail(twice);
    at = skip_space(text_, end);
    if (at == text_.size() || text_[at] != ':') return bad;
    return skip_space(text_, at + 1);
  }

  // False if the object had two members of one name.
  bool close() {
    const auto begin = names_.begin() + long(open_.back().first_name);
    const std::set<std::string>& more = open_.back().more_names;
    bool escaped = false;
    for (auto name = begin; name != names_.end(); ++name) escaped |= name->find('\\') != bad;
    bool fine = true;
    if (escaped || !more.empty()) {
      std::vector<std::string> all;
      for (auto name = begin; name != names_.end(); ++name) all.push_back(decoded(*name));
      std::sort(all.begin(), all.end());
      fine = std::adjacent_find(all.begin(), all.end()) == all.end();
      for (const std::string& name : all) fine &= !more.contains(name);
    } else if (names_.end() - begin > 1) {
      std::sort(begin, names_.end());
      fine = std::adjacent_find(begin, names_.end()) == names_.end();
    }
    // Drops the names of this object, so that those of the one around it are last again, as name()
    // and close() need them.
    names_.resize(open_.back().first_name);
    open_.pop_back();
    return fine;
  }

  static std::string decoded(std::string_view name) { return unquoted(name).value_or("\0"); }

  static constexpr size_t many = 10'000;
  const std::string_view text_;
  std::vector<Container> open_;
  std::vector<std::string_view> names_;  // of the members of all objects that are open
  size_t zeros_ = 0;
  std::string_view trouble_;
};

// A text that is read in as many steps as one likes.
class Reading {
 public:
  explicit Reading(std::string_view text) : text_(text), checker_(text) {}

  // False when there is no more to do.
  bool go_on(size_t size) {
    // A step that is as long as the text or longer gets no limit. Checking each part for UTF-8 by
    // itself can't cut a character in two, because steps end where a value begins or ends.
    const size_t from = at_;
    at_ = checker_.run(from, size < text_.size() ? from + size : bad);
    if (at_ != bad && !is_utf8(text_.substr(from, at_ - from))) at_ = bad;
    return at_ != bad && checker_.unfinished();
  }
  const Checker& checker() const { return checker_; }

  // The value without what is around it; empty if it isn't well formed.
  std::string_view value() const {
    // Ask only after go_on() has returned false. Anything but blanks behind the value, as in `1
    // 2`, makes the whole text malformed.
    if (at_ == bad || skip_space(text_, at_) != text_.size()) return {};
    return text_.substr(begin_, at_ - begin_);
  }

 private:
  const std::string_view text_;
  Checker checker_;
  const size_t begin_ = skip_space(text_, 0);
  size_t at_ = begin_;
};

}  // namespace

std::optional<Json> Json::read(std::string_view text, std::string* trouble) {
  Reading reading(text);
  reading.go_on(bad);
  if (trouble) *trouble = reading.checker().trouble();
  const std::string_view value = reading.value();
  return value.empty() ? std::nullopt : std::optional(Json(value));
}

Task<std::optional<Json>> Json::read_long(std::string_view text, std::string* trouble) {
  // Keeps its place through the pauses. A step runs on until a value begins, so one long string is
  // read in one go.
  Reading reading(text);
  while (reading.go_on(step)) co_await SpareTime();
  const std::string_view value = reading.value();
  if (trouble) *trouble = reading.checker().trouble();
  co_return value.empty() ? std::nullopt : std::optional(Json(value));
}

std::optional<std::string> Json::text() const {
  if (!is_text()) return {};
  return unquoted(source_);
}

std::optional<std::int64_t> Json::number() const {
  if (!is_number()) return {};
  const bool negative = first() == '-';
  const auto size = whole_number(source_.substr(negative));
  if (!size) return {};
  return negative ? -*size : *size;
}

size_t Json::zeros() const {
  // Reads the source once more, as a Json keeps no count: [1e5,2e-3] gives 5 + 3 = 8, and a
  // missing value 0.
  Reading reading(source_);
  reading.go_on(bad);
  return reading.checker().zeros();
}

Json Json::operator[](std::string_view name) const {
  if (!is_object()) return {};
  // The iterator treats colons like commas, so names and values come in turn: each round looks at
  // a name and steps on to its value.
  for (Iterator at(source_.substr(1)); at != Iterator(); ++at) {
    const std::string_view key = (*at).source_, plain = key.substr(1, key.size() - 2);
    const bool found = plain.find('\\') == bad ? plain == name : unquoted(key) == name;
    ++at;
    if (found) return *at;
  }
  return {};
}

Json::Iterator& Json::Iterator::operator++() {
  // From `[1, 2]` the walk gets `1, 2]`, takes 1, leaves `, 2]`, takes 2, then meets the bracket
  // and becomes equal to end(). Nested values are passed over whole, so a closing bracket met here
  // is the container's own.
  const size_t begin = rest_.find_first_not_of(" \t\r\n,:");
  if (begin == bad || rest_[begin] == ']' || rest_[begin] == '}') {
    *this = Iterator();
    return *this;
  }
  const size_t end = end_of_value(rest_, begin);
  item_ = rest_.substr(begin, end - begin);
  rest_.remove_prefix(end);
  return *this;
}

void Json::Members::Iterator::read() {
  // at_ stands on a name before this and on its value afterwards, from where operator++ goes on to
  // the next name.
  if (!(at_ != Json::Iterator())) return;
  member_.name = unquoted((*at_).source()).value_or("");
  ++at_;
  member_.value = *at_;
}

std::string misunderstood(Json object, std::string_view known) {
  if (object && !object.is_object() && !object.is_null())
    return "This has to be an object: " + std::string(object.source().substr(0, 100));
  for (const auto& [name, value] : object.members()) {
    // Becomes the sign behind the name, or a quote if there is none. For objects, lists and texts
    // that is also the character their source begins with: `tags[` wants a source that begins with
    // [.
    char kind = 0;
    for (std::string_view rest = known; !rest.empty();) {
      const std::string_view one = cut(rest, ' '), plain = one.substr(0, one.find_first_of("{[?*"));
      if (plain == name) kind = plain == one ? '"' : one.back();
    }
    // Comes before the test for null, so an unknown member is refused even if it is null.
    if (!kind) return "Unknown member: " + name;
    if (kind == '*' || value.is_null()) continue;
    if (kind == '?' ? value.is_bool() : value.source()[0] == kind) continue;
    const char* wanted = kind == '{'   ? "an object"
                         : kind == '[' ? "a list"
                         : kind == '?' ? "true or false"
                                       : "a text";
    return name + " has to be " + wanted;
  }
  return "";
}

namespace json {

std::string quoted(std::string_view text) {
  static constexpr char digits[] = "0123456789abcdef";
  std::string result = "\"";
  result.reserve(text.size() + 2);
  // Asked once for the whole text. If any of it is no UTF-8, each byte from 0x80 up is replaced by
  // a U+FFFD of its own.
  const bool fine = is_utf8(text);
  for (char byte : text) {
    if (static_cast<unsigned char>(byte) < ' ') {
      if (byte == '\n')
        result += "\\n";
      else
        result += {'\\', 'u', '0', '0', digits[byte >> 4], digits[byte & 15]};
    } else if (byte == '"' || byte == '\\') {
      result += {'\\', byte};
    } else if (!fine && (byte & 0x80)) {
      result += "\xef\xbf\xbd";
    } else {
      result += byte;
    }
  }
  return result + '"';
}

std::string object(std::initializer_list<Member> members) {
  std::string text = "{";
  for (const Member& member : members) {
    // Longer than the opening bracket means that a member was written already.
    if (text.size() > 1) text += ',';
    text += json::quoted(member.name) + ':' + member.value.text();
  }
  return text + '}';
}

}  // namespace json
}  // namespace kivo::guests
