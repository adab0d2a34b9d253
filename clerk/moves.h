// What a move to the hosted platform asks of both databases.
#pragma once

#include "clerk/reply.h"

namespace kivo::clerk {

Reply<Look> look(const Look& question, const std::string& select);
Reply<Change> change(const Change& question, const std::string& statements);

}  // namespace kivo::clerk
