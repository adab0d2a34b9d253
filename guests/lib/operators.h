// How filters compare, in addresses (year=gt.1930) and in SQL. REST takes all of them.
#pragma once

#include <algorithm>
#include <iterator>
#include <string_view>

namespace kivo::guests {

struct Operator {
  std::string_view name, sql;
  bool live = false;  // filters of changes take it, too
};
constexpr Operator operators[] = {{"eq", "=", true},
                                  {"neq", "<>", true},
                                  {"gt", ">", true},
                                  {"gte", ">=", true},
                                  {"lt", "<", true},
                                  {"lte", "<=", true},
                                  {"in", "= any", true},
                                  {"is", "is"},
                                  {"isdistinct", "is distinct from"},
                                  {"like", "like"},
                                  {"ilike", "ilike"},
                                  {"match", "~"},
                                  {"imatch", "~*"},
                                  {"cs", "@>"},
                                  {"cd", "<@"},
                                  {"ov", "&&"},
                                  {"sl", "<<"},
                                  {"sr", ">>"},
                                  {"nxr", "&<"},
                                  {"nxl", "&>"},
                                  {"adj", "-|-"},
                                  {"fts", "to_tsquery"},
                                  {"plfts", "plainto_tsquery"},
                                  {"phfts", "phraseto_tsquery"},
                                  {"wfts", "websearch_to_tsquery"}};

inline const Operator* find_operator(std::string_view name) {  // null: there is none
  const auto found = std::find_if(std::begin(operators), std::end(operators),
                                  [name](const Operator& one) { return one.name == name; });
  return found == std::end(operators) ? nullptr : found;
}

}  // namespace kivo::guests
