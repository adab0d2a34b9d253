#include "core/records/storage_settings.h"

#include "common/error.h"
#include "common/files.h"
#include "common/print.h"
#include "common/record.h"

namespace kivo::records {
namespace fs = std::filesystem;
namespace {

constexpr size_t largest_file = 4095;
constexpr const char* damaged = "damaged";  // the code of errors that the file itself is to blame for
const std::string invalid = "Invalid storage settings in studio/storage-settings.json: ";

fs::path settings_file(const fs::path& project_directory) {
  return project_directory / "studio" / "storage-settings.json";
}

}  // namespace

StorageSettings read_storage_settings(const fs::path& project_directory) {
  fs::path path = settings_file(project_directory);
  if (!fs::exists(path)) return {};
  if (!fs::is_regular_file(fs::symlink_status(path)))
    throw Error(invalid + "it isn't a regular file", damaged);
  if (fs::file_size(path) > largest_file) throw Error(invalid + "it is larger than 4095 bytes", damaged);
  const std::string text =
      within("Can't read the storage settings", [&] { return files::read(path, largest_file); });
  try {
    return record::from_text<StorageSettings>(text);
  } catch (const Error& error) {
    throw Error(invalid + error.message(), damaged);
  }
}

void set_aside_damaged_storage_settings(const fs::path& project_directory) {
  try {
    read_storage_settings(project_directory);
  } catch (const Error& error) {
    if (error.code() != damaged) throw;
    print_line(error.message() + "; the file is kept as " +
               files::set_aside(settings_file(project_directory)));
  }
}

void validate_storage_settings(const StorageSettings& settings) {
  if (settings.file_size_limit < 1 || settings.file_size_limit > 128 << 20)
    throw Error("File size limit must be between 1 byte and 128 MiB");
}

void write_storage_settings(const fs::path& project_directory, const StorageSettings& settings) {
  validate_storage_settings(settings);
  fs::path path = settings_file(project_directory);
  files::private_dir(path.parent_path());
  if (fs::is_directory(fs::symlink_status(path))) files::set_aside(path);
  files::atomic_write(path, record::to_text(settings));
}

}  // namespace kivo::records
