// What tools ask about a project's database.
#pragma once

#include "api/mcp/tools/tool.h"

namespace kivo::mcp {

using studio::Access, studio::Query;

// Has a clerk answer the question (common/clerk_protocol.h). What the database refuses is an error whose
// message begins with its code, which code() gives too. Its words follow, marked as those of others.
Task<clerks::Answer<Query>> ask(const Call& call, std::string sql, Query question);

// Throws the error as assistants see it.
[[noreturn]] void refuse(const Error& error);

// What a clerk has written, which may have 8 MiB.
Task<std::string> read(http::Body text);
Task<Json> parse(std::string text);

// The rows that a SELECT of ours gives; with a table, with the rights of that table's owner.
Task<Json> rows(const Call& call, std::string sql, std::optional<studio::TableName> table = {});

// What comes back for one of the other questions.
template <class Question>
Task<std::string> text_of(const Call& call, std::string sql, Question question) {
  try {
    auto answer = co_await call.services.queries.run(call.project, std::move(sql), std::move(question));
    co_return co_await read(std::move(answer.text));
  } catch (const Error& error) {
    refuse(error);
  }
}

// Room for the value of such a text, which takes many times its length where that is large. A project has
// one at a time.
Task<Permits::Permit> room_for(std::string project, const std::string& text);

// The same, parsed.
template <class Question>
Task<Json> value_of(Call& call, std::string sql, Question question) {
  std::string text = co_await text_of(call, std::move(sql), std::move(question));
  call.room = co_await room_for(call.project, text);
  co_return co_await parse(std::move(text));
}

}  // namespace kivo::mcp
