// What is to be known of a table before its changes can be told.
#pragma once

#include "guests/lib/database.h"
#include "guests/realtime/hub.h"
#include "guests/realtime/replication.h"

namespace kivo::guests::realtime {

struct Rights {
  bool sees_all = false;         // no policies hold for the role
  std::vector<bool> may_read{};  // by column
  std::string policies{};        // which rows it sees, as a condition
  bool plain = false;            // which goes by nothing but the row and who sees it

  // Whether they were looked up behind that transaction, which may have changed them.
  bool holds_for(std::int64_t one) const { return one == transaction || std::int32_t(oldest - one) > 0; }
  std::int64_t transaction = 0, oldest = 0;  // for which they were looked up, and that still ran then
};

struct KnownTable {
  std::shared_ptr<const Table> table;
  std::vector<std::string> types;
  std::vector<size_t> key;
  std::vector<size_t> order;  // of the columns as the database has them; those that aren't told are `untold`
  bool has_policies = false;
  std::map<std::string, Rights> roles;

  static constexpr size_t untold = size_t(-1);
  bool is_key(size_t column) const;
};

class Tables {
 public:
  explicit Tables(Database& database) : database_(database) {}

  // With the rights of all these members' roles behind the change, which others see by then, too. None if the
  // table is gone, or the database can't be asked.
  Task<std::shared_ptr<const KnownTable>> learn(const Change& change, const std::vector<MemberPtr>& members);
  void forget() { known_.clear(); }

 private:
  Task<std::shared_ptr<KnownTable>> read(std::shared_ptr<const Table> table);

  Database& database_;
  std::map<std::uint32_t, std::shared_ptr<KnownTable>> known_;
};

}  // namespace kivo::guests::realtime
