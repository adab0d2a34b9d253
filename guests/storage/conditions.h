// "Only if it's still the file that I know": what requests want to be true of the object that they read or
// change (If-Match and its kin, as HTTP has them).
#pragma once

#include "guests/lib/http_parse.h"

namespace kivo::guests::storage {

struct Conditions {
  std::string match, none_match;                     // tags, or * for any; "" if there is none
  std::optional<std::int64_t> unmodified, modified;  // since then, in seconds

  explicit operator bool() const { return !match.empty() || !none_match.empty() || unmodified || modified; }

  // 0 if they hold for an object. 412 if it isn't the one that was meant, 304 if it's the one that was to be
  // excepted: who only reads has it already.
  int judge(std::string_view tag, std::string_view date) const;
  bool hold_for_none() const { return match.empty(); }  // where there is no object
};

// From the headers "if-match" and so on, whose names may have more in front. None if one can't be understood.
std::optional<Conditions> read_conditions(const Headers& headers, const std::string& before = "");

}  // namespace kivo::guests::storage
