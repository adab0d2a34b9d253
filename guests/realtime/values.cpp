#include "guests/realtime/values.h"

#include <cstdio>
#include <ctime>

#include "guests/lib/json.h"

namespace kivo::guests::realtime {
namespace {

enum class Kind { text, boolean, number, json, time };

Kind kind_of(std::uint32_t type) {
  switch (type) {
    case 16:
      return Kind::boolean;
    case 20:
    case 21:
    case 23:
    case 26:
    case 700:
    case 701:
    case 1700:
      return Kind::number;
    case 114:
    case 3802:
      return Kind::json;
    case 1114:
    case 1184:
      return Kind::time;
    default:
      return Kind::text;
  }
}

// The type of what an array holds; 0 for other types.
std::uint32_t element_of(std::uint32_t type) {
  constexpr std::uint32_t arrays[][2] = {{1000, 16},   {1005, 21},   {1007, 23},   {1016, 20},   {1028, 26},
                                         {1021, 700},  {1022, 701},  {1231, 1700}, {199, 114},   {3807, 3802},
                                         {1009, 25},   {1015, 1043}, {1014, 1042}, {2951, 2950}, {1115, 1114},
                                         {1185, 1184}, {1182, 1082}, {1183, 1083}, {1270, 1266}, {1187, 1186},
                                         {1041, 869},  {651, 650},   {1002, 18},   {1003, 19},   {1001, 17}};
  for (const auto& [array, element] : arrays)
    if (array == type) return element;
  return 0;
}

std::string plain(std::string_view text, std::uint32_t type) {
  switch (kind_of(type)) {
    case Kind::boolean:
      return text == "t" ? "true" : "false";
    case Kind::number: {
      const auto number = Json::read(text);  // not so NaN and Infinity
      return number && number->is_number() ? std::string(text) : json::quoted(text);
    }
    case Kind::json:
      return std::string(text);
    case Kind::time: {  // as JSON has it elsewhere: "2020-01-31T10:20:30+01:00"
      std::string time(text);
      const size_t space = time.find(' '),
                   zone = space == time.npos ? space : time.find_first_of("+-", space);
      if (zone != time.npos && time.find(':', zone) == time.npos) time.insert(zone + 3, ":00");
      if (space != time.npos) time[space] = 'T';
      return json::quoted(time);
    }
    case Kind::text:
      break;
  }
  return json::quoted(text);
}

// One array out of "{1,{2,NULL},"a\"b"}", which is taken off the text.
std::string read_array(std::string_view& text, std::uint32_t element) {
  std::string items;
  text.remove_prefix(1);
  while (!text.empty() && text[0] != '}') {
    if (!items.empty()) items += ',';
    if (text[0] == '{') {
      items += read_array(text, element);
    } else {
      const bool quoted = text[0] == '"';
      std::string item;
      if (quoted) text.remove_prefix(1);
      while (!text.empty() && (quoted ? text[0] != '"' : text[0] != ',' && text[0] != '}')) {
        if (text[0] == '\\' && text.size() > 1) text.remove_prefix(1);
        item += text[0];
        text.remove_prefix(1);
      }
      if (quoted && !text.empty()) text.remove_prefix(1);
      items += !quoted && item == "NULL" ? "null" : plain(item, element);
    }
    if (!text.empty() && text[0] == ',') text.remove_prefix(1);
  }
  if (!text.empty()) text.remove_prefix(1);
  return "[" + items + "]";
}

}  // namespace

std::string to_json(const Cell& cell, std::uint32_t type, std::string_view type_name) {
  if (cell.kind != Cell::text) return "null";
  std::uint32_t element = element_of(type);
  if (!element && type_name.starts_with('_')) element = 25;  // an array of a type that a user has made
  if (!element || !cell.value.starts_with('{')) return plain(cell.value, type);
  std::string_view text = cell.value;
  return read_array(text, element);
}

std::int64_t unix_seconds(std::int64_t time) { return 946'684'800 + time / 1'000'000; }

std::string time_text(std::int64_t time) {
  const time_t seconds = time_t(unix_seconds(time));
  char text[40];
  const size_t size = strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%S", gmtime(&seconds));
  std::snprintf(text + size, sizeof text - size, ".%03dZ", int(time / 1000 % 1000));
  return text;
}

}  // namespace kivo::guests::realtime
