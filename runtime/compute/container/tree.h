// An app's file system as a directory, which its container runs on and never changes.
#pragma once

#include <sys/types.h>

#include <filesystem>

namespace kivo::compute {

// Whom apps run as: whoever starts them, but in root's place a user that no program of the machine has.
uid_t app_user();

// Lays out the tree of a layer, once for each start of the machine. Contents lie in `store`, where all layers
// share them. Throws an Error for a damaged layer, and for one that is made for another processor.
void unpack_tree(const std::filesystem::path& layer, const std::filesystem::path& store);

// Where unpack_tree() has put it.
std::filesystem::path tree_of(const std::filesystem::path& layer);

}  // namespace kivo::compute
