/*
 * Holds the SELECTs over PostgreSQL's system catalogues that catalogue.cpp completes and wraps.
 * The outer SQL filters by their output names, so renaming a column such as schema or name breaks
 * the filters built around it. The marks that start with "$" aren't SQL until they are replaced.
 * `columns` is no statement of its own but one more output column, tied to the aliases c and n of
 * the text around it; VISIBLE needs c as well. VISIBLE is a macro because only literals join up
 * with their neighbours at compile time.
 */
#include "api/studio/catalogue_texts.h"

namespace kivo::studio::texts {

// Whoever may do nothing at all with a relation doesn't see it.
#define VISIBLE                                                                                     \
  "(pg_has_role(c.relowner, 'USAGE')"                                                               \
  " or has_table_privilege(c.oid, 'SELECT, INSERT, UPDATE, DELETE, TRUNCATE, REFERENCES, TRIGGER')" \
  " or has_any_column_privilege(c.oid, 'SELECT, INSERT, UPDATE, REFERENCES'))"

// One array of JSON objects, so a relation stays one row; the coalesce gives an empty array where
// no column may be seen. t is the column's type and b the one beneath a domain: for a domain over
// text, format is "text" while declared_type names what the domain is made from. Fixed-size types
// such as point have elements too, hence the test of typlen for arrays. is_unique and check look
// at constraints on this column alone: unique (a, b) marks neither, and a primary key doesn't
// count. Dropped columns keep their row in pg_attribute, so they are filtered out.
const std::string_view columns = R"(
  (select coalesce(array_agg(row_to_json(columns) order by columns.ordinal_position), '{}') from (
    select
      c.oid::int8 as table_id,
      n.nspname as schema,
      c.relname as table,
      c.oid || '.' || a.attnum as id,
      a.attnum as ordinal_position,
      a.attname as name,
      case when a.attgenerated = '' then pg_get_expr(d.adbin, d.adrelid) end as default_value,
      case
        when b.typelem <> 0 and b.typlen = -1 then 'ARRAY'
        when b.typnamespace = 'pg_catalog'::regnamespace then format_type(b.oid, null)
        else 'USER-DEFINED'
      end as data_type,
      b.typname as format,
      format_type(b.oid, case t.typtype when 'd' then t.typtypmod else a.atttypmod end) as declared_type,
      a.attidentity <> '' as is_identity,
      case a.attidentity when 'a' then 'ALWAYS' when 'd' then 'BY DEFAULT' end as identity_generation,
      a.attgenerated <> '' as is_generated,
      not (a.attnotnull or t.typtype = 'd' and t.typnotnull) as is_nullable,
      c.relkind in ('r', 'p') or c.relkind in ('v', 'f') and pg_column_is_updatable(c.oid, a.attnum, false)
        as is_updatable,
      exists (select from pg_constraint u
              where u.conrelid = c.oid and u.contype = 'u' and u.conkey = array[a.attnum]) as is_unique,
      (select pg_get_expr(k.conbin, k.conrelid) from pg_constraint k
       where k.conrelid = c.oid and k.contype = 'c' and k.conkey = array[a.attnum]
       order by k.oid limit 1) as check,
      (select coalesce(json_agg(e.enumlabel order by e.enumsortorder), '[]') from pg_enum e
       where e.enumtypid in (b.oid, b.typelem)) as enums,
      col_description(c.oid, a.attnum) as comment
    from pg_attribute a
    join pg_type t on t.oid = a.atttypid
    join pg_type b on b.oid = case when t.typtype = 'd' then t.typbasetype else t.oid end
    left join pg_attrdef d on d.adrelid = a.attrelid and d.adnum = a.attnum
    where a.attrelid = c.oid and a.attnum > 0 and not a.attisdropped
      and (pg_has_role(c.relowner, 'USAGE')
           or has_column_privilege(c.oid, a.attnum, 'SELECT, INSERT, UPDATE, REFERENCES'))
  ) columns) as columns)";

