// SQL that people, pages and assistants run in a project's database.
#pragma once

#include "clerk/reply.h"

namespace kivo::clerk {

Reply<Query> query(const Query& question, const std::string& text);
Reply<Describe> describe(const Describe&, const std::string& sql);

}  // namespace kivo::clerk
