#include "runtime/postgres/settings_block.h"

#include <sys/stat.h>

#include <string_view>

#include "common/error.h"
#include "common/files.h"

namespace kivo::postgres {
namespace {

constexpr std::string_view begin = "# kivo-wasm: settings of the host (begin)",
                           end = "# kivo-wasm: settings of the host (end)";

std::string quoted(const std::string& value) {
  std::string text = "'";
  for (char next : value) switch (next) {
      case '\'':
        text += "''";
        break;
      case '\\':
        text += "\\\\";
        break;
      case '\n':
        text += "\\n";
        break;
      case '\r':
        text += "\\r";
        break;
      default:
        text += next;
    }
  return text + "'";
}

std::string without_block(std::string_view text) {
  std::string kept;
  bool inside = false;
  for (size_t next; !text.empty(); text.remove_prefix(next)) {
    next = std::min(text.find('\n'), text.size() - 1) + 1;
    const std::string_view whole = text.substr(0, next),
                           line = whole.substr(0, whole.find_last_not_of(" \t\r\n") + 1);
    if (line == (inside ? begin : end)) throw Error("unpaired marker `" + std::string(line) + "`");
    if (line == begin || line == end)
      inside = !inside;
    else if (!inside)
      kept += whole;
  }
  if (inside) throw Error("`" + std::string(begin) + "` has no `" + std::string(end) + "`");
  return kept;
}

// In the place of the old one, for the same readers.
void replace(const std::filesystem::path& path, const std::string& text) {
  struct stat before;
  files::Replacement next(path);
  files::write(next.file(), text);
  if (stat(path.c_str(), &before) || fchmod(next.file().get(), before.st_mode & 07777))
    throw Error::system(path.string());
  next.commit();
}

// A line break in a name would begin another setting.
void append(std::string& text, const std::string& name, const std::string& value) {
  constexpr const char* allowed = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_.";
  if (name.empty() || name.find_first_not_of(allowed) != name.npos) throw Error("no setting has such a name");
  text += name + " = " + quoted(value) + "\n";
}

}  // namespace

void keep_settings(const std::filesystem::path& data_dir,
                   const std::vector<std::pair<std::string, std::string>>& settings) {
  const std::filesystem::path path = data_dir / "postgresql.conf";
  // The database could have put a link there, to be shown a file from elsewhere.
  if (is_symlink(path)) throw Error(path.string() + " is a symbolic link");
  const std::string before = files::read(path, 10 << 20);
  std::string text;
  if (!settings.empty()) {
    text.append(begin) += '\n';
    for (const auto& [name, value] : settings) append(text, name, value);
    text.append(end) += '\n';
  }
  text += within(path.string(), [&] { return without_block(before); });
  if (text != before) replace(path, text);
}

}  // namespace kivo::postgres
