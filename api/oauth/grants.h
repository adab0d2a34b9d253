// What an assistant may reach, and what it may do there.
#pragma once

#include <boost/describe.hpp>
#include <cstdint>
#include <set>
#include <string>

#include "common/record.h"

namespace kivo::oauth {

enum class Scope {
  database_read,
  database_write,
  logs_read,
  project_read,
  project_lifecycle,
  project_create,
  functions_read,
  functions_write,
  branches_read,
  branches_write,
  notebooks_read,
  notebooks_write,
  storage_read,
  storage_write,
  feedback,
};
BOOST_DESCRIBE_ENUM(Scope, database_read, database_write, logs_read, project_read, project_lifecycle,
                    project_create, functions_read, functions_write, branches_read, branches_write,
                    notebooks_read, notebooks_write, storage_read, storage_write, feedback)

// Feedback leaves this machine, so it isn't only reading.
bool only_reads(Scope scope);

// Names projects, or organizations with all that ever belongs to them, or the whole installation.
struct Grant {
  std::set<std::string> projects;
  bool installation = false;
  std::set<std::int64_t> organizations;
  std::set<Scope> scopes;

  // Throws where it names nothing, too much, or resources that don't go together.
  void validate() const;

  // Who may start and stop every project may also create some.
  bool allows(Scope scope) const;
  bool allows_organization(std::int64_t organization) const;

  bool operator==(const Grant&) const = default;
  static constexpr record::Rules rules = {.left_out = {"organizations"}};
};
BOOST_DESCRIBE_STRUCT(Grant, (), (projects, installation, organizations, scopes))

}  // namespace kivo::oauth
