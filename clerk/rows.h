// The answer to a text of SQL, put together as JSON while it arrives.
#pragma once

#include <cstddef>
#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace kivo::clerk {

class Rows {
 public:
  // For all rows together, those that a later statement replaces included.
  static constexpr std::size_t largest = 32 << 20;

  // What the database's messages hold: a statement's columns, then its rows, then its end.
  void describe(std::string_view columns);
  void add(std::string_view row);  // throws "too_large"
  void complete();

  // How much more may come.
  std::size_t room() const { return largest - total_; }

  // The rows of the last statement that had any: a JSON array of objects, whose members are in the order of
  // the columns. Of several columns with one name only the last is there, in its own place.
  std::string take();

  // The names by which columns of those rows have hidden others.
  const std::set<std::string>& hidden() const { return hidden_; }

 private:
  struct Column {
    std::uint32_t type;
    std::string name;  // as it stands before the value: `"id":`
  };
  std::vector<Column> columns_;
  std::vector<std::size_t> members_;  // the columns that are shown
  std::set<std::string> repeated_, hidden_;
  std::vector<std::string_view> values_;
  std::string current_, result_;
  std::size_t total_ = 0;
};

}  // namespace kivo::clerk
