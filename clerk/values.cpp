#include "clerk/values.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <map>
#include <vector>

#include "common/error.h"
#include "common/json.h"
#include "common/text.h"

namespace kivo::clerk {
namespace {

// The database's numbers of its types.
enum Type : std::uint32_t {
  boolean = 16,
  bytes = 17,
  big_integer = 20,
  small_integer = 21,
  integer = 23,
  text_type = 25,
  object_id = 26,
  json_text = 114,
  real = 700,
  double_precision = 701,
  circle = 718,
  json_binary = 3802,
  interval_in_list = 0xFFFF0001,  // not of the database: intervals are texts elsewhere
};

// The types of lists, each with that of its elements.
constexpr std::pair<std::uint32_t, std::uint32_t> lists[] = {
    {199, json_text},         {1000, boolean},   {1001, bytes},
    {1005, small_integer},    {1007, integer},   {1021, double_precision},
    {1022, double_precision}, {1028, object_id}, {1187, interval_in_list},
    {1231, double_precision}, {3807, json_text}, {651, text_type},  // cidr
    {791, text_type},                                               // money
    {1003, text_type},                                              // name
    {1008, text_type},                                              // regproc
    {1009, text_type},                                              // text
    {1014, text_type},                                              // character
    {1015, text_type},                                              // character varying
    {1016, text_type},                                              // bigint, whose elements stay texts
    {1040, text_type},                                              // macaddr
    {1041, text_type},                                              // inet
    {1115, text_type},                                              // timestamp
    {1182, text_type},                                              // date
    {1183, text_type},                                              // time
    {1185, text_type},                                              // timestamp with time zone
    {1270, text_type},                                              // time with time zone
    {2951, text_type},                                              // uuid
    {3907, text_type},                                              // numrange
};

template <class Number>
void append_number(std::string& json, Number value) {
  std::array<char, 32> digits;
  json.append(digits.data(), std::to_chars(digits.data(), digits.data() + digits.size(), value).ptr);
}

std::int64_t read_integer(std::string_view text) {
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  std::int64_t value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error == std::errc::result_out_of_range) throw Error("number too large to fit in target type");
  if (error != std::errc() || end != text.data() + text.size()) throw Error("invalid digit found in string");
  return value;
}

double read_double(std::string_view text) {
  double value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error == std::errc::result_out_of_range) return std::strtod(std::string(text).c_str(), nullptr);
  if (error != std::errc() || end != text.data() + text.size()) throw Error("invalid float literal");
  return value;
}

void append_double(std::string& json, double value) {
  if (std::isfinite(value))
    append_number(json, value);
  else
    json += "null";
}

// As the database has checked it, so that long numbers and repeated members stay; only the white space
// between values goes.
void append_json(std::string& json, std::string_view text) {
  if (!is_utf8(text)) return append_text(json, text);
  while (!text.empty()) {
    if (text.front() == '"') {
      std::size_t end = 1;
      while (end < text.size() && text[end] != '"') end += text[end] == '\\' ? 2 : 1;
      end = std::min(end + 1, text.size());
      json += text.substr(0, end);
      text.remove_prefix(end);
    } else {
      const std::size_t end = std::min(text.find_first_of("\" \t\r\n"), text.size());
      json += text.substr(0, end);
      text.remove_prefix(end);
      while (!text.empty() && std::string_view(" \t\r\n").find(text.front()) != text.npos)
        text.remove_prefix(1);
    }
  }
}

// -------------------------------------------------------------------------------------------- Bytes

unsigned read_byte(std::string_view digits, int base) {
  unsigned value = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, base);
  if (error != std::errc() || end != digits.data() + digits.size() || value > 255)
    throw Error("invalid digit found in string");
  return value;
}

void append_bytes(std::string& json, std::string_view text) {
  json += R"({"type":"Buffer","data":[)";
  bool first = true;
  auto append = [&](unsigned byte) {
    if (!std::exchange(first, false)) json += ',';
    append_number(json, byte);
  };
  if (text.starts_with("\\x")) {
    if (text.size() % 2) throw Error("bytea hex length");
    for (std::size_t i = 2; i < text.size(); i += 2) append(read_byte(text.substr(i, 2), 16));
  } else {
    while (!text.empty()) {
      std::size_t used = 1;
      if (text.front() != '\\') {
        append(static_cast<unsigned char>(text.front()));
      } else if (text.starts_with("\\\\")) {
        append('\\');
        used = 2;
      } else {
        if (text.size() < 4) throw Error("bytea escape");
        append(read_byte(text.substr(1, 3), 8));
        used = 4;
      }
      text.remove_prefix(used);
    }
  }
  json += "]}";
}

// ------------------------------------------------------------------------------ Circles, intervals

void append_circle(std::string& json, std::string_view text) {
  constexpr std::string_view brackets = "<>()";
  while (!text.empty() && brackets.find(text.front()) != text.npos) text.remove_prefix(1);
  while (!text.empty() && brackets.find(text.back()) != text.npos) text.remove_suffix(1);
  std::string plain(text);
  std::erase(plain, ')');
  std::vector<double> numbers;
  for (const std::string_view number : split(plain, ',')) numbers.push_back(read_double(number));
  if (numbers.size() != 3) throw Error("circle fields");
  constexpr std::array names = {"{\"x\":", ",\"y\":", ",\"radius\":"};
  for (std::size_t i = 0; i < 3; i++) {
    json += names[i];
    append_double(json, numbers[i]);
  }
  json += '}';
}

