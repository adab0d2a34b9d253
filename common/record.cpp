#include <cctype>
#include <utility>

#include "common/error.h"
#include "common/record_shape.h"

namespace kivo::record::shape {
namespace {

// "smtp.port", "providers[2].url"
std::string path(const Place& place) {
  if (!place.outer) return "";
  std::string text = path(*place.outer);
  if (place.name.empty()) return text + "[" + std::to_string(place.index) + "]";
  if (!text.empty()) text += ".";
  return text.append(place.name);
}

[[noreturn]] void fail(const Place& place, const std::string& message) {
  std::string where = path(place);
  throw Error(where.empty() ? message : where + ": " + message, "invalid_record");
}

// Says what was given instead, but no text: it may be a secret.
[[noreturn]] void wrong_type(const Json& value, const Place& place, const std::string& expected) {
  std::string found = value.is_number_float() ? "floating point"
                      : value.is_number()     ? "integer"
                      : value.is_object()     ? "map"
                      : value.is_array()      ? "sequence"
                                              : value.type_name();
  fail(place, "invalid type: " + found + ", expected " + expected);
}

std::string ticked(std::string_view name) { return "`" + std::string(name) + "`"; }

// "`a`", "`a` or `b`", "one of `a`, `b`, `c`"
template <class Names>
std::string one_of(const Names& names) {
  std::string text = names.size() > 2 ? "one of " : "";
  for (size_t i = 0; i < names.size(); ++i)
    text += (i == 0 ? "" : names.size() == 2 ? " or " : ", ") + ticked(names[i]);
  return text;
}

void read_object(const Json& object, const Place& place, const Shape& shape, void* record) {
  std::vector<bool> given(shape.members.size());
  for (const auto& [name, value] : object.get_ref<const Json::object_t&>()) {
    size_t i = 0;
    while (i < shape.members.size() && shape.members[i].name != name) ++i;
    if (i < shape.members.size()) {
      shape.members[i].read(value, {&place, name}, record);
      given[i] = true;
    } else if (!shape.ignores_unknown) {
      std::vector<std::string_view> names;
      for (const Member& member : shape.members) names.push_back(member.name);
      fail(place, "unknown field " + ticked(name) + ", expected " + one_of(names));
    }
  }
  for (size_t i = 0; i < given.size(); ++i) {
    const Member& member = shape.members[i];
    if (!given[i] && !member.defaulted && !member.optional)
      fail(place, "missing field " + ticked(member.name));
  }
}

void read_array(const Json& array, const Place& place, const Shape& shape, void* record) {
  size_t size = shape.members.size();
  for (size_t i = 0; i < size; ++i) {
    const Member& member = shape.members[i];
    if (i < array.size())
      member.read(array[i], {&place, member.name}, record);
    else if (!member.defaulted)
      fail(place, "invalid length " + std::to_string(i) + ", expected struct " + shape.type + " with " +
                      std::to_string(size) + (size == 1 ? " element" : " elements"));
  }
  if (array.size() > size)
    fail(place, "invalid length " + std::to_string(array.size()) + ", expected fewer elements in array");
}

template <class Integer>
Integer in_range(const Json& value, const Place& place, Integer lowest, Integer highest,
                 const std::string& type) {
  if (!value.is_number_integer()) wrong_type(value, place, type);
  bool fits = value.is_number_unsigned() ? value.get<uint64_t>() <= uint64_t(highest)
                                         : std::cmp_greater_equal(value.get<int64_t>(), lowest) &&
                                               std::cmp_less_equal(value.get<int64_t>(), highest);
  if (!fits) fail(place, "invalid value: integer " + ticked(value.dump()) + ", expected " + type);
  return value.get<Integer>();
}

}  // namespace

void read_record(const Json& value, const Place& place, const Shape& shape, void* record) {
  if (value.is_object())
    read_object(value, place, shape, record);
  else if (value.is_array())
    read_array(value, place, shape, record);
  else
    wrong_type(value, place, "struct " + shape.type);
}

Ordered write_record(const Shape& shape, const void* record) {
  Ordered object = Ordered::object();
  for (const Member& member : shape.members)
    if (!member.left_out || !member.left_out(record)) object.push_back({member.name, member.write(record)});
  return object;
}

std::string to_text(const Ordered& value) {
  return value.dump(-1, ' ', false, Ordered::error_handler_t::replace);
}

std::string to_pretty_text(const Ordered& value) {
  return value.dump(2, ' ', false, Ordered::error_handler_t::replace);
}

Json to_json(const Ordered& value) { return value; }

bool read_boolean(const Json& value, const Place& place) {
  if (!value.is_boolean()) wrong_type(value, place, "a boolean");
  return value.get<bool>();
}

std::string read_string(const Json& value, const Place& place) {
  if (!value.is_string()) wrong_type(value, place, "a string");
  return value.get<std::string>();
}

uint64_t read_unsigned(const Json& value, const Place& place, int bits) {
  return in_range<uint64_t>(value, place, 0, ~uint64_t(0) >> (64 - bits), "u" + std::to_string(bits));
}

int64_t read_signed(const Json& value, const Place& place, int bits) {
  int64_t highest = std::numeric_limits<int64_t>::max() >> (64 - bits);
  return in_range<int64_t>(value, place, -highest - 1, highest, "i" + std::to_string(bits));
}

size_t read_choice(const Json& value, const Place& place, std::span<const std::string_view> names) {
  std::string given = read_string(value, place);
  for (size_t i = 0; i < names.size(); ++i)
    if (names[i] == given) return i;
  fail(place, "unknown variant " + ticked(given) + ", expected " + one_of(names));
}

const Json::array_t& read_list(const Json& value, const Place& place) {
  if (!value.is_array()) wrong_type(value, place, "a sequence");
  return value.get_ref<const Json::array_t&>();
}

const Json::object_t& read_map(const Json& value, const Place& place) {
  if (!value.is_object()) wrong_type(value, place, "a map");
  return value.get_ref<const Json::object_t&>();
}

std::string json_name(std::string_view name, Names names) {
  if (name.ends_with('_')) name.remove_suffix(1);
  if (names == Names::as_written) return std::string(name);
  std::string text;
  for (size_t i = 0; i < name.size(); ++i)
    text += name[i] == '_' && i + 1 < name.size() ? char(std::toupper(name[++i])) : name[i];
  return text;
}

}  // namespace kivo::record::shape
