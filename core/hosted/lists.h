// Short lists that lie in files as JSON. No file is an empty list. Who changes one holds the lock of hosted
// accounts and connections, maybe for as long as the platform takes to answer; who only looks needs none.
#pragma once

#include <filesystem>
#include <vector>

#include "common/error.h"
#include "common/files.h"
#include "common/print.h"
#include "common/record.h"

namespace kivo::hosted {

// A damaged file costs the entries that can't be read.
template <class T>
struct List {
  std::vector<T> entries;
  bool whole = true;

  explicit List(const std::string& text) {
    Json all;
    try {
      all = json::parse(text);
    } catch (const Error&) {
    }
    whole = all.is_array();
    if (whole)
      for (const Json& entry : all) try {
          entries.push_back(record::from_json<T>(entry));
        } catch (const Error&) {
          whole = false;
        }
  }
};

template <class T>
std::vector<T> read_list(const std::filesystem::path& file, std::size_t limit, const char* too_large) {
  std::optional<std::string> text;
  try {
    text = files::read_if_present(file, limit);
  } catch (const Error& error) {
    if (error.code() == "file_too_large") throw Error(too_large);
    throw;
  }
  return text ? List<T>(*text).entries : std::vector<T>();
}

// Keeps a damaged file beside the new one.
template <class T>
void write_list(const std::filesystem::path& file, const std::vector<T>& list) {
  files::private_dir(file.parent_path());
  if (const auto known = files::read_if_present(file, 1 << 20); known && !List<T>(*known).whole) {
    files::atomic_write(file.string() + ".damaged", *known);
    print_line(file.string() + " was damaged; it is kept as " + file.filename().string() + ".damaged");
  }
  files::atomic_write(file, record::to_text(list));
}

}  // namespace kivo::hosted
