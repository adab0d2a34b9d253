// What the Studio's routes share.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "api/admin/answers.h"
#include "api/admin/app.h"

namespace kivo::admin {

// Has its errors answered, and refuses everything where the Studio isn't installed.
http::Handler studio_api(const App& app, http::Handler handler);

// The project that the path names as {ref}. Refuses what names none, and pages that show another project,
// which they say in a header.
const std::string& project_of(const http::Request& request,
                              const char* invalid = "Invalid or mismatched project context",
                              const char* mismatched = "Invalid or mismatched project context");

// By which the Studio knows the project, beside its identifier.
std::uint64_t project_number(const std::string& project);

// The whole body, of `limit` bytes at most; else refuses the request with this status and message.
Task<std::string> read_body(http::Request& request, std::size_t limit, int status, const char* message);

// The body's JSON, an empty object where there is no body.
Task<Json> parse_body(std::string body);

// The parameters of the request's query; the last of each name counts.
std::map<std::string, std::string> query_parameters(const http::Request& request);

// For what the Studio asks of a platform that doesn't have it either.
ApiError no_platform_endpoint(const http::Request& request);

}  // namespace kivo::admin
