// What people may note about a file, as JSON. The hosted platform takes no more, and every project may move
// there.
#pragma once

namespace kivo {

inline constexpr int largest_file_metadata = 2048;  // bytes, as the database writes it: metadata::text

}  // namespace kivo
