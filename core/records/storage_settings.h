// What a project's Storage service accepts, kept in `studio/storage-settings.json` of
// the project's folder.
#pragma once

#include <filesystem>

#include "common/storage_settings.h"

namespace kivo::records {

// The defaults when there is no such file. A file that cannot be read as settings is
// an error, and is left alone.
StorageSettings read_storage_settings(const std::filesystem::path& project_directory);

// For a project that has to start without anybody to mend the file: it's kept under another name.
void set_aside_damaged_storage_settings(const std::filesystem::path& project_directory);

// Refuses a file size limit of nothing or of more than 128 MiB.
void validate_storage_settings(const StorageSettings& settings);

void write_storage_settings(const std::filesystem::path& project_directory, const StorageSettings& settings);

}  // namespace kivo::records
