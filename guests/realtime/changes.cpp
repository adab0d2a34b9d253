#include "guests/realtime/changes.h"

#include <algorithm>
#include <ctime>

#include "guests/lib/crypto.h"
#include "guests/realtime/telling.h"

namespace kivo::guests::realtime {
namespace {

constexpr char messages[] = "messages";  // and its partitions, in schema realtime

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

Task<> Follower::deliver(Change change) {
  const Table& table = *change.table;
  if (table.schema == "realtime" && table.name.starts_with(messages)) {
    pass_on(change);
    co_return;
  }
  std::vector<MemberPtr> members;
  hub_.each([&](const MemberPtr& member) {
    if (std::ranges::any_of(member->wishes, [&](const Wish& wish) { return wants(wish, change); }))
      members.push_back(member);
  });
  if (members.empty()) co_return;
  const auto known = co_await tables_.learn(change.table, members);
  if (!known) co_return;
  Telling telling(change, *known, members);
  co_await telling.run(members_);
}

// Following ---------------------------------------------------------------------------------

void Follower::tell_all(std::string_view status, std::string_view message) const {
  hub_.each([&](const MemberPtr& member) {
    if (!member->wishes.empty())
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
    if (hub_.empty()) co_return session->hang_up();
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

Task<> Follower::follow(std::shared_ptr<Session> session) {
  const std::string slot = "kivo_realtime_" + random_name().substr(0, 12);
  const Rows made = co_await session->run("CREATE_REPLICATION_SLOT " + slot +
                                          " TEMPORARY LOGICAL pgoutput NOEXPORT_SNAPSHOT");
  if (made.failed())
    co_return std::fprintf(stderr, "changes can't be followed: %s\n", made.message.c_str()), void();
  if (!co_await session->start_copy("START_REPLICATION SLOT " + slot +
                                    " LOGICAL 0/0 (proto_version '1', publication_names"
                                    " 'voveraze_realtime,voveraze_realtime_messages_publication')"))
    co_return std::fprintf(stderr, "changes can't be followed: %s\n", session->failure().c_str()), void();
  position_ = 0;
  ready_ = true;
  became_ready.raise();
  const auto over = std::make_shared<bool>(false);
  start(stay_in_touch(session, over));
  ChangeReader reader;
  while (const auto data = co_await session->copied()) {
    std::string_view rest = *data;
    if (rest.size() < 17) continue;
    std::uint64_t end = 0;
    const size_t at = rest[0] == 'w' ? 9 : 1;  // an order to report at once is met soon enough
    for (const unsigned char byte : rest.substr(at, 8)) end = end << 8 | byte;
    if (rest[0] == 'w' && rest.size() >= 25) {
      if (auto change = reader.take(rest.substr(25))) co_await deliver(std::move(*change));
      if (reader.broken) break;
    }
    position_ = std::max(position_, end);
  }
  *over = true;
}

Task<> Follower::run() {
  bool lost = false;
  while (true) {
    while (hub_.empty()) {
      lost = false;
      co_await hub_.changed.wait();
    }
    Login login = login_;
    login.settings.push_back({"replication", "database"});
    const auto session = std::make_shared<Session>(login);
    if (co_await session->open()) {
      if (lost) tell_all("ok", "Changes are told again");
      lost = false;
      co_await follow(session);
    }
    if (ready_ && !hub_.empty()) tell_all("error", "The database was away: some changes may be missing");
    lost |= ready_;
    ready_ = false;
    tables_.forget();
    if (!hub_.empty()) co_await sleep_until(now() + second);
  }
}

}  // namespace kivo::guests::realtime
