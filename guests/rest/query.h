// What a request asks for: "select=id,director(name)&year=gt.1930&order=title", taken apart. Nothing here
// knows the database.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "guests/lib/text.h"

namespace kivo::guests {

// A column, or what lies in its JSON: data->address->>city
struct Field {
  std::string column;
  std::vector<std::string> path;
  bool as_text = false;
};

struct Condition {
  enum Kind { compare, all, any } kind = compare;
  bool negated = false;
  std::vector<Condition> parts;  // of the last two kinds

  Field field;
  std::string operation;            // "eq", as it is written
  std::string language;             // of a text search
  std::string value;                // of all but
  std::vector<std::string> values;  // "in"
};

struct Order {
  Field field;
  bool descending = false;
  std::string nulls;  // "first", "last" or nothing
};

struct Embedded;

struct Selected {
  std::string name;  // in the answer; empty for all columns
  Field field;
  std::string type;                    // to cast to
  std::shared_ptr<Embedded> embedded;  // in place of a field
};

struct Query {
  std::vector<Selected> selected;
  std::vector<Condition> filters;  // all must hold
  std::vector<Order> order;
  std::optional<std::int64_t> limit, offset;
};

// Rows of another table.
struct Embedded {
  std::string table, hint;
  bool inner = false;
  Query query;
};

// A parameter that isn't understood, and why, where its form is fine: "names \"id\" twice".
struct Unclear {
  std::string parameter, reason = "";
};

// Takes what is addressed to the query out of the parameters: all but those that `others` names.
std::optional<Unclear> read_query(const std::vector<Parameter>& parameters,
                                  const std::vector<std::string>& others, Query& query);

// "a,b" as names.
std::optional<std::vector<std::string>> read_names(std::string_view list);

}  // namespace kivo::guests
