#include "clerk/entries.h"

#include <sys/stat.h>

namespace kivo::clerk {

std::optional<Mark> mark_of(const std::filesystem::path& file) {
  struct stat now = {};
  if (::lstat(file.c_str(), &now) != 0) return std::nullopt;
  return Mark(now.st_dev, now.st_ino, now.st_size, now.st_ctim.tv_sec, now.st_ctim.tv_nsec);
}

void add_text(std::string& all, const Entries& entries, Texts& texts, const std::string& changed) {
  std::size_t size = all.size() + 2;
  for (const auto& [id, entry] : entries) {
    std::string& text = texts[id];
    if (text.empty() || id == changed) text = json::to_text(id) + ":" + json::to_text(entry);
    size += text.size() + 1;
  }
  all.reserve(size);
  char before = '{';
  for (const auto& [id, entry] : entries) {
    (all += before) += texts[id];
    before = ',';
  }
  all += entries.empty() ? "{}" : "}";
}

Json summary_of(const Json& entry) {
  Json summary = Json::object();
  for (const auto& [name, value] : entry.items())
    if (name != "content") summary[name] = value;
  return summary;
}

}  // namespace kivo::clerk
