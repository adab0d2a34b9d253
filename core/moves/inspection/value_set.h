// The values of a list that a database has given, to look up others in. It may be very long.
#pragma once

#include <set>

#include "common/json.h"

namespace kivo::moves {

class ValueSet {
 public:
  explicit ValueSet(const Json& list) {  // which must outlast this
    for (const Json& value : list) values_.insert(&value);
  }
  bool contains(const Json& value) const { return values_.contains(&value); }

 private:
  struct Less {
    bool operator()(const Json* one, const Json* other) const { return *one < *other; }
  };
  std::set<const Json*, Less> values_;
};

}  // namespace kivo::moves
