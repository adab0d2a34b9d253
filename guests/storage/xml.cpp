#include "guests/storage/xml.h"

#include "guests/lib/text.h"

namespace kivo::guests::storage::xml {
namespace {

struct Entity {
  std::string_view name;
  char letter;
};
constexpr Entity entities[] = {{"amp", '&'}, {"lt", '<'}, {"gt", '>'}, {"quot", '"'}, {"apos", '\''}};

std::optional<std::string> plain(std::string_view source) {
  std::string text;
  while (!source.empty()) {
    const char c = source.front();
    source.remove_prefix(1);
    if (c == '<') return {};
    if (c != '&') {
      text += c;
      continue;
    }
    if (source.find(';') == source.npos) return {};
    const std::string name(cut(source, ';'));
    if (name.starts_with('#')) {
      const bool hex = name.starts_with("#x");
      char* end;
      const unsigned long code = std::strtoul(name.c_str() + (hex ? 2 : 1), &end, hex ? 16 : 10);
      if (*end || !code || code > 0x10ffff) return {};
      add_utf8(text, std::uint32_t(code));
      continue;
    }
    bool known = false;
    for (const Entity& entity : entities)
      if (entity.name == name) text += entity.letter, known = true;
    if (!known) return {};
  }
  return is_utf8(text) ? std::optional(text) : std::nullopt;
}

}  // namespace

std::string escaped(std::string_view text) {
  std::string out;
  for (const char c : text) {
    const Entity* entity = nullptr;
    for (const Entity& one : entities)
      if (one.letter == c) entity = &one;
    if (entity)
      out.append("&").append(entity->name) += ';';
    else if (static_cast<unsigned char>(c) < ' ')
      out += "&#" + std::to_string(int(c)) + ";";
    else
      out += c;
  }
  return out;
}

std::string with(std::string_view name, std::string_view elements) {
  const std::string tag(name);
  return "<" + tag + ">" + std::string(elements) + "</" + tag + ">";
}

std::string element(std::string_view name, std::string_view text) { return with(name, escaped(text)); }

std::string document(std::string_view name, std::string_view elements) {
  const std::string tag(name);
  return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<" + tag +
         " xmlns=\"http://s3.amazonaws.com/doc/2006-03-01/\">" + std::string(elements) + "</" + tag + ">";
}

std::vector<std::string_view> find_all(std::string_view text, std::string_view name) {
  std::vector<std::string_view> found;
  const std::string begin = "<" + std::string(name), end = "</" + std::string(name) + ">";
  while (true) {
    size_t at = text.find(begin);
    while (at != text.npos && at + begin.size() < text.size() && text[at + begin.size()] != '>' &&
           text[at + begin.size()] != ' ')
      at = text.find(begin, at + 1);  // a longer name
    const size_t open = at == text.npos ? at : text.find('>', at);
    const size_t close = open == text.npos ? open : text.find(end, open);
    if (close == text.npos) return found;
    found.push_back(text.substr(open + 1, close - open - 1));
    text.remove_prefix(close + end.size());
  }
}

std::optional<std::string> find_text(std::string_view text, std::string_view name) {
  const auto found = find_all(text, name);
  return found.empty() ? std::nullopt : plain(found.front());
}

}  // namespace kivo::guests::storage::xml
