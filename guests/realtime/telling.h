// Tells members of a change. What each hears is the row as his own rights show it, never more: by then it may
// say something else than when it was written, and what it said before may have been hidden.
#pragma once

#include <deque>
#include <set>

#include "guests/realtime/tables.h"
#include "guests/realtime/wishes.h"

namespace kivo::guests::realtime {

class Telling {
 public:
  // The first two must outlive it. The members want to hear of such a change, if their filters fit. Where all
  // of them come from one address, its turns with the database are taken.
  Telling(const Change& change, const KnownTable& known, const std::vector<MemberPtr>& members,
          const std::string& address = "");
  Task<> run(Database& database);

  // To how many it was told, and how much to each.
  size_t listeners() const { return told_; }
  size_t size() const { return size_; }

 private:
  // A row as it is seen by all with the same rights, if the policies show it to them.
  struct Sight {
    Row row;                  // of a deleted one, what it was
    SharedTextPtr data = {};  // as it is told
  };

  // What members see who have the same claims, where these count.
  struct View {
    const Caller caller;  // one of them, who may become another meanwhile
    const Rights& rights;
    bool bound;  // by policies, which judge the row by itself
    bool seen;
    Sight* sight;
    bool look = false;  // has to be asked for first
  };

  struct Listener {
    MemberPtr member;
    View& view;
  };

  View& view_of(const Member& member);
  View make_view(const Member& member);
  Sight* sight_of(const Rights& rights, Row row);
  bool counts(size_t column, const Rights& rights) const;
  std::string columns(const Rights& rights) const;
  std::string place(const Rights& rights, std::vector<Value>& values) const;
  Batch question(const View& view) const;
  Batch question_for_all(const Rights& rights, const std::string& claims) const;
  const std::string* value_for(const Wish& wish, const View& view) const;
  Task<> judge(Database& database);
  void drop_unwanted();
  Task<> look_together(Database& database);
  Task<> look(Database& database);
  void take(View& view, const Rows& answer, size_t first = 0);

  std::string ids_of(const Member& member, const View& view) const;
  std::string data_of(const View& view) const;
  std::string shown(const Row& row, const Rights& rights, bool key_alone) const;

  const Change& change_;
  const KnownTable& known_;
  const Caller whose_;
  std::map<std::string, View> views_;
  std::deque<Sight> sights_;
  std::map<const Rights*, Sight*> latest_;  // of these
  std::set<size_t> left_out_;               // columns
  std::vector<Listener> listeners_;
  Verdicts verdicts_;
  size_t told_ = 0, size_ = 0;
};

}  // namespace kivo::guests::realtime
