// Questions about a project's log.
#pragma once

#include "clerk/reply.h"

namespace kivo::clerk {

Reply<LogQuery> query_logs(const LogQuery& question, const std::string& sql);
// Newest first, up to the entry that would go past `most`; `oldest` is then the time of the last
// one shown.
Reply<LogList> list_logs(const LogList& question, const std::string&);
Reply<FunctionLog> function_log(const FunctionLog& question, const std::string&);
Reply<LastWords> last_words(const LastWords& question, const std::string&);

}  // namespace kivo::clerk
