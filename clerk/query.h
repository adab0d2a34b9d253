// SQL that people, pages and assistants run in a project's database.
#pragma once

#include "clerk/reply.h"

namespace kivo::clerk {

Reply<Query> query(const Query& question, const std::string& text);

// What a SELECT of ours gives an assistant's question. It sees everything and changes nothing.
std::string rows_text(const Database& database, const std::string& sql);
Json rows(const Database& database, const std::string& sql);

Reply<Describe> describe(const Describe&, const std::string& sql);

}  // namespace kivo::clerk
