// What a project's Storage service accepts, kept in `studio/storage-settings.json` of
// the project's folder.
#pragma once

#include <boost/describe.hpp>
#include <cstdint>
#include <filesystem>

namespace kivo::records {

struct Feature {
  bool enabled = false;

  bool operator==(const Feature&) const = default;
};
BOOST_DESCRIBE_STRUCT(Feature, (), (enabled))

struct StorageFeatures {
  Feature image_transformation;
  Feature s3_protocol;

  bool operator==(const StorageFeatures&) const = default;
};
BOOST_DESCRIBE_STRUCT(StorageFeatures, (), (image_transformation, s3_protocol))

struct StorageSettings {
  std::uint64_t file_size_limit = 50 << 20;  // bytes
  StorageFeatures features;

  bool operator==(const StorageSettings&) const = default;
};
BOOST_DESCRIBE_STRUCT(StorageSettings, (), (file_size_limit, features))

// The defaults when there is no such file. A file that cannot be read as settings is
// an error, and is left alone.
StorageSettings read_storage_settings(const std::filesystem::path& project_directory);

// Refuses a file size limit of nothing or of more than 128 MiB.
void validate_storage_settings(const StorageSettings& settings);

void write_storage_settings(const std::filesystem::path& project_directory, const StorageSettings& settings);

}  // namespace kivo::records
