// What clients and the service say to each other: [join_ref, ref, topic, event, payload], or the same as an
// object.
#pragma once

#include <string>

#include "guests/lib/json.h"

namespace kivo::guests::realtime {

struct Message {
  std::string join = "null", reference = "null";  // JSON
  std::string topic, event;
  std::string payload = "{}";  // JSON
};

// None if it is neither. `trouble` is that of its JSON.
std::optional<Message> read_message(const std::string& text, std::string& trouble);
std::string write(const Message& message, bool as_array);

// The same without the payload: what stands in front of it and behind.
struct Envelope {
  std::string begin, end;
};
Envelope envelope(const Message& message, bool as_array);

}  // namespace kivo::guests::realtime