// Ordinary and partitioned tables. The join to r lists a foreign key under both of its ends; the
// plain union there removes the duplicate when a table refers to itself, which would otherwise
// show the key twice. conparentid = 0 leaves out the copies that partitions have of their parent's
// keys. In primary_keys, positions count from 1, and those beyond indnkeyatts are INCLUDE columns,
// which aren't part of the key. partition_of stays null for plain inheritance, since the parent
// must be partitioned. The row counts come from statistics and can be off.
const std::string_view tables = R"(
select
  c.oid::int8 as id,
  n.nspname as schema,
  c.relname as name,
  c.relrowsecurity as rls_enabled,
  c.relforcerowsecurity as rls_forced,
  case c.relreplident when 'd' then 'DEFAULT' when 'i' then 'INDEX' when 'f' then 'FULL' else 'NOTHING' end
    as replica_identity,
  $bytes
  pg_stat_get_live_tuples(c.oid) as live_rows_estimate,
  pg_stat_get_dead_tuples(c.oid) as dead_rows_estimate,
  obj_description(c.oid, 'pg_class') as comment,
  (select pn.nspname || '.' || p.relname from pg_inherits i
   join pg_class p on p.oid = i.inhparent join pg_namespace pn on pn.oid = p.relnamespace
   where i.inhrelid = c.oid and p.relkind = 'p') as partition_of,
  (select coalesce(json_agg(json_build_object('schema', n.nspname, 'table_name', c.relname, 'name', a.attname,
                                              'table_id', c.oid::int8) order by k.position), '[]')
   from pg_index i
   cross join unnest(i.indkey::int2[]) with ordinality as k(attnum, position)
   join pg_attribute a on a.attrelid = c.oid and a.attnum = k.attnum
   where i.indrelid = c.oid and i.indisprimary and k.position <= i.indnkeyatts) as primary_keys,
  coalesce(r.keys, '[]') as relationships
  $columns
from pg_class c join pg_namespace n on n.oid = c.relnamespace
left join (
  select
    e.relation,
    json_agg(json_build_object(
      'id', f.oid::int8, 'constraint_name', f.conname,
      'source_schema', sn.nspname, 'source_table_name', s.relname,
      'source_columns', (select json_agg(a.attname order by k.position)
                         from unnest(f.conkey) with ordinality as k(attnum, position)
                         join pg_attribute a on a.attrelid = f.conrelid and a.attnum = k.attnum),
      'target_table_schema', tn.nspname, 'target_table_name', t.relname,
      'target_columns', (select json_agg(a.attname order by k.position)
                         from unnest(f.confkey) with ordinality as k(attnum, position)
                         join pg_attribute a on a.attrelid = f.confrelid and a.attnum = k.attnum))
      order by f.conname, f.oid) as keys
  from pg_constraint f
  cross join lateral (select f.conrelid as relation union select f.confrelid) e  -- either end
  join pg_class s on s.oid = f.conrelid join pg_namespace sn on sn.oid = s.relnamespace
  join pg_class t on t.oid = f.confrelid join pg_namespace tn on tn.oid = t.relnamespace
  where f.contype = 'f' and f.conparentid = 0
  group by e.relation
) r on r.relation = c.oid
where c.relkind in ('r', 'p') and not pg_is_other_temp_schema(n.oid) and )" VISIBLE R"(
order by n.nspname, c.relname)";

// pg_relation_is_updatable gives a bit for each command: 4 for update, 8 for insert, 16 for
// delete. A view counts as updatable only with both 4 and 16, so one that takes inserts alone
// gives 8 & 20 = 0, which is false. The second argument leaves INSTEAD OF triggers out of the
// reckoning.
const std::string_view views = R"(
select
  c.oid::int8 as id,
  n.nspname as schema,
  c.relname as name,
  pg_relation_is_updatable(c.oid, false) & 20 = 20 as is_updatable,
  pg_get_viewdef(c.oid) as definition,
  obj_description(c.oid, 'pg_class') as comment
  $columns
from pg_class c join pg_namespace n on n.oid = c.relnamespace
where c.relkind = 'v' and not pg_is_other_temp_schema(n.oid) and )" VISIBLE R"(
order by n.nspname, c.relname)";

