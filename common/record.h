// Structs that travel as JSON. A record is described once, below its struct:
//
//   struct Provider {
//     bool enabled = false;
//     std::string client_id;
//     std::string url;
//     bool has_secret = false;
//
//     static constexpr record::Rules rules = {.defaulted = {"url", "has_secret"}};
//   };
//   BOOST_DESCRIBE_STRUCT(Provider, (), (enabled, client_id, url, has_secret))
//
//   auto provider = record::from_text<Provider>(R"({"enabled":true,"clientId":"x"})");
//   record::to_text(provider);  // {"enabled":true,"clientId":"x","url":"","hasSecret":false}
//
// A member may be a truth value, a number, a text, an enum described with
// BOOST_DESCRIBE_ENUM (a text), another record, a Json, an optional (null when empty), a
// vector, a set, or a map with text keys. So may the whole: from_text<std::vector<Provider>>.
//
// Without rules every member has to be given, optional ones excepted, and unknown members
// are refused. A record may also be given as an array of its values in declared order.
//
// Errors name the member and have the code invalid_record: "smtp.port: invalid value:
// integer `65536`, expected u16". Of what was given they show names and numbers, never other texts.
#pragma once

#include <boost/describe.hpp>
#include <string>
#include <string_view>

#include "common/json.h"
#include "common/record_rules.h"
#include "common/record_shape.h"

namespace kivo::record {

template <class T>
T from_json(const Json& value) {
  return shape::read<T>(value, {});
}

template <class T>
T from_text(std::string_view text) {
  return from_json<T>(json::parse(text));
}

// Members in declared order, without white space: the form that is stored and hashed.
template <class T>
std::string to_text(const T& value) {
  return shape::to_text(shape::write(value));
}

// The same with two spaces for each level.
template <class T>
std::string to_pretty_text(const T& value) {
  return shape::to_pretty_text(shape::write(value));
}

// Members in ascending order, as in every Json.
template <class T>
Json to_json(const T& value) {
  return shape::to_json(shape::write(value));
}

}  // namespace kivo::record
