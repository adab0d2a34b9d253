// Sees to it that nobody stays in a topic longer than he may: tokens end, and policies change their mind.
#pragma once

#include "guests/realtime/service.h"

namespace kivo::guests::realtime {

// Keeps to what the policies allowed a member when they were asked.
void renew(Service& service, const MemberPtr& member, const Permission& may, Time asked);

Task<> watch_rights(Service& service);  // for ever

}  // namespace kivo::guests::realtime
