// Where the hosted platform is found: its addresses stand in the data directory's
// administration/hosted/platform.json, for example
//
//   {"managementUrl": "https://api.example.com/v1",
//    "connectUrl": "https://sign-in.example.com/functions/v1/kivo-desktop-connect",
//    "projectDomain": "example.co",
//    "domain": "example.com"}
//
// A change counts from the next request on.
#pragma once

#include <boost/describe.hpp>
#include <filesystem>
#include <string>

#include "core/installation/installation.h"

namespace kivo::hosted {

using installation::Installation;

struct Platform {
  std::string management_url;  // of its API
  std::string connect_url;     // of the service by which people sign in
  std::string project_domain;  // a project's database is at db.REFERENCE.DOMAIN
  std::string domain;          // databases are also at ANYTHING.pooler.DOMAIN
};
BOOST_DESCRIBE_STRUCT(Platform, (), (management_url, connect_url, project_domain, domain))

// Throws when the addresses aren't set, or would carry secrets unencrypted to another machine.
Platform read_platform(Installation& installation);

// Of the files about the platform. No secret is in them.
std::filesystem::path folder(Installation& installation);
std::filesystem::path platform_file(Installation& installation);

}  // namespace kivo::hosted
