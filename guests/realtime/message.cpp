#include "guests/realtime/message.h"

#include <array>

namespace kivo::guests::realtime {

std::optional<Message> read_message(const std::string& text) {
  const auto read = Json::read(text);
  if (!read) return {};
  std::array<Json, 5> parts;
  if (read->is_array()) {
    size_t count = 0;
    for (Json part : *read) {
      if (count == parts.size()) return {};
      parts[count++] = part;
    }
  } else {
    constexpr std::string_view names[] = {"join_ref", "ref", "topic", "event", "payload"};
    for (size_t at = 0; at < parts.size(); ++at) parts[at] = (*read)[names[at]];
  }
  auto source = [](Json value, const char* otherwise) {
    return value ? std::string(value.source()) : std::string(otherwise);
  };
  const auto topic = parts[2].text(), event = parts[3].text();
  if (!topic || !event) return {};
  return Message{source(parts[0], "null"), source(parts[1], "null"), *topic, *event, source(parts[4], "{}")};
}

std::string write(const Message& message, bool as_array) {
  if (as_array)
    return "[" + message.join + "," + message.reference + "," + json::quoted(message.topic) + "," +
           json::quoted(message.event) + "," + message.payload + "]";
  return json::object({{"topic", message.topic},
                       {"event", message.event},
                       {"payload", json::Source(message.payload)},
                       {"ref", json::Source(message.reference)},
                       {"join_ref", json::Source(message.join)}});
}

}  // namespace kivo::guests::realtime
