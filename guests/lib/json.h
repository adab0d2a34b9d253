// JSON, read where it lies: a value is a part of the text that it stands in, which has to last. Members keep
// their order.
//
//   auto body = Json::read(text);                       none: it isn't well formed
//   std::string name = body["name"].text().value_or("");
//   for (Json item : body["list"]) ...
//   for (auto [name, value] : body.members()) ...
//
// and written:
//
//   json::object({{"id", id}, {"size", 5}, {"owner", nullptr}, {"rest", json::Source(rows)}})
#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

#include "guests/lib/loop.h"

namespace kivo::guests {

class Json {
 public:
  Json() = default;  // what is missing

  // Refuses what is no JSON, isn't UTF-8, repeats a member, nests deeper than 100 levels, or has numbers that
  // become megabytes when they are written out, as the database does it: 1e999.
  // `trouble`: "names a member twice", or another reason that isn't plain to see.
  static std::optional<Json> read(std::string_view text, std::string* trouble = nullptr);

  // The same for what may have megabytes, which keep nobody else waiting. Whoever goes through such a value
  // lets others have a turn after each `step` bytes, too.
  static Task<std::optional<Json>> read_long(std::string_view text, std::string* trouble = nullptr);
  static constexpr size_t step = 64 << 10;

  explicit operator bool() const { return !source_.empty(); }
  std::string_view source() const { return source_; }  // as it is written

  bool is_null() const { return first() == 'n'; }
  bool is_bool() const { return first() == 't' || first() == 'f'; }
  bool is_true() const { return first() == 't'; }
  bool is_text() const { return first() == '"'; }
  bool is_array() const { return first() == '['; }
  bool is_object() const { return first() == '{'; }
  bool is_number() const { return first() == '-' || (first() >= '0' && first() <= '9'); }

  // None when the value is of another kind. A text with a zero byte or half a pair is none either.
  std::optional<std::string> text() const;
  std::optional<std::int64_t> number() const;  // a whole one, and small enough

  // How many zeros the database adds when it writes out the numbers.
  size_t zeros() const;

  // A member; missing where there is none, or no object.
  Json operator[](std::string_view name) const;

  class Iterator;
  Iterator begin() const;  // of an array; others have no items
  Iterator end() const;

  class Members;
  Members members() const;  // of an object; others have none

 private:
  explicit Json(std::string_view source) : source_(source) {}
  char first() const { return source_.empty() ? 0 : source_[0]; }
  std::string_view source_;
};

// Walks through what stands between two brackets.
class Json::Iterator {
 public:
  Json operator*() const { return Json(item_); }
  Iterator& operator++();
  bool operator!=(const Iterator& other) const { return item_.data() != other.item_.data(); }

 private:
  friend class Json;
  Iterator() = default;
  explicit Iterator(std::string_view rest) : rest_(rest) { ++*this; }
  std::string_view item_, rest_;
};

struct JsonMember {
  std::string name;
  Json value;
};

class Json::Members {
 public:
  class Iterator {
   public:
    explicit Iterator(Json::Iterator at) : at_(at) { read(); }
    const JsonMember& operator*() const { return member_; }
    Iterator& operator++() {
      ++at_;
      read();
      return *this;
    }
    bool operator!=(const Iterator& other) const { return at_ != other.at_; }

   private:
    void read();
    Json::Iterator at_;
    JsonMember member_;
  };
  explicit Members(Json::Iterator first) : first_(first) {}
  Iterator begin() const { return Iterator(first_); }
  Iterator end() const { return Iterator(Json::Iterator()); }

 private:
  Json::Iterator first_;
};

inline Json::Iterator Json::begin() const { return is_array() ? Iterator(source_.substr(1)) : Iterator(); }
inline Json::Iterator Json::end() const { return Iterator(); }
inline Json::Members Json::members() const {
  return Members(is_object() ? Iterator(source_.substr(1)) : Iterator());
}

// What isn't understood of an object, or "": a member that it may not have, or of another kind. They are
// texts, unless a sign behind the name says otherwise: { object, [ list, ? true or false, * anything. Null is
// like a missing member.
//
//   misunderstood(body, "name public? tags[")
std::string misunderstood(Json object, std::string_view known);

namespace json {

std::string quoted(std::string_view text);  // bytes that are no UTF-8 become U+FFFD

struct Source {  // of a value that is JSON already
  explicit Source(std::string_view text) : text(text) {}
  std::string_view text;
};

// What can be written as a value.
class Value {
 public:
  Value(std::nullptr_t) : text_("null") {}
  Value(bool value) : text_(value ? "true" : "false") {}
  template <std::integral T>
  Value(T value) : text_(std::to_string(value)) {}
  Value(std::string_view value) : text_(json::quoted(value)) {}
  Value(const std::string& value) : text_(json::quoted(value)) {}
  Value(const char* value) : text_(json::quoted(value)) {}
  Value(Source value) : text_(value.text) {}
  Value(Json value) : text_(value ? value.source() : "null") {}
  template <class T>
  Value(const std::optional<T>& value) : Value(value ? Value(*value) : Value(nullptr)) {}
  const std::string& text() const { return text_; }

 private:
  std::string text_;
};

struct Member {
  std::string_view name;
  Value value;
};
std::string object(std::initializer_list<Member> members);

}  // namespace json
}  // namespace kivo::guests
