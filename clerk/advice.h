// What is risky or slow in a project's database.
#pragma once

#include "clerk/reply.h"

namespace kivo::clerk {

Reply<Advice> advise(const Advice& question, const std::string&);

}  // namespace kivo::clerk
