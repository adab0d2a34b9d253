// What the policies on realtime.messages allow in private topics. They run others' functions, so the database
// is asked in sessions that have no rights of their own.
#pragma once

#include <set>

#include "guests/lib/database.h"
#include "guests/realtime/hub.h"

namespace kivo::guests::realtime {

// The name that the database knows a topic by: without "realtime:".
std::string plain_topic(const std::string& topic);

// SQL for a table c and a role r: whether no policies hold for it, and else the condition that they make.
// That of a command ('r' reads, 'a' adds) stands in a column of pg_policy.
constexpr char unbound[] =
    "(r.rolsuper or r.rolbypassrls or (pg_has_role(r.oid, c.relowner, 'usage') and not c.relforcerowsecurity))";
std::string policies_for(char command, std::string_view column);

// What a caller may do in each of these topics, asked in one go: so many at a time, before others have their
// turn. None where the database can't tell just now.
constexpr size_t topics_at_once = 10;
Task<std::vector<std::optional<Permission>>> permissions_for(Database& database, Caller caller,
                                                             std::vector<std::string> topics);

// Whether he may say something in all of them; likewise.
Task<std::optional<bool>> may_speak(Database& database, Caller caller, std::set<std::string> topics);

}  // namespace kivo::guests::realtime
