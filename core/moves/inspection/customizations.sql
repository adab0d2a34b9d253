-- What the application, whose schemas are `schemas`, has added to the platform's own tables: triggers, policies, and the
-- tables whose changes clients may follow. As the statements that bring it about.
with statements(part, schema, "table", name, sql) as (
  select 1, n.nspname, relname, tgname, pg_get_triggerdef(t.oid) || ';'
  from pg_trigger t join pg_class c on c.oid = tgrelid join pg_namespace n on n.oid = relnamespace
    join pg_proc p on p.oid = tgfoid join schemas s on s.oid = pronamespace
  where not tgisinternal and n.nspname in ('auth', 'storage', 'realtime')

  union all
  select 2, schemaname, tablename, policyname, format('CREATE POLICY %I ON %I.%I AS %s FOR %s TO %s%s%s;',
    policyname, schemaname, tablename, permissive, cmd, (select string_agg(quote_ident(role), ',') from unnest(roles) role),
    ' USING (' || qual || ')', ' WITH CHECK (' || with_check || ')')
  from pg_policies
  where schemaname = 'auth'
    or (schemaname, tablename) in (('storage', 'objects'), ('storage', 'buckets'), ('realtime', 'messages'))

  -- As they were added: a partitioned table also stands for partitions to come.
  union all
  select 3, '', '', '', format('ALTER PUBLICATION voveraze_realtime ADD %s;', added)
  from (
    select format('TABLE ONLY %I.%I', nspname, relname), prpubid
    from pg_publication_rel join pg_class c on c.oid = prrelid join schemas n on n.oid = relnamespace
    union all
    select format('TABLES IN SCHEMA %I', nspname), pnpubid
    from pg_publication_namespace join schemas n on n.oid = pnnspid
  ) parts(added, publication) join pg_publication p on p.oid = publication
  where pubname = 'voveraze_realtime'
)
select coalesce(json_agg(sql order by part, schema, "table", name, rtrim(sql, ';') collate "C"), '[]') from statements
