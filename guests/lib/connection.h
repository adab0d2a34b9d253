// A session that serves many callers, each as if it were new. For database.cpp, which keeps several.
#pragma once

#include <deque>
#include <span>

#include "guests/lib/database.h"

namespace kivo::guests {

class Connection : public std::enable_shared_from_this<Connection> {
 public:
  explicit Connection(const Database::Options& options);

  Task<bool> open();  // false if it can't be; failure() tells why
  const std::string& failure() const { return session_.failure(); }
  bool alive() const { return !lost_; }
  void hang_up() { session_.hang_up(); }

  // Which part of a transaction is asked for. Behind its end the session becomes as new.
  enum class Part { whole, beginning, end };
  Task<std::vector<Rows>> run(const Batch& batch, Part part = Part::whole, bool again = true);

  // Each is a transaction of its own, of which nothing stays. Gives the last rows of each: one that fails
  // takes no other with it.
  Task<std::vector<Rows>> run_each(std::span<const Batch> batches, const Presence* client, bool again = true);

  // Waits until nothing is left of who has had the session. False if it can't serve anybody else.
  Task<bool> be_new();

  Time since = 0;              // unused
  std::string address;         // for which it works
  Speed speed = Speed::quick;  // of what it does

 private:
  // What the server does together: a batch, with what stands around it. Where it fails, the server goes on
  // with the next.
  struct Exchange {
    Exchange(const Batch& batch, size_t undoing, bool first = true, bool last = true);
    const Batch& batch;
    const size_t undoing;    // statements that take away all that it could have left; 0: it stays,
    const bool first, last;  // and which the next one begins with, if there is one
    const size_t begin;      // of the batch's own results
    std::vector<Rows> results;
    Reader reader{results};
    std::vector<std::string> prepared;  // what the server is asked to prepare, in this order
    size_t done = 0;                    // of these
    bool knew = false;                  // some was prepared earlier
    bool ended = false;
  };

  void write(Exchange& exchange, std::string& messages);
  int write(const Batch::Statement& statement, Exchange& exchange, Writer& out, bool plan_anew = false);
  void say(const std::string& sql, std::string& messages);
  Task<> renew(bool open);
  Task<bool> wait_for(const Exchange& exchange, const Presence* client);
  bool is_outdated(const Exchange& exchange) const;
  std::vector<Rows> results_of(Exchange& exchange);
  void forget();
  void lose();

  static Task<> listen(std::shared_ptr<Connection> self);
  void take(const Message& message);

  Session session_;
  const Time limit_;
  std::string renewal_;
  size_t undoing_ = 1;  // statements
  const std::function<void()> notified_;
  struct Prepared {
    int number = 0, runs = 0;
  };
  std::unordered_map<std::string, Prepared> prepared_;  // by SQL
  std::vector<int> outdated_;                           // numbers that the server is to forget
  size_t prepared_size_ = 0;                            // of their texts
  int last_ = 0;
  std::deque<Exchange*> asked_;  // not answered yet, in this order; null for a renewal
  Signal changed_;
  bool lost_ = false, reported_ = false;
};

}  // namespace kivo::guests
