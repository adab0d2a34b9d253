-- What of a project's database can't move to a hosted one: a sentence for each thing, with its name and what to do.
-- A new reason joins as another select. These are there already:
--   application     the schemas of the application (as pg_namespace); all others are the platform's
--   moved_buckets   what is taken along of storage.buckets
--   moved_files     and of storage.objects

select format('%I.%I belongs to %I, and only what postgres owns can move. Give it to postgres with ALTER … OWNER TO',
  n.nspname, relname, pg_get_userbyid(relowner))
from pg_class join application n on n.oid = relnamespace
where pg_get_userbyid(relowner) not in ('postgres', 'pg_database_owner')

union all
select format('%I.%I belongs to %I, and only what postgres owns can move. Give it to postgres with ALTER FUNCTION … OWNER TO',
  n.nspname, proname, pg_get_userbyid(proowner))
from pg_proc p join application n on n.oid = pronamespace
where pg_get_userbyid(proowner) <> 'postgres'
  and not exists (select from pg_depend where classid = 'pg_proc'::regclass and objid = p.oid and deptype = 'e')

union all
select format('Foreign table %I.%I leads to a server that a hosted project can’t reach. Drop it here and create it there by hand',
  n.nspname, relname)
from pg_class join application n on n.oid = relnamespace where relkind = 'f'

union all
select format('Foreign server %I can’t be reached from a hosted project. Drop it here and create it there by hand', srvname)
from pg_foreign_server

union all
select format('%s: only a superuser can create it, and hosted projects have none. Drop it', thing)
from (
  select format('Foreign-data wrapper %I', fdwname), 'pg_foreign_data_wrapper'::regclass, oid from pg_foreign_data_wrapper
  union all
  select format('Event trigger %I', evtname), 'pg_event_trigger', oid from pg_event_trigger
  where pg_get_userbyid(evtowner) = 'postgres'
  union all
  select format('Access method %I', amname), 'pg_am', oid from pg_am where oid >= 16384
) above(thing, class, id)
where not exists (select from pg_depend where classid = class and objid = id and deptype = 'e')

union all
select format('%s lies in no schema, so it doesn’t move. Drop it here and create it there by hand', thing)
from (
  select format('Cast from %s to %s', format_type(castsource, null), format_type(casttarget, null)), 'pg_cast'::regclass, oid
  from pg_cast where oid >= 16384
  union all
  select format('Transform for %s in language %I', format_type(trftype, null), lanname), 'pg_transform', t.oid
  from pg_transform t join pg_language l on l.oid = trflang where t.oid >= 16384
) loose(thing, class, id)
where not exists (select from pg_depend where classid = class and objid = id and deptype in ('e', 'i'))

union all
select format('Large object %s doesn’t move. Keep its content in a column of type bytea or in a file, and remove it with lo_unlink', oid)
from pg_largeobject_metadata

union all
select format('%I.%I lies in a schema of the platform’s. Move it into one of your own', nspname, relname)
from pg_class c join pg_namespace n on n.oid = relnamespace
where nspname in ('auth', 'storage', 'realtime') and pg_get_userbyid(relowner) = 'postgres'
  -- Indexes and the like go with their table.
  and not exists (select from pg_depend where classid = 'pg_class'::regclass and objid = c.oid and deptype in ('a', 'i'))

union all
select format('Trigger %I on %s would arrive switched on as usual. Drop it, or use ALTER TABLE … ENABLE TRIGGER', tgname, tgrelid::regclass)
from pg_trigger join pg_class c on c.oid = tgrelid join pg_namespace n on n.oid = relnamespace
where tgenabled <> 'O' and not tgisinternal and nspname in ('auth', 'storage', 'realtime')

union all
select format('Table %I.%I inherits from %s, which can’t move. Cut it off with ALTER TABLE … NO INHERIT, or make partitions',
  n.nspname, relname, inhparent::regclass)
from pg_inherits join pg_class c on c.oid = inhrelid join application n on n.oid = relnamespace
where not relispartition and relkind = 'r'

union all
select 'Schema public is missing, and hosted projects always have it. Create it with CREATE SCHEMA public'
where to_regnamespace('public') is null

