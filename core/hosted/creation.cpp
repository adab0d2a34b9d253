/*
 * Creates a project on the hosted platform once everything that can be checked beforehand has
 * passed. create_project validates the request, looks up the organization and its open regions,
 * and only then posts, as that step may cost money and can't simply be repeated. From the answer
 * it keeps the reference, the name and the status.
 */
#include "core/hosted/creation.h"

#include <algorithm>

#include "common/failures.h"
#include "common/utf8.h"
#include "core/hosted/management.h"
#include "core/hosted/rules.h"
#include "core/records/rules.h"

namespace kivo::hosted {
namespace {

bool has_organization(const Json& list, const std::string& slug) {
  return list.is_array() &&
         std::ranges::any_of(list, [&](const Json& entry) { return text_of(entry, "slug") == slug; });
}

// A region with a status takes no new projects for now.
bool has_open_region(const Json& list, const std::string& code) {
  return list.is_array() && std::ranges::any_of(list, [&](const Json& entry) {
           return text_of(entry, "code") == code && json::member(entry, "status").is_null();
         });
}

Json creation_body(const CreateProject& request) {
  Json body = {{"name", std::string(trim(request.name))},
               {"organization_slug", request.organization_slug},
               {"db_pass", request.database_password},
               {"region_selection", {{"type", "specific"}, {"code", request.region}}}};
  // Left out otherwise, so the choice of size stays with the platform.
  if (request.free_instance_only) body["desired_instance_size"] = "nano";
  return body;
}

}  // namespace

void validate(const CreateProject& request) {
  validate_organization_slug(request.organization_slug);
  // Blankness is judged after trimming, but length before it and in bytes: 250 letters and 10
  // spaces make 260 and are refused.
  if (trim(request.name).empty() || request.name.size() > 256 ||
      records::has_control_characters(request.name))
    throw Error("Enter a project name of 1–256 bytes");
  if (request.database_password.size() < 16 || request.database_password.size() > 128 ||
      records::has_control_characters(request.database_password))
    throw Error("Use a database password of 16–128 bytes without control characters");
  if (!request.acknowledge_billing)
    throw Error("Confirm the selected organization's plan and project charges before creation");
}

Task<Json> create_project(Platform platform, std::string access_token, CreateProject request) {
  const ManagementClient client(platform, std::move(access_token));
  // Comes before the first request, also because the organization's slug goes into a query below.
  validate(request);
  const Json organizations = co_await client.get("/organizations");
  if (!has_organization(organizations, request.organization_slug)) throw named_error("organization_gone");
  const Json regions =
      co_await client.get("/projects/available-regions?organization_slug=" + request.organization_slug);
  if (!has_open_region(json::member(json::member(regions, "all"), "specific"), request.region))
    throw named_error("region_full", "; refresh the region list");

  Json created;
  try {
    // A failure here may come after the platform has taken the request, as when only the answer is
    // lost. So nothing is retried, and the message sends the user to look first.
    created = co_await client.post("/projects", creation_body(request));
  } catch (const Error&) {
    throw named_error(
        "creation_unconfirmed",
        ". Inspect your Voveraze organization before trying again; a project may have been created.");
  }
  // "ref" wins where both are given: {"ref": "a", "id": "b"} yields "a".
  const auto project_ref = text_of(created, created.is_object() && created.contains("ref") ? "ref" : "id");
  if (!project_ref) throw named_error("creation_unnamed", "; inspect Voveraze before retrying");
  validate_project_ref(*project_ref);
  co_return Json{{"projectRef", *project_ref},
                 {"name", json::member(created, "name")},
                 {"status", json::member(created, "status")}};
}

}  // namespace kivo::hosted
