// What tools ask about a project's database.
#pragma once

#include "api/mcp/tools/tool.h"

namespace kivo::mcp {

using studio::Access, studio::Query;

// Has a clerk answer the question (common/clerk_protocol.h). What the database refuses is an error whose
// message begins with its code, which code() gives too. Its words follow.
Task<clerks::Answer<Query>> ask(const Call& call, std::string sql, Query question);

// Throws the error as assistants see it.
[[noreturn]] void refuse(const Error& error);

// The call's whole result: the rows of a SELECT of ours as `member`. With a table, it has the rights of that
// table's owner.
Task<http::Body> rows(const Call& call, std::string member, std::string sql,
                      std::optional<studio::TableName> table = {});

// The call's whole result, where the question has one of the others' kinds.
template <class Question>
Task<http::Body> result_of(const Call& call, std::string sql, Question question) {
  try {
    co_return (co_await call.services.queries.run(call.project, std::move(sql), std::move(question))).text;
  } catch (const Error& error) {
    refuse(error);
  }
}

}  // namespace kivo::mcp
