// Reads what PostgreSQL tells of changed rows (its logical replication, in the form of pgoutput).
#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kivo::guests::realtime {

struct Column {
  std::string name;
  std::uint32_t type;
  bool key;
};

struct Table {
  std::uint32_t id;
  std::string schema, name;
  std::vector<Column> columns;
};

struct Cell {
  enum Kind : char { null = 'n', unchanged = 'u', text = 't' } kind = null;
  std::string value;
  bool operator==(const Cell&) const = default;
};
using Row = std::vector<Cell>;  // in the order of the table's columns

inline size_t size_of(const Row& row) {  // of its values
  size_t size = 0;
  for (const Cell& cell : row) size += cell.value.size();
  return size;
}

// The kinds of changes, as PostgreSQL has them, and their names for clients.
struct Event {
  char kind;
  std::string_view name;
};
constexpr Event events[] = {{'I', "INSERT"}, {'U', "UPDATE"}, {'D', "DELETE"}};
constexpr bool is_change(char kind) {
  return std::ranges::find(events, kind, &Event::kind) != std::end(events);
}

struct Change {
  std::shared_ptr<const Table> table;
  char kind;
  Row row, old;           // a deleted row is old, and there is no other
  bool whole = false;     // the old row, not only its key
  std::int64_t time = 0;  // of the commit, in microseconds since 2000
  std::int64_t transaction = 0;
};

class ChangeReader {
 public:
  // Takes one message. Gives a change if it was one. `broken` if it makes no sense.
  std::optional<Change> take(std::string_view message);
  bool broken = false;

 private:
  std::map<std::uint32_t, std::shared_ptr<const Table>> tables_;
  std::int64_t time_ = 0, transaction_ = 0;
};

}  // namespace kivo::guests::realtime
