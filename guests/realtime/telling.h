// Tells members of a change. What each hears is the row as his own rights show it, never more: by then it may
// say something else than when it was written, and what it said before may have been hidden.
#pragma once

#include "guests/realtime/tables.h"
#include "guests/realtime/wishes.h"

namespace kivo::guests::realtime {

class Telling {
 public:
  // Both must outlive it. The members want to hear of such a change, if their filters fit.
  Telling(const Change& change, const KnownTable& known, const std::vector<MemberPtr>& members);
  Task<> run(Database& database);

 private:
  // What members see who see the same.
  struct View {
    const Rights& rights;
    bool bound;  // by policies, which judge the row by itself
    bool seen;
    Row row;                    // of a deleted one, what it was
    std::optional<Batch> look;  // what has to be asked first
    std::string data = "";      // as it is told
  };

  struct Listener {
    MemberPtr member;
    View& view;
  };

  View& view_of(const Member& member);
  View make_view(const Member& member) const;
  std::optional<Batch> question(const Member& member, const Rights& rights) const;
  Batch question_about_deleted(const Member& member, const Rights& rights) const;
  const std::string* value_for(const Wish& wish, const View& view) const;
  Task<> judge(Database& database);
  void drop_unwanted();
  Task<> look(Database& database);
  void take(View& view, const Rows& answer) const;

  std::string ids_of(const Member& member, const View& view) const;
  std::string data_of(const View& view) const;
  std::string shown(const Row& row, const Rights& rights, bool key_alone) const;

  const Change& change_;
  const KnownTable& known_;
  std::map<std::string, View> views_;
  std::vector<Listener> listeners_;
  Verdicts verdicts_;
};

}  // namespace kivo::guests::realtime
