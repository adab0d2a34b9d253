// How record.h sees a struct: a table of its members, so that one reader and one writer
// serve all records. Nothing here is for others.
#pragma once

#include <boost/describe.hpp>
#include <boost/type_index.hpp>
#include <concepts>
#include <limits>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "common/json.h"
#include "common/record_rules.h"

namespace kivo::record::shape {

using Ordered = nlohmann::ordered_json;

// Where in a document a value stands, for errors.
struct Place {
  const Place* outer = nullptr;
  std::string_view name = {};  // of a member, else it is the element `index`
  size_t index = 0;
};

struct Member {
  std::string name;  // in JSON
  bool defaulted;    // may be absent, in an array too
  bool optional;     // may be absent, but not in an array
  void (*read)(const Json& value, const Place& place, void* record);
  Ordered (*write)(const void* record);
  bool (*left_out)(const void* record);  // null: never
};

struct Shape {
  std::string type;
  bool ignores_unknown;
  std::vector<Member> members;
};

void read_record(const Json& value, const Place& place, const Shape& shape, void* record);
Ordered write_record(const Shape& shape, const void* record);

std::string to_text(const Ordered& value);
std::string to_pretty_text(const Ordered& value);
Json to_json(const Ordered& value);

bool read_boolean(const Json& value, const Place& place);
std::string read_string(const Json& value, const Place& place);
uint64_t read_unsigned(const Json& value, const Place& place, int bits);
int64_t read_signed(const Json& value, const Place& place, int bits);
size_t read_choice(const Json& value, const Place& place, std::span<const std::string_view> names);
const Json::array_t& read_list(const Json& value, const Place& place);
const Json::object_t& read_map(const Json& value, const Place& place);

std::string json_name(std::string_view name, Names names);

template <class T>
inline constexpr bool is_list = false;
template <class T>
inline constexpr bool is_list<std::vector<T>> = true;
template <class T>
inline constexpr bool is_list<std::set<T>> = true;

template <class T>
inline constexpr bool is_map = false;
template <class T>
inline constexpr bool is_map<std::map<std::string, T>> = true;

template <class T>
inline constexpr bool is_optional = false;
template <class T>
inline constexpr bool is_optional<std::optional<T>> = true;

template <class T>
const Shape& shape_of();

// The texts of a described enum; the value of each is its place in the list of enumerators.
template <class T>
struct Choices {
  std::vector<std::string_view> names;
  std::vector<T> values;

  Choices() {
    boost::mp11::mp_for_each<boost::describe::describe_enumerators<T>>([&](auto choice) {
      std::string_view name = choice.name;
      if (name.ends_with('_')) name.remove_suffix(1);
      names.push_back(name);
      values.push_back(choice.value);
    });
  }
  static const Choices& all() {
    static const Choices choices;
    return choices;
  }
};

template <class T>
T read(const Json& value, const Place& place) {
  if constexpr (std::same_as<T, Json>) {
    return value;
  } else if constexpr (std::same_as<T, bool>) {
    return read_boolean(value, place);
  } else if constexpr (std::same_as<T, std::string>) {
    return read_string(value, place);
  } else if constexpr (std::unsigned_integral<T>) {
    return T(read_unsigned(value, place, std::numeric_limits<T>::digits));
  } else if constexpr (std::signed_integral<T>) {
    return T(read_signed(value, place, std::numeric_limits<T>::digits + 1));
  } else if constexpr (std::is_enum_v<T>) {
    const Choices<T>& choices = Choices<T>::all();
    return choices.values[read_choice(value, place, choices.names)];
  } else if constexpr (is_optional<T>) {
    return value.is_null() ? T() : T(read<typename T::value_type>(value, place));
  } else if constexpr (is_list<T>) {
    T list;
    size_t index = 0;
    for (const Json& element : read_list(value, place))
      list.insert(list.end(), read<typename T::value_type>(element, {&place, {}, index++}));
    return list;
  } else if constexpr (is_map<T>) {
    T map;
    for (const auto& [name, element] : read_map(value, place))
      map.emplace(name, read<typename T::mapped_type>(element, {&place, name}));
    return map;
  } else {
    T record;
    read_record(value, place, shape_of<T>(), &record);
    return record;
  }
}

template <class T>
Ordered write(const T& value) {
  if constexpr (std::is_enum_v<T>) {
    const Choices<T>& choices = Choices<T>::all();
    for (size_t i = 0; i < choices.values.size(); ++i)
      if (choices.values[i] == value) return choices.names[i];
    return nullptr;
  } else if constexpr (is_optional<T>) {
    return value ? write(*value) : Ordered();
  } else if constexpr (is_list<T>) {
    Ordered list = Ordered::array();
    for (const auto& element : value) list.push_back(write(element));
    return list;
  } else if constexpr (is_map<T>) {
    Ordered map = Ordered::object();
    for (const auto& [name, element] : value) map.push_back({name, write(element)});
    return map;
  } else if constexpr (boost::describe::has_describe_members<T>::value) {
    return write_record(shape_of<T>(), &value);
  } else {
    return value;
  }
}

template <class T>
constexpr Rules rules_of() {
  if constexpr (requires { T::rules; })
    return T::rules;
  else
    return {};
}

template <class T>
using MembersOf =
    boost::describe::describe_members<T, boost::describe::mod_public | boost::describe::mod_inherited>;

// Whether rules name only members that there are.
template <class T>
constexpr bool known(const Members& names) {
  for (std::string_view name : names) {
    bool found = false;
    boost::mp11::mp_for_each<MembersOf<T>>([&](auto member) { found = found || name == member.name; });
    if (!found) return false;
  }
  return true;
}

template <class T, class Described>
Member member_of() {
  constexpr Rules rules = rules_of<T>();
  constexpr auto pointer = Described::pointer;
  using Value = std::remove_cvref_t<decltype(std::declval<T&>().*pointer)>;
  Member member = {
      .name = rules.stored_as.first == Described::name ? std::string(rules.stored_as.second)
                                                       : json_name(Described::name, rules.names),
      .defaulted = rules.defaulted.contains(Described::name) || rules.left_out.contains(Described::name),
      .optional = is_optional<Value>,
      .read = [](const Json& value, const Place& place,
                 void* record) { static_cast<T*>(record)->*pointer = shape::read<Value>(value, place); },
      .write = [](const void* record) { return shape::write(static_cast<const T*>(record)->*pointer); },
      .left_out = nullptr,
  };
  if constexpr (rules.left_out.contains(Described::name))
    member.left_out = [](const void* record) {
      static const Value fresh = T().*pointer;
      return static_cast<const T*>(record)->*pointer == fresh;
    };
  return member;
}

template <class T>
const Shape& shape_of() {
  static_assert(boost::describe::has_describe_members<T>::value, "describe it with BOOST_DESCRIBE_STRUCT");
  static_assert(known<T>(rules_of<T>().defaulted) && known<T>(rules_of<T>().left_out),
                "the rules name a member that the record doesn't have");
  static const Shape shape = [] {
    std::string type = boost::typeindex::type_id<T>().pretty_name();
    Shape shape = {type.substr(type.rfind(':') + 1), rules_of<T>().unknown == Unknown::ignored, {}};
    boost::mp11::mp_for_each<MembersOf<T>>(
        [&](auto member) { shape.members.push_back(member_of<T, decltype(member)>()); });
    return shape;
  }();
  return shape;
}

}  // namespace kivo::record::shape
