// What the bytes of a module say about it. The engine tells only names and kinds.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "runtime/engine/types.h"

namespace kivo::engine {

struct Interface {
  // Throws an Error for damaged bytes.
  explicit Interface(std::span<const uint8_t> module);

  std::vector<ImportType> imports;
  std::vector<ExportType> exports;
  std::unordered_map<std::string_view, size_t> export_index;
  std::map<std::string, std::vector<uint8_t>, std::less<>>
      custom_sections;                                      // small ones that are no debug data
  std::optional<uint32_t> start;                            // the start function's index
  std::unordered_map<std::string_view, uint32_t> elements;  // places of exported functions among the first
};

// The export by which a module without its start section still offers that function.
extern const std::string_view start_export;

// The module with its start function exported instead of started.
std::vector<uint8_t> with_start_exported(std::span<const uint8_t> module, uint32_t start);

// What is left of the module when only its interface is of interest: the same one.
std::vector<uint8_t> without_code(std::span<const uint8_t> module);

}  // namespace kivo::engine
