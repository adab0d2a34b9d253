// What the application's identifiers, names and addresses look like. Each check throws
// with a sentence for the user; those that return a value return its normal form.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kivo::records {

// 32 lower-case hexadecimal digits name projects, accounts, runs and secrets.
std::string new_id();
bool is_id(std::string_view text);
void validate_id(std::string_view text);

// By which the gateway knows a project.
std::string hostname_of(std::string_view project);

// U+0000 to U+001F and U+007F to U+009F.
bool has_control_characters(std::string_view text);

std::string validate_name(std::string_view name);  // of a project
std::string validate_organization_name(std::string_view name);
std::string validate_password(const std::string& password);  // of a database; in the form that it keeps

// An origin is a scheme, a host and perhaps a port: "https://app.example.com".
std::string validate_origin(std::string_view origin);
std::vector<std::string> validate_origins(const std::vector<std::string>& origins);
std::optional<std::string> validate_public_api(std::string_view origin);  // none for an empty text

// An HTTP or HTTPS address without wildcards, credentials or fragment.
std::string validate_url(std::string_view url);
std::string validate_site_url(std::string_view url);

// Function secrets reach a function's environment under their names.
void validate_function_secret(std::string_view name, std::string_view value);
void validate_new_function_secret(std::string_view name, std::string_view value);  // stricter

std::string default_site();
std::vector<std::string> default_origins();

}  // namespace kivo::records
