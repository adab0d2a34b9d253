/*
 * Keeps the host's settings in postgresql.conf as one block between two marker lines, and leaves
 * the rest of the file as it is. keep_settings() reads the file, writes a new block at the top and
 * adds the old text without its former block, so repeated calls replace the block and don't pile
 * up.
 */
#include "runtime/postgres/settings_block.h"

#include <string_view>

#include "common/beneath.h"
#include "common/error.h"

namespace kivo::postgres {
namespace {

constexpr std::string_view begin = "# kivo-wasm: settings of the host (begin)",
                           end = "# kivo-wasm: settings of the host (end)";

// A bare quote or line break would end the value early: it's becomes 'it''s'.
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
    // Counts the line break, if there is one: "a\nb" gives 2, then 1. The loop runs only while
    // text is left, so size() - 1 can't wrap around.
    next = std::min(text.find('\n'), text.size() - 1) + 1;
    const std::string_view whole = text.substr(0, next),
                           line = whole.substr(0, whole.find_last_not_of(" \t\r\n") + 1);
    // Inside a block a second begin is wrong, outside it an end. Guessing where the block stops
    // could drop the user's own lines.
    if (line == (inside ? begin : end)) throw Error("unpaired marker `" + std::string(line) + "`");
    if (line == begin || line == end)
      inside = !inside;
    else if (!inside)
      kept += whole;
  }
  if (inside) throw Error("`" + std::string(begin) + "` has no `" + std::string(end) + "`");
  return kept;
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
  constexpr const char* name = "postgresql.conf";
  const auto before = beneath::read(data_dir, name, 10 << 20);
  if (!before) throw Error("there is no " + (data_dir / name).string());
  std::string text;
  if (!settings.empty()) {
    // PostgreSQL takes the last of repeated settings, so those further down in the file hold over
    // the block.
    text.append(begin) += '\n';
    for (const auto& [setting, value] : settings) append(text, setting, value);
    text.append(end) += '\n';
  }
  text += within((data_dir / name).string(), [&] { return without_block(*before); });
  // Unpaired markers have thrown by now, with the file untouched. Equal text isn't written again.
  if (text != *before) beneath::replace(data_dir, name, text);
}

}  // namespace kivo::postgres
