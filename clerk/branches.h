// What branches of a project need of its databases.
#pragma once

#include "clerk/reply.h"

namespace kivo::clerk {

Reply<History> history(const History& question, const std::string&);
Reply<Replay> replay(const Replay& question, const std::string& text);
Reply<Fingerprint> fingerprint(const Fingerprint& question, const std::string&);
Reply<Differences> differences(const Differences& question, const std::string&);

}  // namespace kivo::clerk
