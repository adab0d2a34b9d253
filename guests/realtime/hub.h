// Who is where: clients, the topics that they have joined, and who shows himself there.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <unordered_map>
#include <vector>

#include "guests/lib/token.h"
#include "guests/lib/websocket.h"
#include "guests/realtime/message.h"
#include "guests/realtime/pace.h"

namespace kivo::guests::realtime {

// A wish to hear of changes: of which kind, in which tables, and of which rows.
struct Wish {
  std::int64_t id = 0;
  std::string event, schema, table;                      // "*", or "INSERT"; the table may be empty: all
  std::string column, operation, value, type;            // of a filter; the column may be empty: none
  bool made_type = false;                                // somebody's own, whose comparisons may do anything
  std::optional<std::vector<std::int64_t>> wanted = {};  // in place of the value: hashes of what it may be
};

// What somebody may do in a topic: hear and say messages, see who shows himself there and show himself.
struct Permission {
  bool hears = false, speaks = false, sees = false, shows = false;
};

// A client in a topic. Once it has left, it has no socket.
struct Member {
  WebSocket* socket = nullptr;
  Owner owner;  // of the connection
  bool as_array = false;
  std::string topic, join;  // as the client writes them
  Caller caller;
  std::int64_t end = 0;  // of its token, in seconds; 0: none
  bool closed_topic = false, hears_itself = false, wants_answers = false;
  std::string key;                     // under which it shows itself
  std::string shown, shown_reference;  // what it shows; JSON
  size_t size = 0;                     // of what is remembered of it besides
  std::vector<Wish> wishes;
  bool counts_on_changes = false;  // for it has been told that they are followed

  // In private topics, what the policies allow. That holds for a minute, within which they are asked anew.
  // Where the database can't be asked for as long, nobody knows, and nothing is allowed until it can.
  Permission allowed;
  Time known_until = 0;
  bool waits = false;  // for that, and has been told so
  void allow(const Permission& permission, Time asked) {
    allowed = permission;
    known_until = closed_topic ? asked + minute : never;
  }
  Permission may() const { return now() < known_until ? allowed : Permission(); }

  size_t shown_size() const { return shown.empty() ? 0 : key.size() + shown.size(); }

  void tell(std::string event, std::string payload) const;

  // What others are told, too, between parts of its own.
  void tell(std::string event, const SharedTextPtr& payload, std::string_view begin = "",
            std::string_view end = "") const;
};
using MemberPtr = std::shared_ptr<Member>;

class Hub {
 public:
  void join(const MemberPtr& member);
  void leave(const MemberPtr& member);  // tells the others, if it showed itself

  // To everyone in a topic but `self`; gives their number. Those who joined it as a private one are others
  // than those who didn't.
  size_t broadcast(const std::string& topic, bool closed, std::string payload, const Member* self = nullptr);

  // Shows a JSON object, or "" no longer; likewise. When a topic shows too much in all, whoever shows the
  // most there isn't shown any longer.
  size_t show(const MemberPtr& member, std::string what);
  std::string everyone(const Member& member) const;  // who shows himself where it is

  bool empty() const { return topics_.empty(); }
  const std::set<MemberPtr>& listeners() const { return listeners_; }  // who want to hear of changes
  template <class F>
  void each(F&& call) const {  // which may let members leave
    std::vector<MemberPtr> all;
    for (const auto& [name, topic] : topics_)
      all.insert(all.end(), topic.members.begin(), topic.members.end());
    for (const MemberPtr& member : all)
      if (member->socket) call(member);
  }

  Signal changed;  // when the first has come

 private:
  static std::string place(const std::string& topic, bool closed) {
    return (closed ? "private " : "public ") + topic;
  }
  struct Topic {
    std::vector<MemberPtr> members;
    size_t shown = 0;                          // bytes: each who comes is told all of it
    std::map<MemberPtr, std::string> changed;  // who shows something new, and what others know he did before
    bool telling = false;                      // what has changed, or waits for its turn
  };
  Task<> tell_shown(std::string place);
  void hide_most(const Topic& topic);
  std::unordered_map<std::string, Topic> topics_;
  std::set<MemberPtr> listeners_;
  Pace pace_;  // by topic
};

}  // namespace kivo::guests::realtime
