#include "api/admin/platform.h"

#include <algorithm>
#include <ctime>
#include <map>

#include "api/admin/studio.h"
#include "common/error.h"
#include "common/http/url.h"
#include "common/numbers.h"
#include "common/record.h"
#include "common/text.h"
#include "common/utf8.h"
#include "core/records/platform.h"

namespace kivo::admin::platform {
namespace {

using records::Organization, records::ProjectView, records::State;

std::string time_text(std::uint64_t seconds) { return kivo::time_text(seconds * 1'000'000); }

}  // namespace

Json organization(const Organization& organization) {
  return {{"id", organization.id},
          {"slug", organization.slug},
          {"name", organization.name},
          {"inserted_at", time_text(organization.created_at)},
          {"plan", {{"id", "local"}, {"name", "Local"}}},
          {"billing_email", nullptr},
          {"opt_in_tags", Json::array()},
          {"organization_requires_mfa", false},
          {"is_default", organization.is_default()}};
}

Json project(const ProjectView& project, const std::vector<Organization>& organizations) {
  const auto owner = std::find_if(organizations.begin(), organizations.end(), [&](const Organization& each) {
    return each.id == project.organization_id;
  });
  if (owner == organizations.end()) throw Error("Organization not found");
  const char* now = records::platform_status(project.state);
  return {{"id", project_number(project.id)},
          {"ref", project.id},
          {"name", project.name},
          {"organization_id", owner->id},
          {"organization_slug", owner->slug},
          {"cloud_provider", "localhost"},
          {"region", "local"},
          {"status", now},
          {"inserted_at", time_text(project.created_at)},
          {"connectionString", ""},
          {"parent_project_ref", nullptr},
          {"is_branch", false},
          {"is_hibernating", false},
          {"databases", {{{"identifier", project.id}, {"infra_compute_size", "local"}, {"status", now}}}},
          {"local", record::to_json(project)}};
}

Json projects(const std::vector<ProjectView>& all, const std::vector<Organization>& organizations,
              const ProjectQuery& query) {
  std::map<std::string, std::string> parameters;
  for (auto& [name, value] : http::form_values(query.parameters)) parameters[name] = value;
  auto parameter = [&](const char* name, const char* otherwise) {
    const auto found = parameters.find(name);
    return found == parameters.end() ? otherwise : found->second;
  };

  std::vector<Json> chosen;
  const std::string wanted = lower_case(parameter("search", ""));
  const std::string listed = parameter("statuses", "");
  const auto statuses = split(listed, ',');
  for (const ProjectView& each : all) {
    if (query.organization && each.organization_id != *query.organization) continue;
    if (lower_case(each.name).find(wanted) == std::string::npos) continue;
    Json shown = project(each, organizations);
    if (!parameters.contains("statuses") ||
        std::find(statuses.begin(), statuses.end(), records::platform_status(each.state)) != statuses.end())
      chosen.push_back(std::move(shown));
  }

  const std::string order = parameter("sort", "name_asc");
  const char* member = order.starts_with("created") ? "inserted_at" : "name";
  auto key = [&](const Json& each) {
    return std::pair(lower_case(each[member].get<std::string>()), each["ref"].get<std::string>());
  };
  std::sort(chosen.begin(), chosen.end(), [&](const Json& a, const Json& b) { return key(a) < key(b); });
  if (order.ends_with("desc")) std::reverse(chosen.begin(), chosen.end());
  if (!query.pages) return chosen;

  const std::size_t offset = read_signed_number<std::size_t>(parameter("offset", "0")).value_or(0),
                    limit = std::clamp<std::size_t>(
                        read_signed_number<std::size_t>(parameter("limit", "100")).value_or(100), 1, 100),
                    count = chosen.size(), begin = std::min(offset, count),
                    end = std::min(begin + limit, count);
  return {{"projects", std::vector<Json>(chosen.begin() + begin, chosen.begin() + end)},
          {"pagination", {{"count", count}, {"offset", offset}, {"limit", limit}}}};
}

// ---------------------------------------------------------------------------------- Settings for sign-ins

namespace {

constexpr const char* hidden = "********";

std::string prefix_of(std::string_view provider) {
  std::string prefix = "EXTERNAL_";
  for (const char c : provider) prefix += char(std::toupper(static_cast<unsigned char>(c)));
  return prefix + "_";
}

std::string text(const Json& value, const char* otherwise) {
  if (!value.is_string()) throw Error(otherwise);
  return value;
}

bool truth(const Json& value, const char* otherwise) {
  if (!value.is_boolean()) throw Error(otherwise);
  return value;
}

void update_mail(records::SmtpUpdate& mail, std::string_view field, const Json& value) {
  constexpr const char* no_text = "SMTP field must be text";
  if (field == "HOST") {
    mail.host = text(value, no_text);
  } else if (field == "USER") {
    mail.username = text(value, no_text);
  } else if (field == "ADMIN_EMAIL") {
    mail.sender_email = text(value, no_text);
  } else if (field == "SENDER_NAME") {
    mail.sender_name = text(value, no_text);
  } else if (field == "PASS") {
    if (value.is_null())
      mail.clear_password = true;
    else if (const std::string password = text(value, no_text); password != hidden)
      mail.password = password;
  } else if (field == "ENABLED") {
    mail.enabled = truth(value, "SMTP enabled must be a boolean");
  } else if (field == "PORT") {
    const auto port = read_signed_number<std::uint16_t>(value.is_string() ? value.get<std::string>()
                                                        : value.is_number_unsigned() ? value.dump()
                                                                                     : "");
    if (!port) throw Error("Invalid SMTP port");
    mail.port = port;
  } else {
    throw Error("Unsupported SMTP setting");
  }
}

// False for a field that the provider doesn't have.
bool update_provider(records::ProviderUpdate& provider, std::string_view name, std::string_view field,
                     const Json& value) {
  if (field == "ENABLED") {
    provider.enabled = truth(value, "Provider enabled must be a boolean");
  } else if (field == "CLIENT_ID") {
    provider.client_id = text(value, "Client ID must be text");
  } else if (field == "URL" && records::has_own_url(name)) {
    provider.url = text(value, "Provider URL must be text");
  } else if (field == "SECRET") {
    const std::string secret = value.is_null() ? "" : text(value, "Provider secret must be text or null");
    provider.clear_secret = secret.empty();
    provider.secret.reset();
    if (!secret.empty() && secret != hidden) provider.secret = secret;
  } else {
    return false;
  }
  return true;
}

// False where no provider has such a setting.
bool update_providers(records::AuthUpdate& auth, const ProjectView& project, std::string_view setting,
                      const Json& value) {
  for (const std::string_view name : records::supported_providers) {
    const std::string prefix = prefix_of(name), id(name);
    if (!setting.starts_with(prefix)) continue;
    records::ProviderUpdate provider;
    if (const auto changed = auth.providers.find(id); changed != auth.providers.end())
      provider = changed->second;
    else if (const auto now = project.auth.providers.find(id); now != project.auth.providers.end())
      provider = {.enabled = now->second.enabled,
                  .client_id = now->second.client_id,
                  .url = now->second.url,
                  .secret = {}};
    if (!update_provider(provider, name, setting.substr(prefix.size()), value)) continue;
    auth.providers[id] = provider;
    return true;
  }
  return false;
}

}  // namespace

Json auth_settings(const ProjectView& project) {
  const records::AuthConfig& auth = project.auth;
  std::string redirects;
  for (const std::string& url : auth.redirect_urls) redirects += (redirects.empty() ? "" : ",") + url;
  Json settings = {{"_LOCAL_REVISION", project.configuration_revision},
                   {"SITE_URL", project.site_url},
                   {"URI_ALLOW_LIST", redirects},
                   {"SMTP_ENABLED", auth.smtp.enabled},
                   {"SMTP_HOST", auth.smtp.host},
                   {"SMTP_PORT", std::to_string(auth.smtp.port)},
                   {"SMTP_USER", auth.smtp.username},
                   {"SMTP_ADMIN_EMAIL", auth.smtp.sender_email},
                   {"SMTP_SENDER_NAME", auth.smtp.sender_name},
                   {"SMTP_PASS", auth.smtp.has_password ? hidden : ""},
                   {"SMTP_MAX_FREQUENCY", 60},
                   {"EXTERNAL_EMAIL_ENABLED", true},
                   {"MAILER_AUTOCONFIRM", !auth.confirm_email},
                   {"MAILER_SECURE_EMAIL_CHANGE_ENABLED", auth.secure_email_change}};
  for (const std::string_view name : records::supported_providers) {
    const auto found = auth.providers.find(std::string(name));
    const records::Provider provider = found == auth.providers.end() ? records::Provider() : found->second;
    const std::string prefix = prefix_of(name);
    settings[prefix + "ENABLED"] = provider.enabled;
    settings[prefix + "CLIENT_ID"] = provider.client_id;
    settings[prefix + "SECRET"] = provider.has_secret ? hidden : "";
    if (records::has_own_url(name)) settings[prefix + "URL"] = provider.url;
  }
  return settings;
}

records::UpdateProject auth_update(const Json& changes, const ProjectView& project) {
  if (!changes.is_object()) throw Error("Auth configuration must be an object");
  records::UpdateProject update = {.expected_revision = project.configuration_revision};
  records::AuthUpdate auth;
  for (const auto& [key, value] : changes.items()) {
    constexpr const char* no_policy = "Email policy must be a boolean";
    const std::string_view name = key;
    if (name == "SITE_URL") {
      update.site_url = text(value, "Site URL must be a URL");
    } else if (name == "URI_ALLOW_LIST") {
      auth.redirect_urls.emplace();
      const std::string urls = text(value, "Redirect URLs must be comma separated URLs");
      for (const std::string_view url : split(urls, ','))
        if (!trim(url).empty()) auth.redirect_urls->emplace_back(trim(url));
    } else if (name == "_LOCAL_REVISION") {
      if (!value.is_number_unsigned()) throw Error("Invalid settings revision");
      update.expected_revision = value;
    } else if (name == "MAILER_AUTOCONFIRM") {
      auth.confirm_email = !truth(value, no_policy);
    } else if (name == "MAILER_SECURE_EMAIL_CHANGE_ENABLED") {
      auth.secure_email_change = truth(value, no_policy);
    } else if (name.starts_with("SMTP_")) {
      if (!auth.smtp) auth.smtp.emplace();
      update_mail(*auth.smtp, name.substr(5), value);
    } else if (!update_providers(auth, project, name, value)) {
      throw Error("This Auth setting is not supported by the local runtime: " + key);
    }
  }
  update.auth = auth;
  return update;
}

}  // namespace kivo::admin::platform
