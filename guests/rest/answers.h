// How requests are answered: with rows that are read or changed, or with what a function gives.
#pragma once

#include "guests/rest/call.h"

namespace kivo::guests {

// Reads from a table, or from what a function gives. `before` stands in front of the statement: "a as (...)".
Task<> read_rows(Call& call, Statement& statement, Statement::Source source, std::string before = "");

Task<> change_rows(Call& call, const std::string& table);
Task<> call_function(Call& call, const std::string& name);

// For what changes rows ----------------------------------------------------------------------

// Runs a statement whose first row has the JSON, the number of rows in it and perhaps the number of all, and
// answers with that.
Task<> answer_rows(Call& call, Batch batch, bool changes);

// Commits a change of one row, and refuses one of others.
Task<bool> commit_one(Call& call, Transaction& change, std::int64_t count);

Batch batch_for(const Call& call, const Statement& statement, const Statement::Source& source);

// The statement for answer_rows().
std::string list_of(const Wishes& wishes, const std::string& rows, const std::string& total);

}  // namespace kivo::guests
