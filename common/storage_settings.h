// What a project's file storage can be told, described once: for the file that keeps it, for assistants, and
// for the way to the storage service, where nobody has to know a setting.
#pragma once

#include <boost/describe.hpp>
#include <cstdint>

namespace kivo {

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

// New members come last, and need `record::Rules` by which they may be absent, as in older files.
struct StorageSettings {
  std::uint64_t file_size_limit = 50 << 20;  // bytes
  StorageFeatures features;

  bool operator==(const StorageSettings&) const = default;
};
BOOST_DESCRIBE_STRUCT(StorageSettings, (), (file_size_limit, features))

struct StorageSetting {
  const char* path;      // in the record, as JSON
  const char* member;    // of what the application hands to the runtime
  const char* variable;  // of the service's environment
};
inline constexpr StorageSetting storage_settings[] = {
    {"/fileSizeLimit", "storage_limit", "FILE_SIZE_LIMIT"},
    {"/features/imageTransformation/enabled", "image_enabled", "IMAGE_TRANSFORMATION_ENABLED"},
    {"/features/s3Protocol/enabled", "s3_enabled", "S3_PROTOCOL_ENABLED"},
};

}  // namespace kivo