// "1 year 2 mons -01:02:03.5", as far as it isn't zero.
void append_interval(std::string& json, std::string_view text) {
  std::map<std::string_view, double> parts;
  auto next = [&text] {
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    const std::string_view word = text.substr(0, text.find(' '));
    text.remove_prefix(word.size());
    return word;
  };
  for (std::string_view word = next(); !word.empty(); word = next()) {
    if (word.find(':') == word.npos) {
      const double count = read_double(word.starts_with('+') ? word.substr(1) : word);
      const std::string_view unit = next();
      if (unit == "year" || unit == "years")
        parts["years"] = count;
      else if (unit == "mon" || unit == "mons")
        parts["months"] = count;
      else if (unit == "day" || unit == "days")
        parts["days"] = count;
      else
        throw Error("interval unit");
      continue;
    }
    const double sign = word.starts_with('-') ? -1 : 1;
    word.remove_prefix(std::min(word.find_first_not_of("+-"), word.size()));
    std::vector<double> clock;
    while (true) {
      const std::size_t colon = std::min(word.find(':'), word.size());
      clock.push_back(read_double(word.substr(0, colon)));
      if (colon == word.size()) break;
      word.remove_prefix(colon + 1);
    }
    if (clock.size() != 3) throw Error("interval clock");
    const double seconds = std::trunc(clock[2]);
    parts["hours"] = sign * clock[0];
    parts["minutes"] = sign * clock[1];
    parts["seconds"] = sign * seconds;
    parts["milliseconds"] = sign * std::round((clock[2] - seconds) * 1e9) / 1e6;
  }
  json += '{';
  for (const auto& [name, value] : parts) {
    if (value == 0) continue;
    if (json.back() != '{') json += ',';
    append_text(json, name);
    json += ':';
    append_double(json, value);
  }
  json += '}';
}

// -------------------------------------------------------------------------------------------- Lists

// "{1,NULL,{2,3}}", lists in lists with brackets of their own.
void append_list(std::string& json, std::uint32_t element, std::string_view text) {
  std::size_t at = 0;
  if (text.starts_with('[')) {  // where its elements' numbers don't begin with 1
    at = text.find('{');
    if (at == text.npos) throw Error("array dimensions");
  }
  if (at == text.size() || text[at] != '{') throw Error("array opening brace");

  std::string value;
  auto read_value = [&](auto ends) {
    value.clear();
    for (; at < text.size() && !ends(text[at]); at++) {
      if (text[at] == '\\' && ++at == text.size()) throw Error("array escape");
      value += text[at];
    }
  };
  std::size_t depth = 0;
  bool expects_element = true;
  do {
    const char c = at < text.size() ? text[at] : '\0';
    if (!expects_element) {
      if (c != ',' && c != '}') throw Error("array separator");
      json += c == ',' ? ',' : ']';
      depth -= c == '}';
      expects_element = c == ',';
      at++;
    } else if (c == '{') {
      json += '[';
      depth++;
      at++;
      if (at < text.size() && text[at] == '}') {
        json += ']';
        depth--;
        at++;
        expects_element = false;
      }
    } else {
      if (c == '"') {
        at++;
        read_value([](char c) { return c == '"'; });
        if (at++ == text.size()) throw Error("array quote");
        append_value(json, element, value);
      } else {
        const std::size_t start = at;
        read_value([](char c) { return c == ',' || c == '}'; });
        if (text.substr(start, at - start) == "NULL")
          json += "null";
        else
          append_value(json, element, value);
      }
      expects_element = false;
    }
  } while (depth > 0);
  if (at != text.size()) throw Error("array trailing data");
}

// Characters that a JSON text can't hold as they are.
constexpr auto special = [] {
  std::array<bool, 256> table = {};
  for (int c = 0; c < 256; c++) table[c] = c < 0x20 || c == '"' || c == '\\' || c >= 0x80;
  return table;
}();

}  // namespace

void append_text(std::string& json, std::string_view text) {
  const bool plain = std::none_of(text.begin(), text.end(), [](unsigned char c) { return special[c]; });
  if (plain) {
    json += '"';
    json += text;
    json += '"';
  } else {
    json += json::to_text(std::string(text));
  }
}

void append_value(std::string& json, std::uint32_t type, std::string_view text) {
  switch (type) {
    case text_type:
      return append_text(json, text);
    case boolean:
      json += text == "t" ? "true" : "false";
      return;
    case bytes:
      return append_bytes(json, text);
    case big_integer: {
      constexpr std::int64_t exact = 9'007'199'254'740'991;  // in a page, where numbers are doubles
      const std::int64_t value = read_integer(text);
      if (value < -exact || value > exact) return append_text(json, text);
      return append_number(json, value);
    }
    case small_integer:
    case integer:
    case object_id:
      return append_number(json, read_integer(text));
    case json_text:
    case json_binary:
      return append_json(json, text);
    case real:
    case double_precision:
      return append_double(json, read_double(text));
    case circle:
      return append_circle(json, text);
    case interval_in_list:
      try {
        return append_interval(json, text);
      } catch (const Error&) {  // in another style, which sessions can choose
        return append_text(json, text);
      }
    default:
      break;
  }
  for (const auto& [list, element] : lists)
    if (type == list) return append_list(json, element, text);
  append_text(json, text);
}

}  // namespace kivo::clerk
