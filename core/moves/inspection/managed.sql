-- A digest of each object in the platform's schemas, by a name for people: "column auth.users.email". The application's
-- own are `schemas`. The partitions that the platform adds for each day repeat what realtime.messages has; that isn't
-- counted, nor is the index by which our own file storage is quicker.
with managed as (
  select * from pg_namespace where nspname in ('auth', 'storage', 'realtime', '_realtime', 'voveraze_functions')
),
relations as (
  select c.*, nspname from pg_class c join managed n on n.oid = relnamespace
  where relowner <> 'postgres'::regrole or nspname not in ('auth', 'storage', 'realtime')  -- else it's the user's
),
messages(id) as (
  select to_regclass('realtime.messages')::oid
),
days(id) as (
  select c.oid from pg_class c join pg_inherits on inhrelid = c.oid join messages on id = inhparent
  where relispartition and relnamespace = to_regnamespace('realtime') and relkind = 'r'
),
objects(name, digest) as (
  select format('column %I.%I.%I', nspname, relname, a.attname), md5(concat_ws('|', format_type(a.atttypid, a.atttypmod),
    a.attnotnull, a.attidentity, a.attgenerated, pg_get_expr(d.adbin, d.adrelid)))
  from pg_attribute a join relations c on c.oid = a.attrelid
    left join pg_attrdef d on d.adrelid = c.oid and d.adnum = a.attnum
  where a.attnum > 0 and not a.attisdropped and relkind in ('r', 'p', 'v', 'm')
    and not (c.oid in (select id from days) and exists (
      select from messages join pg_attribute m on m.attrelid = id left join pg_attrdef e on e.adrelid = id and e.adnum = m.attnum
      where m.attname = a.attname and m.attnum > 0 and not m.attisdropped
        and (m.atttypid, m.atttypmod, m.attnotnull, m.attidentity, m.attgenerated, m.attcollation)
          = (a.atttypid, a.atttypmod, a.attnotnull, a.attidentity, a.attgenerated, a.attcollation)
        and pg_get_expr(e.adbin, e.adrelid) is not distinct from pg_get_expr(d.adbin, d.adrelid)))

  union all
  select format('function %I.%I(%s)', nspname, proname, pg_get_function_identity_arguments(p.oid)), md5(pg_get_functiondef(p.oid))
  from pg_proc p join managed n on n.oid = pronamespace where prokind in ('f', 'p')

  union all
  select format('constraint %I.%I.%I', nspname, relname, k.conname), md5(pg_get_constraintdef(k.oid))
  from pg_constraint k join relations c on c.oid = k.conrelid
  where not (c.oid in (select id from days) and exists (
    select from messages join pg_constraint m on m.conrelid = id
    where m.contype = k.contype and (pg_get_constraintdef(m.oid) = pg_get_constraintdef(k.oid)
      or (m.contype = 'c' and m.connoinherit = k.connoinherit and (k.convalidated or not m.convalidated)
        and pg_get_expr(m.conbin, m.conrelid) = pg_get_expr(k.conbin, k.conrelid)))))

  union all
  select format('index %I.%I', nspname, relname), md5(pg_get_indexdef(c.oid))
  from pg_index x join relations c on c.oid = x.indexrelid
  where relname not in ('objects_by_folder', 'objects_by_version') and not (x.indrelid in (select id from days) and exists (
    select from messages join pg_index m on m.indrelid = id join pg_inherits on inhparent = m.indexrelid
    where inhrelid = c.oid))

  union all
  select format('trigger %I.%I.%I', nspname, relname, tgname), md5(pg_get_triggerdef(t.oid))
  from pg_trigger t join relations c on c.oid = tgrelid join pg_proc p on p.oid = tgfoid
  where not tgisinternal and pronamespace not in (select oid from schemas)

  union all
  select format('policy %I.%I.%I', schemaname, tablename, policyname), md5(row_to_json(p)::text)
  from pg_policies p join relations on nspname = schemaname and relname = tablename
  where nspname <> 'auth'
    and (schemaname, tablename) not in (('storage', 'objects'), ('storage', 'buckets'), ('realtime', 'messages'))
)
select coalesce(json_object_agg(name, digest), '{}') from objects
