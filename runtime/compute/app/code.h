// The code that a user brings for an app: a directory, or a .tar.gz of one.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <string>
#include <variant>
#include <vector>

namespace kivo::compute {

struct CodeDirectory {
  unsigned permissions;
};

struct CodeFile {
  unsigned permissions;
  std::uint64_t size;
  std::string digest;                                     // SHA-256, as bytes
  std::variant<std::string, std::filesystem::path> from;  // the content itself, or the file that holds it

  // The content, which must still be what it was when the code was read, or an Error is thrown.
  std::string content() const;
};

struct CodeLink {
  std::string target;
};

// By path, component by component.
using CodeTree = std::map<std::vector<std::string>, std::variant<CodeDirectory, CodeFile, CodeLink>>;

// Throws an Error for what can't be read, and for more than 256 MiB.
CodeTree read_code(const std::filesystem::path& path);

// "a/b/c"
std::string joined(const std::vector<std::string>& path);

}  // namespace kivo::compute
