// Failures by name: one list for who throws them, for who tells them apart, and for the pages, which have
// plain words for each (web/shared/parts/plain_words.ts). Answers and records hold nothing
// but a sentence, so that is written here alone, and no two failures share one.
//
//   throw named_error("not_running");
//   if (error.code() == "not_running") ...
#pragma once

#include <string>
#include <string_view>

#include "common/error.h"

namespace kivo {

struct Failure {
  std::string_view name;
  const char* sentence;  // or the part of it that is always the same
};

// clang-format off
inline constexpr Failure failures[] = {
    // A project's start, run and end
    {"not_running", "A running project is required"},
    {"port_in_use", "A configured local port is already in use"},
    {"database_locked", "Another runtime still holds this project's database lock"},
    {"disk_full", "The project volume has run out of disk space"},
    {"files_closed", "The runtime cannot access a required file or directory"},
    {"service_ended", "service exited with code"},
    {"service_failed", "service failed during shutdown"},
    {"modules_blocked", "macOS blocked executable service modules; rebuild the app with the required runtime entitlements"},
    {"database_crashes", "The database has crashed three times within a minute"},
    {"no_sign_in", "Database password verification failed"},
    {"other_password", "The project's database has another password than Kivo Desktop knows"},
    {"database_stopping", "The previous database process still owns this project's data"},
    {"delete_too_early", "Cannot delete: a runtime still owns this project's database"},
    {"unclean_end", "Runtime did not shut down cleanly"},
    {"slow_end", "Runtime exceeded its shutdown deadline"},
    {"failed_start", "Runtime exited before it was ready"},
    {"slow_start", "Runtime did not become ready within five minutes"},
    {"stopped_early", "The project was stopped before it was ready"},
    {"sudden_end", "The runtime ended unexpectedly"},
    {"shutting_down", "Application is shutting down"},
    {"settings_taken_back", "Settings update failed; previous settings were restored"},
    {"other_version", "This project requires a different runtime"},
    {"second_instance", "Another Kivo Desktop instance owns this data directory"},
    {"unexpected_failure", "Operation failed unexpectedly"},
    {"outcome_unknown", "The service restarted before the outcome was recorded"},
    {"too_many_operations", "Too many pending operations"},
    {"starting", "Starting the local runtime"},
    {"api_port_in_use", "Cannot bind the API port; another application may be using it"},
    {"signed_out", "Sign in to Kivo Desktop"},
    {"query_gone", "Content not found"},

    // An installation that isn't whole
    {"runtime_not_found", "Runtime binary not found; run npm run runtime:prepare"},
    {"runtime_missing", "Kivo-wasm runtime missing. Prepare the runtime before starting the application."},
    {"runtime_unsuited", "Runtime is missing the required desktop adapter; run the runtime preparation script"},
    {"runtime_of_other_build", "Runtime build/protocol does not match this application"},
    {"runtime_without_smtp", "Runtime lacks SMTP configuration support; rebuild with npm run runtime:prepare"},
    {"runtime_without_service", "Runtime is missing a required service"},
    {"runtime_unnamed", "Invalid runtime identity"},
    {"runtime_unclear", "Invalid runtime readiness response"},
    {"runtime_unknown", "Unsupported runtime handshake"},
    {"tools_missing", "Migration tools are not installed for this platform"},

    // Projects' own passwords and keys, where they are kept
    {"key_ring_closed", "Credential store unavailable or project credentials missing"},
    {"key_ring_missing", "There is no key ring here"},
    {"secrets_missing", "Project credentials missing"},
    {"secrets_sealed", "Cannot unlock project credentials"},
    {"secrets_damaged", "Invalid encrypted credential record"},
    {"vault_key_damaged", "Vault key must contain exactly 32 random bytes"},
    {"vault_key_missing", "This key is missing, but there are secrets that need it. Put it back"},

    // Edge functions, and the settings that others may have changed meanwhile
    {"settings_changed", "Settings changed in another tab"},
    {"function_settings_changed", "Function settings changed"},
    {"function_changed", "Function changed"},
    {"function_not_found", "Function not found"},
    {"function_paths", "Function paths must be relative regular files"},
    {"entrypoint_missing", "Entrypoint file is missing"},
    {"functions_capacity", "functions_capacity"},
    {"functions_left_out", "functions_capacity: the project runs"},
    {"addon_required", "addon_required"},
    {"addon_incompatible", "addon_incompatible"},
    {"addon_damaged", "addon_incompatible: runtime files are damaged"},
    {"deployment_taken_back", "Function deployment failed; previous deployment restored"},
    {"project_ended_by_deployment", "Function deployment failed and previous runtime could not be restored"},
    {"function_not_started", "Function did not pass its startup health check"},
    {"never_prepared", "This function was never prepared"},
    {"no_dependencies", "Dependency preparation failed; inspect function logs"},
    {"function_damaged", "Damaged prepared dependency; redeploy the function"},
    {"slow_dependencies", "Dependency preparation exceeded five minutes"},
    {"function_name", "Invalid function name"},
    {"secret_name", "Invalid or reserved function secret name"},
    {"operation_cancelled", "operation_cancelled"},
    {"administration_session_expired", "administration_session_expired"},
    {"mcp_authorization_expired", "mcp_authorization_expired"},

    // Backups and passwords
    {"passphrase_length", "Use a backup passphrase between 12 and 256 bytes"},
    {"password_length", "Use a database password between 12 and 256 bytes"},
    {"password_characters", "Database passwords cannot contain control characters"},
    {"wrong_passphrase", "Cannot decrypt backup"},
    {"no_backup", "Invalid encrypted backup"},
    {"backup_unencrypted", "A passphrase-encrypted backup is required"},
    {"backup_damaged", "The backup is damaged"},
    {"backup_of_other_version", "Backup requires a different runtime version"},
    {"nothing_to_back_up", "Start this project once before exporting a backup"},
    {"transfers_active", "Two backup transfers are already active"},
    {"transfers_waiting", "Download or restore your existing transfers first"},
    {"upload_gone", "Upload missing or expired; upload the backup again"},

    // Settings of projects and of the application
    {"site_url", "Enter a valid site URL"},
    {"wrong_origin", "Enter a valid HTTP or HTTPS origin"},
    {"no_origin", "An HTTP or HTTPS origin is required"},
    {"unclean_origin", "Use an origin without a path, credentials, query, or fragment"},
    {"too_many_origins", "At most 32 allowed origins are supported"},
    {"inexact_url", "Enter an exact HTTP(S) URL without wildcards, commas, or control characters; %2C stands for a comma"},
    {"no_url", "Invalid HTTP(S) URL"},
    {"unclean_url", "Use an HTTP(S) URL without credentials or a fragment"},
    {"too_many_redirect_urls", "At most 32 additional Auth redirect URLs are supported"},
    {"public_url", "The public API must use an exact HTTPS origin"},
    {"smtp_settings", "Enabled SMTP requires"},
    {"smtp_field", "Invalid SMTP field: use at most 320 bytes without control characters"},
    {"smtp_host", "Invalid SMTP hostname or IP address"},
    {"unclean_smtp_host", "SMTP host must be a hostname or IP address, without a URL scheme or path"},
    {"no_port", "expected u16"},
    {"smtp_port", "SMTP port must be between 1 and 65535"},
    {"smtp_password", "SMTP password must contain 1–8192 bytes without control characters"},
    {"sender_address", "Enter a single sender email address"},
    {"client_id", "Invalid OAuth client ID"},
    {"provider_unfinished", "An enabled OAuth provider needs a client ID and secret"},
    {"realm_url_missing", "Keycloak requires a realm URL"},
    {"provider_url_fixed", "This provider uses its standard service URL"},
    {"administration_port_in_use", "Cannot bind administration port"},
    {"metrics_settings", "Metrics requires"},
    {"metrics_port_in_use", "Cannot bind metrics port"},
    {"mcp_port_in_use", "Cannot bind MCP port"},
    {"mcp_port_is_ours", "Choose an unused MCP port"},
    {"mcp_origin", "Remote MCP origin requires"},
    {"endpoint_changed", "Endpoint changed"},
    {"too_many_clients", "OAuth capacity reached"},
    {"request_gone", "Request not found"},

    // The hosted platform, and access to it
    {"hosted_access_ended", "Voveraze access token expired or invalid"},
    {"wrong_access_token", "Invalid account access token"},
    {"hosted_access_too_little", "Voveraze access token lacks permission"},
    {"account_not_connected", "Complete Voveraze account sign-in first"},
    {"account_disconnected", "Voveraze account disconnected"},
    {"account_unreadable", "Voveraze account credentials unavailable"},
    {"account_unusable", "Invalid Voveraze account credentials"},
    {"account_not_renewed", "Cannot refresh Voveraze account"},
    {"too_many_accounts", "Disconnect an unused Voveraze account"},
    {"sign_in_unreachable", "Voveraze sign-in service is unreachable"},
    {"sign_in_interrupted", "Voveraze sign-in response interrupted"},
    {"sign_in_failed", "Voveraze sign-in service could not complete"},
    {"sign_in_expired", "Sign-in expired"},
    {"sign_in_gone", "Account sign-in not found"},
    {"sign_in_unusable", "Invalid sign-in credentials"},
    {"hosted_unreachable", "Hosted request failed; check network connectivity"},
    {"hosted_interrupted", "Hosted response interrupted"},
    {"hosted_too_busy", "Voveraze rate limit reached"},
    {"hosted_plan", "This action requires a different hosted plan"},
    {"hosted_request_refused", "Hosted request was rejected"},
    {"hosted_project_stopped", "Hosted project is not ready"},
    {"pooler_not_ready", "Pooler is not ready yet"},
    {"other_hosted_project", "Hosted project identity mismatch"},
    {"too_many_connections", "Remove an unused hosted connection"},
    {"creation_unconfirmed", "Project creation did not return a confirmed result"},
    {"creation_unnamed", "Project creation returned no reference"},
    {"region_full", "Selected region is not available"},
    {"organization_gone", "Selected organization is unavailable"},
    {"address_unreadable", "Invalid database connection URI"},
    {"address_without_password", "Provide a PostgreSQL URI"},
    {"address_of_other_project", "Database must belong to the selected"},
    {"user_of_other_project", "Database username does not match"},
    {"address_of_other_database", "Use the hosted postgres database"},
    {"address_port", "Use a direct or session-pooler connection"},
    {"direct_address_port", "Direct database connections must use port 5432"},
    {"connection_forgotten", "Hosted connection not found"},

    // What the databases on both sides of a move refuse
    {"own_database_failed", "Migration database operation failed on this computer"},
    {"own_database_unclear", "Invalid migration inventory response"},
    {"hosted_database_gone", "Migration database connection or tool operation failed"},
    {"hosted_database_unclear", "Invalid migration inventory response from the hosted project"},
    {"hosted_database_refused", "Migration database operation failed (SQLSTATE "},
    {"hosted_disk_full", "Migration database operation failed (SQLSTATE 53100)"},
    {"hosted_database_busy", "Migration database operation failed (SQLSTATE 53"},
    {"hosted_database_ended", "Migration database operation failed (SQLSTATE 57"},
    {"hosted_database_forbids", "Migration database operation failed (SQLSTATE 42501)"},
    {"hosted_password_refused", "Migration database operation failed (SQLSTATE 28P01)"},

    // Moves
    {"baseline_missing", "Managed schema baseline is not qualified"},
    {"root_certificate_missing", "The hosted platform's root certificate is missing"},
    {"migration_selections", "Invalid migration selections"},
    {"start_to_review", "Start the local project to inspect"},
    {"start_to_capture", "Start the source before capturing it"},
    {"start_to_resume", "Restart the local source before resuming"},
    {"captured_but_stopped", "Capture saved, but the local source could not restart"},
    {"changed_during_capture", "Source changed during capture"},
    {"function_source_changed", "Function source changed"},
    {"source_changed", "Source changed; prepare a new plan"},
    {"destination_changed", "Destination changed; prepare a new plan"},
    {"destination_changed_since", "Destination changed since review"},
    {"other_move_runs", "Another migration is running"},
    {"wait_for_move", "Wait for the active migration"},
    {"wait_for_moves", "Wait for active migrations"},
    {"import_refused", "The destination would refuse a part of the project"},
    {"review_changed", "Migration review changed"},
    {"table_gone", "A selected table no longer exists"},
    {"bucket_gone", "A selected bucket no longer exists"},
    {"too_many_tables", "Too many selected tables"},
    {"staging_space", "Insufficient local staging space"},
    {"move_interrupted", "Application stopped during migration"},
    {"move_stopped_by_quitting", "Migration cancelled, as the application was quitting"},
    {"move_signed_out", "Administration authorization expired"},
    {"capture_interrupted", "An interrupted capture already exists"},
    {"move_timed_out", "Migration database operation timed out"},
    {"rights_differ", "Destination client privileges differ"},
    {"contents_differ", "Destination schema or table contents differ"},
    {"accounts_differ", "Destination account IDs, identities or password hashes differ"},
    {"policies_differ", "Managed-table policy, trigger or rights verification failed"},
    {"buckets_differ", "Bucket definitions differ after transfer"},
    {"files_differ", "Destination file names, sizes, ownership, MIME types or cache settings differ"},
    {"destination_disturbed", "Destination changed during transfer"},
    {"accounts_appeared", "Hosted Auth accounts appeared after preflight"},
    {"function_appeared", "A function with this name appeared in the destination"},
    {"hosted_auth_changed", "Selected hosted Auth settings changed since review"},
    {"hosted_secrets_changed", "Selected hosted function secrets changed since review"},
    {"hosted_storage_refused", "Storage request failed"},
    {"too_many_moves", "Migration history exceeds limit"},
};
// clang-format on

// One of the list. A name that isn't in it doesn't compile.
class FailureName {
 public:
  consteval FailureName(const char* name) : failure_(failures) {
    while (failure_->name != name) ++failure_;
  }
  constexpr const Failure* operator->() const { return failure_; }

 private:
  const Failure* failure_;
};

// Its sentence, for those who say more before it, or have another code.
inline std::string sentence_of(FailureName failure) { return std::string(failure->sentence); }

// The error, whose code is the name.
inline Error named_error(FailureName failure, const std::string& more = "") {
  return Error(sentence_of(failure) + more, std::string(failure->name));
}

}  // namespace kivo
