// What the policies on realtime.messages allow in private topics. They run others' functions, so the database
// is asked in sessions that have no rights of their own.
#pragma once

#include "guests/lib/database.h"
#include "guests/realtime/hub.h"

namespace kivo::guests::realtime {

// Whether the caller may write a row of this kind ("broadcast", "presence") for the topic. Leaves none
// behind. None if the database can't tell just now.
Task<std::optional<bool>> may_write(Database& database, Caller caller, std::string topic, std::string kind);

// What he may do there; likewise.
Task<std::optional<Permission>> permission_for(Database& database, Caller caller, std::string topic);

// The name that the database knows a topic by: without "realtime:".
std::string plain_topic(const std::string& topic);

}  // namespace kivo::guests::realtime
