#include "clerk/rows.h"

#include <algorithm>
#include <map>

#include "clerk/values.h"
#include "common/error.h"

namespace kivo::clerk {
namespace {

// Reads a message piece by piece.
class Reader {
 public:
  explicit Reader(std::string_view bytes) : rest_(bytes) {}

  std::string_view bytes(std::size_t count) {
    if (count > rest_.size()) throw Error("The database's answer makes no sense");
    const std::string_view taken = rest_.substr(0, count);
    rest_.remove_prefix(count);
    return taken;
  }

  std::uint32_t number(std::size_t size) {
    std::uint32_t value = 0;
    for (const unsigned char byte : bytes(size)) value = value << 8 | byte;
    return value;
  }

  std::string_view text() {
    const std::string_view taken = bytes(rest_.find('\0') + 1);
    if (taken.empty()) throw Error("The database's answer makes no sense");
    return taken.substr(0, taken.size() - 1);
  }

 private:
  std::string_view rest_;
};

constexpr std::uint32_t null = 0xFFFFFFFF;  // as the length of a value
constexpr std::string_view absent;          // whose data() is null, which no value has

}  // namespace

void Rows::describe(std::string_view columns) {
  Reader reader(columns);
  columns_.clear();
  members_.clear();
  repeated_.clear();
  std::map<std::string_view, std::size_t> last;  // column of each name
  const std::size_t count = reader.number(2);
  for (std::size_t i = 0; i < count; i++) {
    const std::string_view name = reader.text();
    reader.bytes(6);  // where the column comes from
    std::string written;
    append_text(written, name);
    columns_.push_back({reader.number(4), written + ':'});
    reader.bytes(8);  // its size, modifier and format
    if (!last.insert_or_assign(name, i).second) repeated_.emplace(name);
  }
  for (const auto& [name, column] : last) members_.push_back(column);
  std::sort(members_.begin(), members_.end());
  current_.clear();
}

void Rows::add(std::string_view row) {
  Reader reader(row);
  if (reader.number(2) != columns_.size()) throw Error("The database's answer makes no sense");
  values_.clear();
  for (std::size_t i = 0; i < columns_.size(); i++) {
    const std::uint32_t size = reader.number(4);
    values_.push_back(size == null ? absent : reader.bytes(size));
  }

  current_ += current_.empty() ? '[' : ',';
  const std::size_t start = current_.size();
  current_ += '{';
  for (const std::size_t column : members_) {
    if (current_.size() > start + 1) current_ += ',';
    current_ += columns_[column].name;
    if (values_[column].data())
      append_value(current_, columns_[column].type, values_[column]);
    else
      current_ += "null";
  }
  current_ += '}';
  total_ += current_.size() - start + 1;
  if (total_ > largest) throw Error("result limit", "too_large");
}

void Rows::complete() {
  if (current_.empty()) return;
  result_ = std::move(current_);
  hidden_ = repeated_;
  current_.clear();
}

std::string Rows::take() { return result_.empty() ? "[]" : std::move(result_) + ']'; }

}  // namespace kivo::clerk
