// The header fields of a message: in order, repeated ones kept, names compared without regard to case.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kivo::http {

class Headers {
 public:
  struct Field {
    std::string_view name, value;
  };

  Headers() = default;
  Headers(std::initializer_list<Field> fields);

  // The first value of that name. Views hold until the headers change.
  std::optional<std::string_view> find(std::string_view name) const;
  std::string_view get(std::string_view name) const { return find(name).value_or(""); }
  std::size_t count(std::string_view name) const;

  // Whether one of the comma-separated tokens of all these headers is `token`, in any case.
  bool has_token(std::string_view name, std::string_view token) const;

  // Throws Error (code "invalid_header") for a name or value that HTTP can't carry: check what comes from
  // outside with valid_value() where that is no fault.
  void add(std::string_view name, std::string_view value);
  void set(std::string_view name, std::string_view value);  // in place of all of that name
  void remove(std::string_view name);

  std::size_t size() const { return entries_.size(); }
  Field operator[](std::size_t index) const;
  class Iterator;
  Iterator begin() const;
  Iterator end() const;

 private:
  template <bool is_request>
  friend class Parser;
  void clear();
  void append(std::string_view name, std::string_view value);

  struct Entry {
    std::uint32_t start, name_size, value_size;
  };
  std::string text_;
  std::vector<Entry> entries_;
};

class Headers::Iterator {
 public:
  Iterator(const Headers& headers, std::size_t index) : headers_(headers), index_(index) {}
  Field operator*() const { return headers_[index_]; }
  Iterator& operator++() { return ++index_, *this; }
  bool operator!=(const Iterator& other) const { return index_ != other.index_; }

 private:
  const Headers& headers_;
  std::size_t index_;
};

inline Headers::Iterator Headers::begin() const { return {*this, 0}; }
inline Headers::Iterator Headers::end() const { return {*this, size()}; }

bool same_name(std::string_view a, std::string_view b);  // ASCII letters in any case
bool valid_name(std::string_view name);
bool valid_value(std::string_view value);

// Only visible ASCII, space and tab.
bool is_visible(std::string_view value);

// Removes what concerns one connection only: the headers that `Connection` names, and Connection, Keep-Alive,
// Proxy-Connection, Proxy-Authorization, Proxy-Authenticate, TE, Trailer, Transfer-Encoding and Upgrade.
void strip_hop_by_hop(Headers& headers);

// `Upgrade: websocket` with `Connection: upgrade`.
bool is_websocket_upgrade(const Headers& headers);

}  // namespace kivo::http
