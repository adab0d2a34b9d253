#include "guests/realtime/changes.h"

#include <algorithm>
#include <ctime>
#include <deque>

#include "guests/lib/crypto.h"
#include "guests/realtime/telling.h"
#include "guests/realtime/values.h"

namespace kivo::guests::realtime {
namespace {

constexpr char messages[] = "messages";  // and its partitions, in schema realtime
constexpr size_t few = 100;              // entries of postgres_changes, of one address

bool wants(const Member& member, const Change& change) {
  return std::ranges::any_of(member.wishes, [&](const Wish& wish) { return realtime::wants(wish, change); });
}

size_t size_of(const Change& change) { return sizeof change + size_of(change.row) + size_of(change.old); }

}  // namespace

// A row that was written to be sent.
void Follower::pass_on(const Change& change) const {
  if (change.kind != 'I') return;
  std::map<std::string, const Cell*> cells;
  for (size_t at = 0; at < change.row.size(); ++at) cells[change.table->columns[at].name] = &change.row[at];
  auto text = [&](const char* name) {
    const auto cell = cells.find(name);
    return cell == cells.end() || cell->second->kind != Cell::text ? std::string() : cell->second->value;
  };
  if (text("extension") != "broadcast") return;
  const std::string payload = text("payload");
  hub_.broadcast("realtime:" + text("topic"), text("private") == "t",
                 json::object({{"type", "broadcast"},
                               {"event", text("event")},
                               {"payload", json::Source(payload.empty() ? "{}" : payload)}}));
}

Task<> Follower::deliver(Change next) {
  if (next.table->schema == "realtime" && next.table->name.starts_with(messages)) {
    pass_on(next);
    co_return;
  }
  const auto change = std::make_shared<const Change>(std::move(next));
  std::unordered_map<std::string_view, size_t> entries;  // by address
  for (const MemberPtr& member : hub_.listeners()) entries[member->owner.address] += member->wishes.size();
  std::set<std::string> crowds;
  for (const auto& [address, count] : entries) {
    const std::string name(address);
    if ((count > few && entries.size() > 1) || crowds_.contains(name)) crowds.insert(name);
  }
  std::vector<MemberPtr> members;
  for (const MemberPtr& member : hub_.listeners())
    if (wants(*member, *change) && !crowds.contains(member->owner.address)) members.push_back(member);
  for (const std::string& address : crowds) tell_crowd(address, change);
  co_await tell(*change, std::move(members), "");
}

Task<> Follower::tell(const Change& change, std::vector<MemberPtr> members, std::string address) {
  if (members.empty()) co_return;
  const auto known = co_await tables_.learn(change, members);
  if (!known) co_return;
  const Owner lane{address, std::to_string(change.table->id)};
  co_await pace_.turn(lane);
  Telling telling(change, *known, members, address);
  co_await telling.run(members_);
  pace_.told(lane, telling.size(), telling.listeners());
}

void Follower::tell_crowd(const std::string& address, std::shared_ptr<const Change> change) {
  constexpr size_t most_waiting = 64 << 20;
  const auto [crowd, fresh] = crowds_.try_emplace(address);
  Crowd& waiting = crowd->second;
  waiting.size += size_of(*change);
  waiting.changes.push_back(std::move(change));
  if (waiting.size > most_waiting) {
    waiting = {};
    tell_all("error", "So much is listened to from your network that some changes are missing", address);
    tell_all("ok", "Changes are told again", address);
  }
  if (fresh) start(work(address));
}

Task<> Follower::work(std::string address) {
  Crowd& crowd = crowds_[address];
  while (!crowd.changes.empty()) {
    const auto change = std::move(crowd.changes.front());
    crowd.changes.pop_front();
    crowd.size -= size_of(*change);
    std::vector<MemberPtr> members;
    for (const MemberPtr& member : hub_.listeners())
      if (member->owner.address == address && wants(*member, *change)) members.push_back(member);
    co_await tell(*change, std::move(members), address);
  }
  crowds_.erase(address);
}

// Lanes -------------------------------------------------------------------------------------

struct Follower::Lane {
  explicit Lane(size_t& waiting) : waiting(waiting) {}
  ~Lane() { clear(); }

