// Wishes to hear of changes, and their filters, which the database itself compares with values.
#pragma once

#include <map>

#include "guests/lib/database.h"
#include "guests/realtime/hub.h"
#include "guests/realtime/replication.h"

namespace kivo::guests::realtime {

// Why a wish can't be followed, or "". Finds the type of a filter's column.
Task<std::string> check_wish(Database& database, Database& members, Caller caller, Wish& wish);

std::string_view event_of(const Change& change);
bool wants(const Wish& wish, const Change& change);  // whatever its filter says

constexpr size_t most_at_once = 32 << 20;  // bytes that the database is asked about in one go

// Which values fit which filters. Each pair is asked for once, with the rights of somebody who has such a
// filter: the types may be anybody's. All of a role are asked for together. The values have to outlive it.
class Verdicts {
 public:
  void add(const Caller& caller, const Wish& wish, const std::string& value);
  std::vector<Batch> open() const;              // what has to be asked, or the first part of it
  void take(const std::vector<Rows>& answers);  // to that
  bool fits(const Wish& wish, const std::string& value) const;  // false where it isn't known

 private:
  using Verdict = std::optional<std::int64_t>;
  struct Question {  // about one value, for all filters of a kind
    Caller caller;
    bool made_type = false;
    std::string sql;
    const std::string* value;
    std::string filters = "";
    std::vector<Verdict*> verdicts = {};
  };
  static std::string name_of(const Wish& wish, const std::string& value);

  std::map<std::string, Verdict> verdicts_;
  std::map<std::string, Question> questions_;  // which are open
};

}  // namespace kivo::guests::realtime
