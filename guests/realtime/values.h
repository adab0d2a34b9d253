// Values of the database, which come as texts, in JSON.
#pragma once

#include "guests/realtime/replication.h"

namespace kivo::guests::realtime {

std::string to_json(const Cell& cell, std::uint32_t type, std::string_view type_name);

// The database's times are microseconds since 2000.
std::int64_t unix_seconds(std::int64_t time);
std::string time_text(std::int64_t time);  // "2026-01-02T03:04:05.678Z"

}  // namespace kivo::guests::realtime