union all
select 'The record of migrations (schema voveraze_migrations) doesn’t move, and your tables don’t need it. Remove it with DROP '
  'SCHEMA voveraze_migrations CASCADE. From then on this project can have no branches, and those that it has can’t be merged'
where exists (select from pg_class where relnamespace = to_regnamespace('voveraze_migrations'))

union all
select format('Publication %I of %s chooses rows or columns, which doesn’t move. Publish the whole table', pubname, prrelid::regclass)
from pg_publication_rel join pg_publication p on p.oid = prpubid
where (prqual is not null or prattrs is not null) and pubname = 'voveraze_realtime'

union all
select format('Publication %I has all tables, which doesn’t move. Name the tables', pubname)
from pg_publication where puballtables and pubname = 'voveraze_realtime'

union all
select format('Publication %I doesn’t move. Drop it here and create it there by hand', pubname)
from pg_publication p
where pubname <> 'voveraze_realtime'
  -- The platform has one for its messages, and nothing else.
  and not (pubname = 'voveraze_realtime_messages_publication' and not puballtables and pubinsert and pubupdate and pubdelete
    and pubtruncate and not pubviaroot and pg_get_userbyid(pubowner) in ('voveraze_realtime_admin', 'voveraze_admin')
    and exists (select from pg_publication_rel where prpubid = p.oid and prrelid = to_regclass('realtime.messages'))
    and not exists (select from pg_publication_rel where prpubid = p.oid
      and (prrelid <> to_regclass('realtime.messages') or prattrs is not null
        or (prqual is not null and pg_get_expr(prqual, prrelid) <> '(NOT skip_broadcast)')))
    and not exists (select from pg_publication_namespace where pnpubid = p.oid))

union all
select format('Subscription %I doesn’t move. Drop it here and create it there by hand', subname) from pg_subscription

union all
select format('Extension %I keeps things of its own, which don’t move. Drop it here and set it up there by hand', extname)
from pg_extension where extname in ('pg_net', 'pg_cron', 'pgsodium', 'wrappers', 'voveraze_vault')

union all
select format('Role %I doesn’t move. Drop it here and create it there by hand', rolname)
from pg_roles r
where rolname !~ '^pg_' and rolname not in ('postgres', 'anon', 'authenticated', 'service_role', 'authenticator', 'dashboard_user',
    'voveraze_admin', 'voveraze_auth_admin', 'voveraze_storage_admin', 'voveraze_realtime_admin', 'voveraze_replication_admin',
    'voveraze_read_only_user', 'pgbouncer')
  -- Our own role for readers is left out as long as it's what we made it.
  and not (rolname = 'kivo_mcp_reader' and rolcanlogin and not rolsuper and not rolcreatedb and not rolcreaterole
    and not rolreplication and rolinherit and rolbypassrls
    and exists (select from pg_auth_members where member = r.oid and roleid = 'pg_read_all_data'::regrole and not admin_option
      and inherit_option and not set_option)
    and not exists (select from pg_auth_members where (member = r.oid and roleid <> 'pg_read_all_data'::regrole) or roleid = r.oid)
    and not exists (select from pg_shdepend where refclassid = 'pg_authid'::regclass and refobjid = r.oid
      and deptype in ('o', 'a', 'i', 'r')))

union all
select format('Bucket %s has an owner or special settings, which don’t move. Create another one for its files', id)
from moved_buckets b
where coalesce(nullif(owner_id, ''), owner::text) is not null
  or coalesce(to_jsonb(b) ->> 'type', 'STANDARD') <> 'STANDARD'
  or coalesce(to_jsonb(b) ->> 'avif_autodetection', 'false') <> 'false'
  or to_jsonb(b) -> 'lifecycle_configuration' not in ('null', '{}')
  or lower(coalesce(to_jsonb(b) ->> 'versioning_status', 'disabled')) <> 'disabled'

union all
select format('File %s/%s belongs to a user who no longer exists. Empty its owner_id, or leave its bucket here', bucket_id, name)
from moved_files f
where coalesce(nullif(owner_id, ''), owner::text) is not null
  and not exists (select from auth.users u where u.id::text = coalesce(nullif(f.owner_id, ''), f.owner::text))

union all
select format('File %s/%s has a row, but no content. Delete it', bucket_id, name)
from moved_files where coalesce(metadata ->> 'size', '') !~ '^[0-9]{1,18}$'
