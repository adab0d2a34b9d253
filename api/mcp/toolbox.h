// Which tools a connection has.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "api/mcp/settings.h"
#include "api/mcp/tools/tool.h"

namespace kivo::mcp {

// An assistant's connection, as its credential and its address make it. Each request has one of its own, so a
// change of settings or grants counts from the next one on.
struct Connection {
  Caller caller;
  std::optional<std::string> project;  // the only one that it is about
  std::string projects = {};           // else those that a person chose: "ID is Shop, ID is Blog"
  std::optional<std::set<std::string>> profile_features;  // that a person allowed it
  std::optional<std::set<std::string>> features;          // the only groups of tools that it has
  Settings settings;
  bool opens_pages = false;   // can show a person a page that a tool needs him to see
  Permits::Permit room = {};  // of a large message
};

// Reads the parameters of the connection's address: `project_ref`, `read_only`, `features`. Others are
// refused. A grant for one project needs no `project_ref`, and no address leads beyond what a person allowed.
void read_address(Connection& connection, std::string_view query, const Services& services);

class Toolbox {
 public:
  explicit Toolbox(std::vector<Tool> tools);

  // As clients see them, by name.
  Json list(const Connection& connection) const;

  // By right, the groups of tools that it opens.
  std::map<oauth::Scope, std::set<std::string>> groups() const;

  struct Entry {
    Tool tool;
    Json for_installation, for_project;  // descriptions, whose input names the project or doesn't

    const Json& description(const Connection& connection) const {
      return connection.project ? for_project : for_installation;
    }
  };

  // None where the connection lacks the tool.
  const Entry* find(const Connection& connection, const std::string& name) const;

 private:
  bool offers(const Connection& connection, const Tool& tool) const;

  std::map<std::string, Entry> entries_;
};

}  // namespace kivo::mcp
