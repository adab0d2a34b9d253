#include "api/mcp/toolbox.h"

#include "api/oauth/profiles.h"
#include "common/error.h"
#include "common/http/url.h"
#include "common/text.h"
#include "core/records/rules.h"

namespace kivo::mcp {
namespace {

Json describe(const Tool& tool, bool names_project) {
  Json input = tool.input;
  if (names_project && tool.project.ends_with('?'))
    schema::add(input, tool.project, schema::nullable(schema::id()));
  else if (names_project && !tool.project.empty())
    schema::add(input, tool.project, schema::described(schema::id(), "The project's identifier."));
  return {{"name", tool.name},
          {"description", tool.description},
          {"inputSchema", std::move(input)},
          {"outputSchema", tool.output},
          {"annotations",
           {{"title", tool.title},
            {"readOnlyHint", tool.hints.read_only},
            {"destructiveHint", tool.hints.destructive},
            {"idempotentHint", tool.hints.idempotent},
            {"openWorldHint", tool.hints.open_world}}}};
}

std::set<std::string> read_features(std::string_view names) {
  std::set<std::string> features;
  for (const std::string_view name : split(names, ','))
    if (!oauth::feature_groups.contains(*features.emplace(name).first)) throw Error("Unknown feature group");
  return features;
}

}  // namespace

void read_address(Connection& connection, std::string_view query, const Services& services) {
  std::set<std::string> seen;
  for (const auto& [name, value] : http::form_values(query)) {
    if (!seen.insert(name).second) throw Error("Repeated parameter: " + name);
    if (name == "project_ref") {
      connection.project = value;
    } else if (name == "features") {
      connection.features = read_features(value);
    } else if (name == "read_only") {
      if (value != "true" && value != "false") throw Error("read_only must be true or false");
      connection.caller.read_only = value == "true";
    } else {
      throw Error("Unknown parameter: " + name);
    }
  }
  if (const auto& allowed = connection.profile_features) {
    if (connection.features)
      std::erase_if(*connection.features, [&](auto& name) { return !allowed->contains(name); });
    if (!connection.features) connection.features = allowed;
    if (connection.features->empty()) throw Error("Unknown feature group");
  }
  const oauth::Grant& grant = connection.caller.credential.grant;
  const bool only_chosen = grant.organizations.empty() && !grant.installation;
  if (!connection.project && only_chosen && grant.projects.size() == 1)
    connection.project = *grant.projects.begin();
  if (connection.project) {
    records::validate_id(*connection.project);
    reached_project(services, grant, *connection.project);
  } else if (only_chosen) {  // which no tool lists
    const auto& registry = services.manager->installation()->registry;
    for (const std::string& id : grant.projects)
      if (registry.has(id))
        connection.projects +=
            (connection.projects.empty() ? "" : ", ") + id + " is " + registry.get(id).name;
  }
}

Toolbox::Toolbox(std::vector<Tool> tools) {
  for (Tool& tool : tools) {
    Entry entry = {{}, describe(tool, true), describe(tool, false)};
    entry.tool = std::move(tool);
    entries_.emplace(entry.tool.name, std::move(entry));
  }
}

bool Toolbox::offers(const Connection& connection, const Tool& tool) const {
  const oauth::Grant& grant = connection.caller.credential.grant;
  if (!grant.allows(tool.scope)) return false;
  if (connection.caller.read_only && !oauth::only_reads(tool.scope)) return false;
  if (connection.features && !connection.features->contains(tool.group)) return false;
  if (tool.group == "account")
    return !connection.project && (grant.installation || !grant.organizations.empty());
  return tool.name != "search_docs" || connection.settings.online_docs;
}

std::map<oauth::Scope, std::set<std::string>> Toolbox::groups() const {
  std::map<oauth::Scope, std::set<std::string>> groups;
  for (const auto& [name, entry] : entries_) {
    const Tool& tool = entry.tool;
    groups[tool.scope].insert(tool.group);
    if (tool.write_scope) groups[*tool.write_scope].insert(tool.group);
  }
  return groups;
}

Json Toolbox::list(const Connection& connection) const {
  const Json::json_pointer about_project("/inputSchema/properties/project_id/description");
  Json list = Json::array();
  for (const auto& [name, entry] : entries_)
    if (offers(connection, entry.tool)) {
      Json& shown = list.emplace_back(entry.description(connection));
      if (!connection.projects.empty() && shown.contains(about_project))
        shown[about_project] = "The project's identifier: " + connection.projects + ".";
    }
  return list;
}

const Toolbox::Entry* Toolbox::find(const Connection& connection, const std::string& name) const {
  const auto entry = entries_.find(name);
  return entry != entries_.end() && offers(connection, entry->second.tool) ? &entry->second : nullptr;
}

}  // namespace kivo::mcp