// is_populated is false after WITH NO DATA until the first refresh, and the view can't be queried
// until then. Other sessions' temporary schemas need no test here, because PostgreSQL has no
// temporary materialized views.
const std::string_view materialized_views = R"(
select
  c.oid::int8 as id,
  n.nspname as schema,
  c.relname as name,
  c.relispopulated as is_populated,
  pg_get_viewdef(c.oid) as definition,
  obj_description(c.oid, 'pg_class') as comment
  $columns
from pg_class c join pg_namespace n on n.oid = c.relnamespace
where c.relkind = 'm' and )" VISIBLE R"(
order by n.nspname, c.relname)";

// Needs no test of relkind: only foreign tables have a row in pg_foreign_table, so the inner join
// picks them out.
const std::string_view foreign_tables = R"(
select
  c.oid::int8 as id,
  n.nspname as schema,
  c.relname as name,
  s.srvname as server,
  obj_description(c.oid, 'pg_class') as comment
  $columns
from pg_class c join pg_namespace n on n.oid = c.relnamespace
join pg_foreign_table f on f.ftrelid = c.oid join pg_foreign_server s on s.oid = f.ftserver
where )" VISIBLE R"(
order by n.nspname, c.relname)";

// Every table and view has a row type of its own, which would swamp the list. c is null for types
// without a relation and has relkind 'c' for those made by CREATE TYPE ... AS; the rest come in
// only when $table_types becomes true. An array type is recognised by another type that names it
// in typarray, and $array_types lets these in. enums and attributes are an empty list, not null,
// for kinds of type that have none.
const std::string_view types = R"(
select
  t.oid::int8 as id,
  n.nspname as schema,
  t.typname as name,
  format_type(t.oid, null) as format,
  case t.typtype when 'b' then 'base' when 'c' then 'composite' when 'd' then 'domain' when 'e' then 'enum'
                 when 'm' then 'multirange' when 'p' then 'pseudo' when 'r' then 'range' end as kind,
  (select coalesce(json_agg(e.enumlabel order by e.enumsortorder), '[]') from pg_enum e
   where e.enumtypid = t.oid) as enums,
  (select coalesce(json_agg(json_build_object('name', a.attname, 'type_id', a.atttypid::int8,
                                              'format', format_type(a.atttypid, a.atttypmod)) order by a.attnum), '[]')
   from pg_attribute a where a.attrelid = t.typrelid and a.attnum > 0 and not a.attisdropped) as attributes,
  obj_description(t.oid, 'pg_type') as comment
from pg_type t join pg_namespace n on n.oid = t.typnamespace left join pg_class c on c.oid = t.typrelid
where (c.oid is null or c.relkind = 'c' or $table_types)
  and ($array_types or not exists (select from pg_type e where e.typarray = t.oid))
order by n.nspname, t.typname)";

// The role number 0 stands for PUBLIC, which has no row in pg_roles, so it is named by hand;
// without that case the list of roles would be empty. definition is the USING expression and check
// the one of WITH CHECK, each null when the policy lacks it. Both are stored as parsed trees, and
// pg_get_expr needs the table to turn column numbers back into names.
const std::string_view policies = R"(
select
  p.oid::int8 as id,
  n.nspname as schema,
  c.relname as table,
  c.oid::int8 as table_id,
  p.polname as name,
  case when p.polpermissive then 'PERMISSIVE' else 'RESTRICTIVE' end as action,
  case when p.polroles = '{0}' then array['public']
       else array(select r.rolname::text from pg_roles r where r.oid = any (p.polroles) order by 1) end as roles,
  case p.polcmd when 'r' then 'SELECT' when 'a' then 'INSERT' when 'w' then 'UPDATE' when 'd' then 'DELETE'
                else 'ALL' end as command,
  pg_get_expr(p.polqual, p.polrelid) as definition,
  pg_get_expr(p.polwithcheck, p.polrelid) as check
from pg_policy p join pg_class c on c.oid = p.polrelid join pg_namespace n on n.oid = c.relnamespace
order by n.nspname, c.relname, p.polname)";

