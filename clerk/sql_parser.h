// What SQL says, found out without running it.
//
// Any text is safe to give, however deep it nests. Each call may take seconds.
#pragma once

#include <string>
#include <vector>

#include "common/error.h"
#include "common/json.h"

namespace kivo::clerk {

// Longer texts are refused: what the parser makes of them could fill the machine's memory.
constexpr std::size_t largest_parsed = 1 << 20;

// "Invalid statement: " and why.
struct SyntaxError : Error {
  SyntaxError(const std::string& reason, std::size_t position)
      : Error("Invalid statement: " + reason), position(position) {}

  std::size_t position;  // in characters from 1 on, as databases tell it
};

// The kind of each statement, by the parser's names: "SelectStmt", "TransactionStmt". Throws SyntaxError.
std::vector<std::string> statement_kinds(const std::string& sql);

// The members `operation` (of the first statement: "SELECT", "INSERT", "UPDATE", "DELETE" or null),
// `statementCount`, `tables` (whatever the whole text names, each once) and `whereClause` (the text of the
// first statement's condition, or null).
Json describe_sql(const std::string& sql);

}  // namespace kivo::clerk
