/*
 * Turns the text of a frame into a Message and back. The join, the reference and the payload stay
 * JSON source throughout and are spliced into the output as they came, while topic and event are
 * decoded when read and quoted anew when written.
 */
#include "guests/realtime/message.h"

#include <array>

namespace kivo::guests::realtime {

std::optional<Message> read_message(const std::string& text, std::string& trouble) {
  const auto read = Json::read(text, &trouble);
  if (!read) return {};
  std::array<Json, 5> parts;
  if (read->is_array()) {
    size_t count = 0;
    for (Json part : *read) {
      // A sixth element makes it no message, though the JSON was fine. With fewer than five the
      // other parts stay empty: join, reference and payload then get their defaults below, but
      // without a topic and an event there is no message.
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

Envelope envelope(const Message& message, bool as_array) {
  const std::string topic = json::quoted(message.topic), event = json::quoted(message.event);
  if (as_array) return {"[" + message.join + "," + message.reference + "," + topic + "," + event + ",", "]"};
  return {"{\"topic\":" + topic + ",\"event\":" + event + ",\"payload\":",
          ",\"ref\":" + message.reference + ",\"join_ref\":" + message.join + "}"};
}

std::string write(const Message& message, bool as_array) {
  const Envelope around = envelope(message, as_array);
  return around.begin + message.payload + around.end;
}

}  // namespace kivo::guests::realtime
