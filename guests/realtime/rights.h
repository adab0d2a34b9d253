// What the policies on realtime.messages allow in private topics. They run others' functions, so the database
// is asked in sessions that have no rights of their own.
#pragma once

#include "guests/lib/database.h"
#include "guests/realtime/hub.h"

namespace kivo::guests::realtime {

// Whether the caller may write a row of this kind ("broadcast", "presence") for the topic. Leaves none
// behind.
Task<bool> may_write(Database& database, Caller caller, std::string topic, std::string kind);

// Sets what a member may do. False if it may not hear anything there.
Task<bool> set_rights(Database& database, MemberPtr member);

// The name that the database knows a topic by: without "realtime:".
std::string plain_topic(const std::string& topic);

}  // namespace kivo::guests::realtime
