-- What there is in a project's database, most of it in the application's `schemas`.
select json_build_object(
  'postgresMajor', current_setting('server_version_num')::integer / 10000,
  'tables', (
    select coalesce(json_agg(json_build_object('schema', nspname, 'name', relname, 'kind', relkind, 'populated', relispopulated)
      order by nspname, relname), '[]')
    from pg_class join schemas n on n.oid = relnamespace where relkind in ('r', 'p', 'f', 'm')),
  'users', (select count(*) from auth.users),
  'buckets', (select count(*) from storage.buckets),
  'files', (select count(*) from storage.objects),
  'userOwnedFiles', (select count(*) from storage.objects where owner_id <> ''),
  'foreignKeys', (
    select coalesce(json_agg(json_build_object('sourceSchema', n.nspname, 'sourceTable', c.relname, 'name', conname,
      'targetSchema', to_schema.nspname, 'targetTable', to_table.relname) order by n.nspname, c.relname, conname), '[]')
    from pg_constraint join pg_class c on c.oid = conrelid join schemas n on n.oid = c.relnamespace
      join pg_class to_table on to_table.oid = confrelid join pg_namespace to_schema on to_schema.oid = to_table.relnamespace
    where contype = 'f' and to_schema.nspname in ('auth', 'storage')),
  'extensions', (select json_agg(json_build_object('name', extname, 'version', extversion) order by extname) from pg_extension),
  'authTables', (select json_agg(tablename order by tablename) from pg_tables where schemaname = 'auth'),
  'columns', (
    select md5(string_agg(md5(row_to_json(c)::text), '' order by table_schema, table_name, ordinal_position))
    from information_schema.columns c where table_schema in (select nspname from schemas)),
  'policies', (
    select md5(string_agg(md5(row_to_json(p)::text), '' order by schemaname, tablename, policyname)) from pg_policies p),
  'grants', (
    select json_agg(json_build_object('schema', nspname, 'table', relname, 'acl', relacl, 'owner', pg_get_userbyid(relowner),
      'rls', relrowsecurity, 'forceRls', relforcerowsecurity) order by nspname, relname)
    from pg_class join schemas n on n.oid = relnamespace))