// tgtype packs timing, level and events into bits. With 23 = 1 + 2 + 4 + 16 it reads ROW, BEFORE,
// INSERT and UPDATE. AFTER and STATEMENT have no bit of their own and are what remains when the
// others are unset. A case without a match gives null, which array_remove takes out, so events
// holds just the real ones. Internal triggers, such as those that enforce foreign keys, are left
// out.
const std::string_view triggers = R"(
select
  t.oid::int8 as id,
  n.nspname as schema,
  c.relname as table,
  c.oid::int8 as table_id,
  t.tgname as name,
  case t.tgenabled when 'O' then 'ORIGIN' when 'R' then 'REPLICA' when 'A' then 'ALWAYS' else 'DISABLED' end
    as enabled_mode,
  case when t.tgtype & 2 > 0 then 'BEFORE' when t.tgtype & 64 > 0 then 'INSTEAD OF' else 'AFTER' end as activation,
  case when t.tgtype & 1 > 0 then 'ROW' else 'STATEMENT' end as orientation,
  array_remove(array[case when t.tgtype & 4 > 0 then 'INSERT' end, case when t.tgtype & 16 > 0 then 'UPDATE' end,
                     case when t.tgtype & 8 > 0 then 'DELETE' end, case when t.tgtype & 32 > 0 then 'TRUNCATE' end],
               null) as events,
  fn.nspname as function_schema,
  f.proname as function_name,
  pg_get_triggerdef(t.oid, true) as definition
from pg_trigger t join pg_class c on c.oid = t.tgrelid join pg_namespace n on n.oid = c.relnamespace
join pg_proc f on f.oid = t.tgfoid join pg_namespace fn on fn.oid = f.pronamespace
where not t.tgisinternal
order by n.nspname, c.relname, t.tgname)";

// Those that aren't installed lie in no schema yet.
const std::string_view extensions = R"(
select
  e.name,
  coalesce(n.nspname, '') as schema,
  e.default_version,
  x.extversion as installed_version,
  e.comment
from pg_available_extensions() as e(name, default_version, comment)
left join pg_extension x on x.extname = e.name left join pg_namespace n on n.oid = x.extnamespace
order by e.name)";

// A publication lies in no schema; its tables do.
const std::string_view publications = R"(
select
  p.oid::int8 as id,
  '' as schema,
  p.pubname as name,
  pg_get_userbyid(p.pubowner) as owner,
  p.pubinsert as publish_insert,
  p.pubupdate as publish_update,
  p.pubdelete as publish_delete,
  p.pubtruncate as publish_truncate,
  p.puballtables as all_tables,
  (select coalesce(json_agg(json_build_object('schema', t.schemaname, 'name', t.tablename)
                            order by t.schemaname, t.tablename), '[]')
   from pg_publication_tables t where t.pubname = p.pubname) as tables
from pg_publication p
order by p.pubname)";

// A row for each column, with the grants on its table and on itself together. A null relacl means
// that the defaults still apply, so acldefault supplies them; a null attacl adds no rows. Table
// grants also bring rights such as DELETE, which mean nothing for a column and are filtered out.
// distinct merges a grant made at both levels, and needs jsonb because json has no equality. The
// grantee 0 is PUBLIC. A column without grants keeps its row, with an empty list. The schema
// column is named relation_schema here, and the table in catalogue.cpp must say so.
const std::string_view column_privileges = R"(
select
  c.oid::int8 as relation_id,
  n.nspname as relation_schema,
  c.relname as relation_name,
  c.oid || '.' || a.attnum as column_id,
  a.attname as column_name,
  (select coalesce(json_agg(distinct jsonb_build_object(
            'grantor', pg_get_userbyid(g.grantor),
            'grantee', case when g.grantee = 0 then 'PUBLIC' else pg_get_userbyid(g.grantee) end,
            'privilege_type', g.privilege_type, 'is_grantable', g.is_grantable)), '[]')
   from (select * from aclexplode(coalesce(c.relacl, acldefault('r', c.relowner)))
         union all select * from aclexplode(a.attacl)) g
   where g.privilege_type in ('SELECT', 'INSERT', 'UPDATE', 'REFERENCES')) as privileges
from pg_class c join pg_namespace n on n.oid = c.relnamespace
join pg_attribute a on a.attrelid = c.oid and a.attnum > 0 and not a.attisdropped
where c.relkind in ('r', 'p', 'v', 'm', 'f') and not pg_is_other_temp_schema(n.oid)
order by n.nspname, c.relname, a.attnum)";

}  // namespace kivo::studio::texts
