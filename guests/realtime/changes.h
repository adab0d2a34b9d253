// Tells members of the changes that they want to hear of, as the database tells them. It is followed only
// while somebody is there, so that it can sleep otherwise, and through a slot that ends with its session: one
// that lasts would keep everything that nobody reads.
#pragma once

#include <deque>

#include "guests/realtime/pace.h"
#include "guests/realtime/rights.h"
#include "guests/realtime/tables.h"

namespace kivo::guests::realtime {

class Follower {
 public:
  // `members` is asked with their rights.
  Follower(Login login, Database& database, Database& members, Hub& hub)
      : login_(std::move(login)), members_(members), hub_(hub), tables_(database) {}
  Task<> run();  // for ever

  bool ready() const { return ready_; }
  Signal tried;  // to follow, with success or without

  // For somebody who is about to join: waits until all that is written from then on will reach him. Gives up
  // where that fails, or takes long because something else is still being written.
  Task<> begin();

 private:
  struct Lane;  // what the database tells of one table
  using Lanes = std::map<std::uint32_t, std::shared_ptr<Lane>>;

  Task<bool> follow(std::shared_ptr<Session> session);  // until it ends; false if it couldn't begin
  Task<bool> sort(std::string_view message, Lanes& lanes);
  Task<> work(std::shared_ptr<Lane> lane, Change change);
  Task<> stay_in_touch(std::shared_ptr<Session> session, std::shared_ptr<bool> over);
  Task<> deliver(Change change);
  Task<> tell(const Change& change, std::vector<MemberPtr> members, std::string address);

  // From some addresses very many listen, or one who costs as much. They hear of all changes in a lane of
  // their own, so that nobody else waits for them.
  struct Crowd {
    std::deque<std::shared_ptr<const Change>> changes = {};
    size_t size = 0;
  };
  void tell_crowd(const std::string& address, std::shared_ptr<const Change> change);
  Task<> work(std::string address);
  void pass_on(const Change& change) const;
  void tell_all(std::string_view status, std::string_view message,
                std::optional<std::string> address = {}) const;
  bool wanted() const { return awaited_ || !hub_.empty(); }

  const Login login_;
  Database& members_;
  Hub& hub_;
  int awaited_ = 0;  // by so many who are about to join
  bool ready_ = false;
  bool soon_ = true;            // it will be, as far as anybody knows
  bool lost_ = false;           // and whoever counted on them knows it
  std::uint64_t position_ = 0;  // in the database's log
  std::string begin_;           // the message with which the current transaction began
  int busy_ = 0;                // lanes
  size_t waiting_ = 0;          // bytes in them
  Signal worked_;
  Tables tables_;
  Pace pace_;                            // by address of a crowd, and by table
  std::map<std::string, Crowd> crowds_;  // which still have to hear of something, by address
};

}  // namespace kivo::guests::realtime
