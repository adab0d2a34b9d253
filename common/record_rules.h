// What record.h lets a record say about its members, by their names in C++.
#pragma once

#include <algorithm>
#include <array>
#include <initializer_list>
#include <stdexcept>
#include <string_view>
#include <utility>

namespace kivo::record {

// Some members of a record, or `all` of them.
class Members {
 public:
  constexpr Members() = default;
  constexpr Members(std::initializer_list<std::string_view> names) {
    if (names.size() > names_.size()) throw std::length_error("too many names");
    for (std::string_view name : names) names_[count_++] = name;
  }

  constexpr bool contains(std::string_view name) const {
    return all_ || std::find(begin(), end(), name) != end();
  }
  constexpr const std::string_view* begin() const { return names_.data(); }
  constexpr const std::string_view* end() const { return names_.data() + count_; }

 private:
  friend constexpr Members all_members();
  std::array<std::string_view, 40> names_ = {};
  size_t count_ = 0;
  bool all_ = false;
};

constexpr Members all_members() {
  Members members;
  members.all_ = true;
  return members;
}
inline constexpr Members all = all_members();

enum class Unknown { refused, ignored };

enum class Names {
  camel_case,  // client_id is clientId
  as_written,  // client_id stays client_id
};

// A last "_" never belongs to the name in JSON: `public_` is "public".
struct Rules {
  Names names = Names::camel_case;

  // Members of an object that the record doesn't have.
  Unknown unknown = Unknown::refused;

  // May be absent: then they are as in a new record (`T()`).
  Members defaulted = {};

  // Not written while they are as in a new record; may be absent, too.
  Members left_out = {};

  // A member whose name in JSON is older than the one that it has here, and that name.
  std::pair<std::string_view, std::string_view> stored_as = {};
};

}  // namespace kivo::record
