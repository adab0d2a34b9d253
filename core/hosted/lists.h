// Short lists that lie in files as JSON. No file is an empty list.
#pragma once

#include <filesystem>
#include <vector>

#include "common/error.h"
#include "common/files.h"
#include "common/record.h"

namespace kivo::hosted {

template <class T>
std::vector<T> read_list(const std::filesystem::path& file, std::size_t limit, const char* too_large) {
  std::optional<std::string> text;
  try {
    text = files::read_if_present(file, limit);
  } catch (const Error& error) {
    if (error.code() == "file_too_large") throw Error(too_large);
    throw;
  }
  if (!text) return {};
  return within("The list in " + file.string() + " is damaged",
                [&] { return record::from_text<std::vector<T>>(*text); });
}

template <class T>
void write_list(const std::filesystem::path& file, const std::vector<T>& list) {
  files::private_dir(file.parent_path());
  files::atomic_write(file, record::to_text(list));
}

}  // namespace kivo::hosted
