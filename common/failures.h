// Failures by name: one list for who throws them, for who tells them apart, and for the pages, which read
// this text and have plain words for each (web/src/parts/plain_words.ts). Answers and records hold nothing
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
  std::string_view name, sentence;  // or the part of it that is always the same
};

// clang-format off
inline constexpr Failure failures[] = {
    // A project's start, run and end
    {"not_running", "A running project is required"},
    {"port_in_use", "A configured local port is already in use"},
    {"database_locked", "Another runtime still holds this project's database lock"},
    {"disk_full", "The project volume has run out of disk space"},
    {"files_closed", "The runtime cannot access a required file or directory"},
    {"modules_blocked", "macOS blocked executable service modules; rebuild the app with the required runtime entitlements"},
    {"database_crashes", "The database has crashed three times within a minute"},
    {"no_sign_in", "Database password verification failed"},
    {"database_stopping", "The previous database process still owns this project's data"},
    {"delete_too_early", "Cannot delete: a runtime still owns this project's database"},
    {"unclean_end", "Runtime did not shut down cleanly"},
    {"slow_end", "Runtime exceeded its shutdown deadline"},
    {"failed_start", "Runtime exited before it was ready"},
    {"slow_start", "Runtime did not become ready within five minutes"},
    {"sudden_end", "The runtime ended unexpectedly"},
    {"shutting_down", "Application is shutting down"},
    {"settings_taken_back", "Settings update failed; previous settings were restored"},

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
    {"operation_cancelled", "operation_cancelled"},
    {"administration_session_expired", "administration_session_expired"},
    {"mcp_authorization_expired", "mcp_authorization_expired"},

    // Backups and passwords
    {"passphrase_length", "Use a backup passphrase between 12 and 256 bytes"},
    {"password_length", "Use a database password between 12 and 256 bytes"},
    {"wrong_passphrase", "Cannot decrypt backup"},
    {"no_backup", "Invalid encrypted backup"},
    {"backup_unencrypted", "A passphrase-encrypted backup is required"},
    {"backup_damaged", "The backup is damaged"},
    {"backup_of_other_version", "Backup requires a different runtime version"},
    {"nothing_to_back_up", "Start this project once before exporting a backup"},
    {"transfers_active", "Two backup transfers are already active"},
    {"transfers_waiting", "Download or restore your existing transfers first"},

    // What the databases on both sides of a move refuse
    {"own_database_failed", "Migration database operation failed on this computer"},
    {"hosted_database_gone", "Migration database connection or tool operation failed"},
    {"hosted_database_refused", "Migration database operation failed (SQLSTATE "},
    {"hosted_disk_full", "Migration database operation failed (SQLSTATE 53100)"},
    {"hosted_database_busy", "Migration database operation failed (SQLSTATE 53"},
    {"hosted_database_ended", "Migration database operation failed (SQLSTATE 57"},
    {"hosted_database_forbids", "Migration database operation failed (SQLSTATE 42501)"},
};
// clang-format on

// One of the list. A name that isn't in it doesn't compile.
class FailureName {
 public:
  consteval FailureName(const char* name) : failure_(failures) {
    while (failure_->name != name) ++failure_;
  }
  const Failure* operator->() const { return failure_; }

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
