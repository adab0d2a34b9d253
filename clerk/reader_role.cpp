#include "clerk/reader_role.h"

#include "common/crypto.h"
#include "common/scram.h"
#include "common/sql.h"

namespace kivo::clerk {
namespace {

// $role is its name, $password what the server keeps of its password.
constexpr std::string_view upkeep = R"(
set local search_path = pg_catalog;
do $kivo$
declare
  given record;
begin
  if exists (select from pg_authid where rolname = '$role' and rolpassword = $password
             and rolcanlogin and rolinherit and rolbypassrls and not rolsuper and not rolcreatedb
             and not rolcreaterole and not rolreplication and rolconnlimit = -1
             and rolvaliduntil is not distinct from 'infinity')
     and (select array_agg(roleid::regrole::text) from pg_auth_members
          where member = to_regrole('$role')) = array['pg_read_all_data'] then
    return;
  end if;
  perform pg_advisory_xact_lock(675820106);
  if not exists (select from pg_roles where rolname = '$role') then
    create role $role;
  end if;
  alter role $role login nosuperuser nocreatedb nocreaterole inherit noreplication bypassrls
    connection limit -1 valid until 'infinity' password $password;
  for given in select roleid::regrole as role from pg_auth_members
               where member = to_regrole('$role') loop
    execute format('revoke %s from $role cascade', given.role);
  end loop;
  grant pg_read_all_data to $role with inherit true, set false;
end $kivo$)";

void replace_all(std::string& text, std::string_view mark, std::string_view with) {
  for (std::size_t at = 0; (at = text.find(mark, at)) != text.npos; at += with.size())
    text.replace(at, mark.size(), with);
}

}  // namespace

Task<Account> ReaderRole::prepare(Session& owner, Account account) {
  account.password = crypto::to_hex(
      crypto::sha256("kivo desktop reader access:" + std::to_string(account.port) + ":" + account.password));
  account.user = name;
  // The salt is always the same, so that the role needs no change while the password is.
  static std::map<std::string, std::string> verifiers;  // by password
  std::string& verifier = verifiers[account.password];
  if (verifier.empty())
    verifier = scram::verifier(account.password, crypto::hmac_sha256(account.password, "salt").substr(0, 16));
  std::string text(upkeep);
  replace_all(text, "$role", name);
  replace_all(text, "$password", sql::literal(verifier));
  co_await owner.execute(text);
  co_return account;
}

}  // namespace kivo::clerk