  ChangeReader reader;
  std::string begin;              // the last such message that the reader gets
  std::deque<std::string> texts;  // messages that wait, each behind its size
  size_t read = 0;                // of the first text
  size_t size = 0;                // of all that waits
  size_t& waiting;                // the same of all lanes
  bool busy = false;
  std::int64_t time = 0;  // of what is told now, as the database counts

  void add(std::string_view message) {
    const std::uint32_t length = std::uint32_t(message.size());
    const size_t needed = sizeof length + length;
    if (texts.empty() || texts.back().capacity() - texts.back().size() < needed)
      texts.emplace_back().reserve(std::max<size_t>(1 << 20, needed));
    texts.back().append(reinterpret_cast<const char*>(&length), sizeof length).append(message);
    size += needed;
    waiting += needed;
  }
  std::string next() {  // "" if there is none
    if (!texts.empty() && read == texts[0].size()) {
      texts.pop_front();
      read = 0;
    }
    if (texts.empty()) return "";
    std::uint32_t length;
    texts[0].copy(reinterpret_cast<char*>(&length), sizeof length, read);
    std::string message = texts[0].substr(read + sizeof length, length);
    read += sizeof length + length;
    size -= sizeof length + length;
    waiting -= sizeof length + length;
    return message;
  }
  void clear() {
    texts.clear();
    read = 0;
    waiting -= std::exchange(size, 0);
  }
};

// Who writes very much to one table keeps the listeners of others waiting only for a moment: all is told in
// its order until that takes too long, and then only what concerns the same table. False if the message makes
// no sense.
Task<bool> Follower::sort(std::string_view message, Lanes& lanes) {
  constexpr size_t most_waiting = 128 << 20;
  if (message.size() >= 21 && message[0] == 'B') begin_ = message;
  if (message.size() < 5 || (message[0] != 'R' && !is_change(message[0]))) co_return true;
  std::uint32_t table = 0;
  for (const unsigned char byte : message.substr(1, 4)) table = table << 8 | byte;
  std::shared_ptr<Lane>& place = lanes[table];
  if (!place) place = std::make_shared<Lane>(waiting_);
  const std::shared_ptr<Lane> lane = place;
  auto in_time = [&](const auto& other) {
    constexpr std::int64_t much = 2;
    const auto& one = other.second;
    return one != lane && one->busy && std::time(nullptr) <= unix_seconds(one->time) + much;
  };
  while (busy_ > lane->busy && std::ranges::any_of(lanes, in_time)) co_await worked_.wait(now() + second);
  while (waiting_ > most_waiting) co_await worked_.wait();

  const bool begins = lane->begin != begin_;
  if (begins) lane->begin = begin_;
  if (lane->busy) {
    if (begins) lane->add(begin_);
    lane->add(message);
  } else {
    if (begins) lane->reader.take(begin_);
    if (auto change = lane->reader.take(message)) start(work(lane, std::move(*change)));
  }
  co_return !lane->reader.broken;
}

Task<> Follower::work(std::shared_ptr<Lane> lane, Change change) {
  lane->busy = true;
  ++busy_;
  lane->time = change.time;
  co_await deliver(std::move(change));
  int told = 0;
  for (std::string message; !(message = lane->next()).empty();) {
    auto next = lane->reader.take(message);
    if (!next) continue;
    lane->time = next->time;
    co_await deliver(std::move(*next));
    worked_.raise();
    if (++told % 64 == 0) co_await SpareTime();
  }
  lane->busy = false;
  --busy_;
  worked_.raise();
}

// Following ---------------------------------------------------------------------------------

void Follower::tell_all(std::string_view status, std::string_view message,
                        std::optional<std::string> address) const {
  hub_.each([&](const MemberPtr& member) {
    if (member->counts_on_changes && address.value_or(member->owner.address) == member->owner.address)
      member->tell("system", json::object({{"extension", "postgres_changes"},
                                           {"status", status},
                                           {"message", message},
                                           {"channel", plain_topic(member->topic)}}));
  });
}

// Says how far we are, which the server wants to hear, and ends the session when nobody is left.
Task<> Follower::stay_in_touch(std::shared_ptr<Session> session, std::shared_ptr<bool> over) {
  while (true) {
    co_await sleep_until(now() + 5 * second);
    if (*over) co_return;
    if (!wanted()) {
      ready_ = false;  // for whoever comes from now on
      co_return session->hang_up();
    }
    Writer out;
    out.add("r");
    for (int copy = 0; copy < 3; ++copy) {
      out.add_number(std::uint32_t(position_ >> 32), 4);
      out.add_number(std::uint32_t(position_), 4);
    }
    out.add(std::string(9, '\0'));
    if (!co_await session->copy(out.text) || *over) co_return;
  }
}

Task<bool> Follower::follow(std::shared_ptr<Session> session) {
  const std::string slot = "kivo_realtime_" + random_name().substr(0, 12);
  const Rows made = co_await session->run("CREATE_REPLICATION_SLOT " + slot +
                                          " TEMPORARY LOGICAL pgoutput NOEXPORT_SNAPSHOT");
  if (made.failed())
    co_return std::fprintf(stderr, "changes can't be followed: %s\n", made.message.c_str()), false;
  if (!co_await session->start_copy("START_REPLICATION SLOT " + slot +
                                    " LOGICAL 0/0 (proto_version '1', publication_names"
                                    " 'voveraze_realtime,voveraze_realtime_messages_publication')"))
    co_return std::fprintf(stderr, "changes can't be followed: %s\n", session->failure().c_str()), false;
  position_ = 0;
  ready_ = true;
  tried.raise();
  if (std::exchange(lost_, false)) tell_all("ok", "Changes are told again");
  const auto over = std::make_shared<bool>(false);
  start(stay_in_touch(session, over));
  Lanes lanes;
  while (const auto data = co_await session->copied()) {
    std::string_view rest = *data;
    if (rest.size() < 17) continue;
    std::uint64_t end = 0;
    const size_t at = rest[0] == 'w' ? 9 : 1;  // an order to report at once is met soon enough
    for (const unsigned char byte : rest.substr(at, 8)) end = end << 8 | byte;
    if (rest[0] == 'w' && rest.size() >= 25 && !co_await sort(rest.substr(25), lanes)) break;
    position_ = std::max(position_, end);
  }
  for (const auto& [table, lane] : lanes) lane->clear();
  *over = true;
  co_return true;
}

Task<> Follower::begin() {
  constexpr Time patience = 5 * second;  // clients have no more than ten
  ++awaited_;
  hub_.changed.raise();
  for (const Time until = now() + patience; !ready_ && soon_;)
    if (!co_await tried.wait(until)) soon_ = false;  // others needn't wait as long
  --awaited_;
}

Task<> Follower::run() {
  while (true) {
    while (!wanted()) {
      lost_ = false;
      soon_ = true;
      co_await hub_.changed.wait();
    }
    Login login = login_;
    login.settings.push_back({"replication", "database"});
    const auto session = std::make_shared<Session>(login);
    soon_ = co_await session->open() && co_await follow(session);
    if (!soon_) tried.raise();
    if (ready_ && !hub_.empty()) tell_all("error", "The database was away: some changes may be missing");
    lost_ |= ready_;
    ready_ = false;
    tables_.forget();
    if (wanted()) co_await sleep_until(now() + second);
  }
}

}  // namespace kivo::guests::realtime
