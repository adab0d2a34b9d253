#include "clerk/deputy.h"

#include "common/crypto.h"
#include "common/scram.h"
#include "common/sql.h"

namespace kivo::clerk {
namespace {

constexpr const char* mark = "kivo_deputy_";

// Those that a crash has left behind go, too.
std::string removal(const std::string& condition) {
  return "set local search_path = pg_catalog; do $kivo$ declare old name; begin "
         "for old in select rolname from pg_roles where " +
         condition +
         " loop begin execute format('drop owned by %I', old); execute format('drop role %I', old); "
         "exception when others then null; end; end loop; end $kivo$";
}

}  // namespace

std::string Deputy::new_name() { return mark + crypto::to_hex(crypto::random_bytes(8)); }

Task<Account> Deputy::make(Session& owner, Account account, std::string name, std::string role) {
  account.user = std::move(name);
  account.password = crypto::to_hex(crypto::random_bytes(16));
  const std::string deputy = sql::name(account.user);
  co_await owner.execute(removal("starts_with(rolname, " + sql::literal(mark) +
                                 ") and rolvaliduntil < now() - interval '10 minutes'"));
  co_await owner.execute("create role " + deputy + " login password " +
                         sql::literal(scram::verifier(account.password, crypto::random_bytes(16))) +
                         "; do $kivo$ begin execute pg_catalog.format('alter role " + deputy +
                         " valid until %L', pg_catalog.now() + interval '1 minute'); end $kivo$; grant " +
                         sql::name(role) + " to " + deputy + " with inherit true, set true");
  co_return account;
}

Task<> Deputy::remove(Account owner, std::string name) {
  const auto session = co_await Session::open(std::move(owner));
  co_await session->execute(removal("rolname = " + sql::literal(name)));
}

}  // namespace kivo::clerk
