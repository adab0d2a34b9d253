/*
 * Gathers what must be known of a table before a change to it can be told. `read` gets its types,
 * key and order of columns from the catalog, and `learn` adds what each member's role may see.
 * Both are kept by table id and asked anew only when the change shows that they may be outdated. A
 * later change can thus wait on several queries, while the next one of the same transaction may
 * need none.
 */
#include "guests/realtime/tables.h"

#include <algorithm>

#include "guests/lib/text.h"
#include "guests/realtime/rights.h"

namespace kivo::guests::realtime {

bool KnownTable::is_key(size_t column) const { return std::ranges::find(key, column) != key.end(); }

Task<std::shared_ptr<KnownTable>> Tables::read(std::shared_ptr<const Table> table) {
  const Rows rows = co_await database_.look_up(
      "select a.attname, t.typname, coalesce(a.attnum = any (i.indkey), false), c.relrowsecurity"
      " from pg_class c join pg_attribute a on a.attrelid = c.oid join pg_type t on t.oid = a.atttypid"
      " left join pg_index i on i.indrelid = c.oid and i.indisprimary"
      " where c.oid = $1 and a.attnum > 0 and not a.attisdropped order by a.attnum",
      {table->id});
  if (rows.failed() || !rows.count()) co_return nullptr;
  auto known = std::make_shared<KnownTable>();
  known->table = table;
  known->types.resize(table->columns.size());
  known->has_policies = rows.text(0, 3) == "t";
  for (size_t row = 0; row < rows.count(); ++row) {
    // Columns are matched by name, since those told can be fewer than the database has. If it has
    // a, b and c but only a and c are told, `order` becomes 0, untold, 1.
    const size_t at =
        size_t(std::ranges::find(table->columns, rows.text(row), &Column::name) - table->columns.begin());
    known->order.push_back(at < table->columns.size() ? at : KnownTable::untold);
    if (at == table->columns.size()) continue;
    known->types[at] = rows.text(row, 1);
    if (rows.text(row, 2) == "t") known->key.push_back(at);
  }
  co_return known;
}

Task<std::shared_ptr<const KnownTable>> Tables::learn(const Change& change,
                                                      const std::vector<MemberPtr>& members) {
  const std::shared_ptr<const Table> table = change.table;
  // Holding a share keeps this alive if `forget` clears the map during one of the waits below. If
  // `read` fails, the entry stays null or outdated, so the next change tries again.
  std::shared_ptr<KnownTable> known = known_[table->id];
  if (!known || known->table != table) {  // another one is told when something has changed about it
    known = co_await read(table);
    if (!known) co_return nullptr;
    known_[table->id] = known;
  }
  // What a role may do can change without the table: by its membership in another one, say.
  for (const MemberPtr& member : members) {
    const std::string role = member->caller.role;
    const auto before = known->roles.find(role);
    // Rights looked up when 105 was the oldest transaction still running hold for a change of 103,
    // but not for one of 105 or 107, unless they were looked up for that very one.
    if (before != known->roles.end() && before->second.holds_for(change.transaction)) continue;
    std::vector<Batch> questions(2);
    // With nothing but pg_catalog in the path, PostgreSQL writes other functions with their
    // schema, as in auth.uid(), which the patterns below rely on.
    for (Batch& question : questions) question.set("search_path", "pg_catalog");
    questions[0].add("select exists(select from pg_locks where transactionid = $1)", {change.transaction});
    // One row comes for each column that the role may read, or a single one with a null name if
    // there are none, so the policies are known either way. A policy is plain if no call or
    // subquery is left once the known ones are cut out: (owner = ( SELECT auth.uid() AS uid))
    // first becomes (owner = auth.uid()), then (owner = ), and passes. With is_member(id) a call
    // remains. Dependence on types other than enums also rules it out.
    questions[1].add(
        "select " + std::string(unbound) +
            ", a.attname, policies, pg_snapshot_xmin(pg_current_snapshot()),"
            "   regexp_replace(policies, '(auth\\.(uid|role|email|jwt)|now)\\(\\)|(COALESCE|lower)\\(', '', 'g')"
            "     !~ '[\\w\"]\\(|SELECT|CURRENT_|SESSION_|\\mUSER\\M' and not exists(select from pg_policy p"
            "     join pg_depend d on d.classid = 'pg_policy'::regclass and d.objid = p.oid"
            "     join pg_type t on d.refclassid = 'pg_type'::regclass and d.refobjid = t.oid"
            "     where polrelid = c.oid and typtype <> 'e')"
            " from pg_roles r join pg_class c on c.oid = $2 cross join lateral (select regexp_replace(" +
            policies_for('r', "polqual") +
            ", '\\( SELECT (auth\\.(uid|role|email|jwt)\\(\\)) AS \\2\\)', '\\1', 'g')) known(policies)"
            " left join pg_attribute a on a.attrelid = c.oid and a.attnum > 0 and not a.attisdropped"
            "   and has_column_privilege(r.oid, c.oid, a.attnum, 'select')"
            "   and has_schema_privilege(r.oid, c.relnamespace, 'usage')"
            " where r.rolname = $1",
        {role, table->id});
    // We may hear of a commit a moment before others see what it did: then all is asked again.
    std::vector<Rows> answers;
    // The transaction holds a lock on its own id until it has ended for others, too. After ten
    // seconds the last answers are taken as they are.
    for (const Time until = now() + 10 * second;; co_await sleep_until(now() + 1)) {
      answers = co_await database_.run_each(questions);
      if (answers[0].text(0) != "t" || now() >= until) break;
    }
    const Rows& rows = answers[1];
    // Nothing is told then, but the rights of roles already asked in this loop stay in `known`.
    if (rows.failed()) co_return nullptr;
    Rights rights{.transaction = change.transaction,
                  .oldest = std::int64_t(whole_number(rows.text(0, 3)).value_or(0))};
    rights.may_read.resize(table->columns.size());
    // The first three values repeat in every row, so it doesn't matter which one sets them. A role
    // that doesn't exist gives no rows and keeps the defaults: it may read no column.
    for (size_t row = 0; row < rows.count(); ++row) {
      rights.sees_all = rows.text(row) == "t";
      rights.policies = rows.text(row, 2);
      rights.plain = rows.text(row, 4) == "t";
      for (size_t at = 0; at < table->columns.size(); ++at)
        if (rows.text(row, 1) == table->columns[at].name) rights.may_read[at] = true;
    }
    known->roles[role] = std::move(rights);
  }
  co_return std::make_shared<const KnownTable>(*known);  // which stays as it is while others ask anew
}

}  // namespace kivo::guests::realtime
