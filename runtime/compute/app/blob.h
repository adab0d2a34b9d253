// The contents of an app's files, as they lie in its `blobs` folder: each as it is, or compressed.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

namespace kivo::compute {

// Whether this can be the name of a blob, and nothing that leads elsewhere.
bool is_blob_name(std::string_view name);

// Hands the content over piece by piece. Throws an Error, "incomplete frame" for a compressed one that is
// cut.
void read_blob(const std::filesystem::path& blob, const std::function<void(std::string_view)>& take);

// What a blob with this content is called: by its digest, given as bytes.
std::string blob_name(std::string_view digest);

// Writes a new blob, compressed. Returns its size on the disk.
std::uint64_t write_blob(const std::filesystem::path& blob, std::string_view content);

}  // namespace kivo::compute
