/*
 * Decodes messages of the replication stream one at a time, in the order they come, since they
 * build on each other. A 'B' sets the time and transaction that the changes after it get, and an
 * 'R' describes a table that later changes name by its id. Reading runs on a small cursor that
 * notes a shortfall instead of stopping, so the outcome is checked at the end of each message.
 */
#include "guests/realtime/replication.h"

namespace kivo::guests::realtime {
namespace {

// Reads on as long as there is something; `fine` tells in the end whether there was enough.
struct Bytes {
  std::string_view left;
  bool fine = true;

  std::string_view take(size_t size) {
    // Emptying the rest makes later reads come up short as well, so numbers turn 0, texts turn
    // empty, and the loops that check `fine` end.
    if (size > left.size()) {
      fine = false;
      left = {};
      return {};
    }
    const std::string_view part = left.substr(0, size);
    left.remove_prefix(size);
    return part;
  }
  std::uint64_t number(size_t size) {
    std::uint64_t value = 0;
    // The highest byte comes first: 1 and 2 make 258.
    for (const unsigned char byte : take(size)) value = value << 8 | byte;
    return value;
  }
  std::string text() {
    // Without a closing zero it asks for one byte more than there is, so that the take fails
    // rather than accepting a text that was cut off.
    const size_t end = left.find('\0');
    const std::string value(take(end == left.npos ? left.size() + 1 : end));
    take(1);
    return value;
  }
  Row row() {
    Row cells(size_t(number(2)));
    for (Cell& cell : cells) {
      cell.kind = Cell::Kind(number(1));
      if (cell.kind == Cell::text)
        cell.value = take(size_t(number(4)));
      else if (cell.kind != Cell::null && cell.kind != Cell::unchanged)
        fine = false;
      if (!fine) break;
    }
    return cells;
  }
};

std::shared_ptr<const Table> read_table(Bytes& bytes) {
  auto table = std::make_shared<Table>();
  table->id = std::uint32_t(bytes.number(4));
  table->schema = bytes.text();
  table->name = bytes.text();
  bytes.number(1);
  for (size_t count = size_t(bytes.number(2)); count-- && bytes.fine;) {
    const bool key = bytes.number(1) & 1;
    std::string name = bytes.text();
    table->columns.push_back({std::move(name), std::uint32_t(bytes.number(4)), key});
    bytes.number(4);
  }
  return table;
}

}  // namespace

std::optional<Change> ChangeReader::take(std::string_view message) {
  Bytes bytes{message};
  const char kind = char(bytes.number(1));
  std::optional<Change> change;
  if (kind == 'B') {
    bytes.number(8);
    time_ = std::int64_t(bytes.number(8));
    transaction_ = std::int64_t(bytes.number(4));
  } else if (kind == 'R') {
    auto table = read_table(bytes);
    // A table told again replaces the pointer and leaves the old Table as it was. Changes already
    // given keep theirs, and Tables::learn knows by the other pointer that it must read anew.
    if (bytes.fine) tables_[table->id] = std::move(table);
  } else if (is_change(kind)) {
    const auto table = tables_.find(std::uint32_t(bytes.number(4)));
    change = Change{.table = table == tables_.end() ? nullptr : table->second,
                    .kind = kind,
                    .time = time_,
                    .transaction = transaction_};
    // An update can bring the old row before the new one. Whatever isn't 'N' goes to `old`, but
    // just 'O' marks it as whole; a key alone doesn't.
    while (bytes.fine && !bytes.left.empty()) {
      const char part = char(bytes.number(1));
      change->whole |= part == 'O';
      (part == 'N' ? change->row : change->old) = bytes.row();
    }
    if (!change->table || (!change->row.empty() && change->row.size() != change->table->columns.size()) ||
        (!change->old.empty() && change->old.size() != change->table->columns.size()))
      bytes.fine = false;
    // Long values that haven't changed stand only there.
    for (size_t at = 0; bytes.fine && change->whole && at < change->row.size(); ++at)
      if (change->row[at].kind == Cell::unchanged) change->row[at] = change->old[at];
    // With only the key sent, the other columns of the old row come as nulls. They are marked as
    // unchanged, so that nobody takes them for real values.
    for (size_t at = 0; bytes.fine && !change->whole && at < change->old.size(); ++at)
      if (!change->table->columns[at].key) change->old[at] = {Cell::unchanged, ""};
  }
  if (!bytes.fine) {
    broken = true;
    return {};
  }
  return change;
}

}  // namespace kivo::guests::realtime
