// Tells members of the changes that they want to hear of, as the database tells them. It is followed only
// while somebody is there, so that it can sleep otherwise, and through a slot that ends with its session: one
// that lasts would keep everything that nobody reads.
#pragma once

#include "guests/realtime/replication.h"
#include "guests/realtime/rights.h"

namespace kivo::guests::realtime {

// Why a wish can't be followed, or "". Finds the type of a filter's column.
Task<std::string> check_wish(Database& database, Caller caller, Wish& wish);

class Follower {
 public:
  Follower(Login login, Database& database, Hub& hub)
      : login_(std::move(login)), database_(database), hub_(hub) {}
  Task<> run();  // for ever

  bool ready() const { return ready_; }
  Signal became_ready;

 private:
  struct Rights;
  struct Known;
  Task<> follow(std::shared_ptr<Session> session);
  Task<> stay_in_touch(std::shared_ptr<Session> session, std::shared_ptr<bool> over);
  Task<> deliver(Change change);
  void pass_on(const Change& change) const;
  Task<bool> learn(const Change& change, const std::vector<MemberPtr>& members);
  void tell_all(std::string_view status, std::string_view message) const;

  const Login login_;
  Database& database_;
  Hub& hub_;
  bool ready_ = false;
  std::uint64_t position_ = 0;  // in the database's log
  std::map<std::uint32_t, std::shared_ptr<Known>> known_;
};

}  // namespace kivo::guests::realtime
