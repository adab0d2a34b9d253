// What the application and the runtime that it starts for a project say to each other.
//
// On standard input the runtime gets one line with its Configuration; the end of the input
// asks it to stop. On descriptor 3 it writes one line once its services listen: Readiness.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/record.h"

namespace kivo::desktop {

inline constexpr unsigned protocol = 2;
inline constexpr std::string_view protocol_tag = "desktop-v2";

// Both programs of one build carry the same identifier. It changes only when they can no
// longer work with those of an earlier build.
inline constexpr std::string_view build = "7c1e94ab0d3f5862e7b9c4d10a6f83529be4d7c1";

// The kind of runtime that a project's data was made for. It changes only when older data
// can no longer be read.
inline constexpr std::string_view runtime_build_tag = "7c1e94a-desktop-v2";

inline constexpr size_t largest_configuration = 262'144;  // with its line feed
inline constexpr size_t largest_readiness = 16'383;       // without it

// What an app prints comes as lines "compute[NAME]: TEXT" on standard error, and a very long line in pieces.
// Each of these but the last has a text of at least this size.
inline constexpr size_t shortest_piece = 2000;

struct Function {
  std::string name, path;
  std::string main = {};  // the program around the function's own, in place of the path's main.ts
};
BOOST_DESCRIBE_STRUCT(Function, (), (name, path, main))

struct Configuration {
  std::map<std::string, std::string> auth_env;
  std::string db_password;
  // Where people reach the database: each address with the settings that sessions begin with there.
  std::map<std::string, std::map<std::string, std::string>> db_ports;
  std::string function_api_url;
  std::string function_client;                      // from this address functions ask there
  std::map<std::string, std::string> function_env;  // given to every function
  std::vector<std::string> function_outbound;       // "host:port" that functions may reach besides
  std::optional<std::string> function_runtime;
  std::vector<Function> functions;
  std::string gateway_token;
  std::string jwt_secret;
  std::string s3_secret;
  // On the line stand those of `storage_settings`, too.

  static constexpr record::Rules rules = {.names = record::Names::as_written,
                                          .unknown = record::Unknown::ignored};
};
BOOST_DESCRIBE_STRUCT(Configuration, (),
                      (auth_env, db_password, db_ports, function_api_url, function_client, function_env,
                       function_outbound, function_runtime, functions, gateway_token, jwt_secret, s3_secret))

struct Readiness {
  std::uint32_t protocol = 0;
  std::string upstream;                 // the build
  std::string patch;                    // the protocol's tag
  std::string event;                    // "ready"
  std::string http;                     // address of the front proxy
  std::optional<std::string> postgres;  // address of the database port, where there is a database
  std::map<std::string, bool> services;
  std::map<std::string, std::string> troubles;  // why functions didn't start, which the project does without

  static constexpr record::Rules rules = {.unknown = record::Unknown::ignored, .defaulted = {"troubles"}};
};
BOOST_DESCRIBE_STRUCT(Readiness, (), (protocol, upstream, patch, event, http, postgres, services, troubles))

// The services that every project needs.
inline constexpr std::string_view required_services[] = {"auth", "postgres", "postgrest", "storage",
                                                         "realtime"};

}  // namespace kivo::desktop
