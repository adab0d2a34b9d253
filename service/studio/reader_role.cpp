/*
 * Gives read-only texts an account whose role is checked, and repaired if need be, before each
 * use. prepare() derives the password from the owner's, gets a verifier for it, and runs the
 * upkeep script in the owner's session. The script returns early when the role already has the
 * right form.
 */
#include "service/studio/reader_role.h"

#include "common/crypto.h"
#include "common/sql.h"

namespace kivo::studio {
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

// The search goes on behind what was put in, so a replacement that contains the mark can't make it
// loop.
void replace_all(std::string& text, std::string_view mark, std::string_view with) {
  for (std::size_t at = 0; (at = text.find(mark, at)) != text.npos; at += with.size())
    text.replace(at, mark.size(), with);
}

}  // namespace

Task<DatabaseAccount> ReaderRole::prepare(DatabaseSession& owner, DatabaseAccount account) {
  // The same port and owner's password give the same result each time, so it needs no storing.
  account.password = crypto::to_hex(
      crypto::sha256("kivo desktop reader access:" + std::to_string(account.port) + ":" + account.password));
  account.user = name;
  std::string verifier;
  {
    // The lock ends with this block, before the wait for the server.
    Lock lock(mutex_);
    std::string& kept = verifiers_[account.password];
    // The script compares the role's stored verifier with this text: another one for the same
    // password would have the role altered again.
    if (kept.empty()) kept = owner.password_verifier(name, account.password);
    verifier = kept;
  }
  std::string text(upkeep);
  replace_all(text, "$role", name);
  replace_all(text, "$password", sql::literal(verifier));
  co_await owner.execute(text);
  co_return account;
}

}  // namespace kivo::studio
