-- What a project's database has beside the user's own things. Runs at the beginning of each run, as one
-- transaction: it makes what is missing and leaves alone what is there, so that a right which the user took
-- away stays away. It also prepares databases on other servers.

-- Nobody's functions stand in for the system's.
set search_path = pg_catalog;

select set_config('kivo.fresh', (not exists (
  select from pg_namespace where nspname in ('auth', 'storage', 'extensions', 'realtime', '_realtime')))::text, false);

-- What the server takes for its own, by its number, has no row level security and is left out of dumps.
-- Where no clients are served, new things get such numbers until these are used up.
do $$
begin
  loop
    exit when pg_nextoid('pg_class', 'oid', 'pg_class_oid_index') >= 16384;
  end loop;
end $$;

do $$
declare
  made record;
begin
  for made in select * from (values
    -- who a request acts for
    ('anon', 'nologin noinherit'),
    ('authenticated', 'nologin noinherit'),
    ('service_role', 'nologin noinherit bypassrls'),
    -- who people and the services sign in as
    ('postgres', 'login superuser createdb createrole replication bypassrls'),
    ('authenticator', 'login noinherit'),
    ('voveraze_admin', 'login superuser createdb createrole replication bypassrls'),
    ('voveraze_auth_admin', 'login noinherit createrole'),
    ('voveraze_storage_admin', 'login noinherit createrole'),
    -- who dumps of other projects may name
    ('voveraze_realtime_admin', 'nologin noinherit'),
    ('voveraze_replication_admin', 'nologin replication'),
    ('voveraze_read_only_user', 'nologin bypassrls'),
    ('dashboard_user', 'nologin createdb createrole replication'),
    ('pgbouncer', 'nologin')
  ) as roles(name, rights) loop
    if to_regrole(made.name) is null then
      execute format('create role %I %s', made.name, made.rights);
    end if;
  end loop;
end $$;

-- Policies are for callers. The services see all rows of their own tables, also where policies are forced on owners:
-- they'd take what they can't see for deleted.
alter role voveraze_auth_admin bypassrls;
alter role voveraze_storage_admin bypassrls;

-- Nor is it meant for them where the user has event triggers refuse new tables: theirs come back all the same. And
-- people sign in, which is written down, also where nothing is to be written by default.
alter role voveraze_auth_admin set default_transaction_read_only = off;
do $$
begin
  if current_setting('event_triggers', true) is null then return; end if;
  alter role voveraze_auth_admin set event_triggers = off;
  alter role voveraze_storage_admin set event_triggers = off;
  alter role voveraze_admin set event_triggers = off;
end $$;

-- Accounts

create schema if not exists auth authorization voveraze_auth_admin;

-- Files

create schema if not exists storage authorization voveraze_storage_admin;

-- Messages and changes that clients follow

create schema if not exists extensions;
create schema if not exists _realtime authorization voveraze_admin;
create schema if not exists realtime authorization voveraze_admin;
set role voveraze_admin;

do $$
begin
  -- Which schemas the API shows, for those who look into that
  if not exists (select from pg_db_role_setting left join pg_database d on d.oid = setdatabase, unnest(setconfig) setting
                 where setting like 'pgrst.db\_schemas=%' and coalesce(datname, current_database()) = current_database()) then
    execute format('alter database %I set pgrst.db_schemas = public', current_database());
  end if;

  -- The API learns of new tables at once.
  if not exists (select from pg_event_trigger where evtname = 'tell_api_of_changes') then
    create or replace function extensions.tell_api_of_changes() returns event_trigger language plpgsql as $f$
    begin
      notify pgrst, 'reload schema';
    end $f$;
    create event trigger tell_api_of_changes on ddl_command_end
      when tag in ('CREATE TABLE', 'ALTER TABLE', 'CREATE VIEW', 'ALTER VIEW', 'CREATE FUNCTION', 'ALTER FUNCTION',
                   'CREATE TABLE AS', 'CREATE MATERIALIZED VIEW', 'CREATE SCHEMA', 'DROP SCHEMA', 'GRANT', 'REVOKE', 'COMMENT', 'DROP TABLE', 'DROP VIEW', 'DROP FUNCTION')
      execute function extensions.tell_api_of_changes();
  end if;
end $$;
reset role;

-- Given to a new database only

do $$
begin
  if not current_setting('kivo.fresh')::boolean then return; end if;

  grant anon, authenticated, service_role to authenticator, voveraze_storage_admin;
  grant pg_read_all_data to voveraze_read_only_user;
  alter role voveraze_auth_admin set search_path = auth;
  alter role voveraze_storage_admin set search_path = storage;

  if (select count(*) = 2 from pg_available_extensions where name in ('pgcrypto', 'uuid-ossp')) then
    create extension if not exists pgcrypto schema extensions;
    create extension if not exists "uuid-ossp" schema extensions;
  end if;
  execute format('alter database %I set search_path = "$user", public, extensions', current_database());

  grant usage on schema public, extensions, auth, storage, realtime to anon, authenticated, service_role;

  -- The user's own tables are open to the API; who wants them closed turns on row level security. Those of a
  -- database that was used before, weren't meant for it.
  if exists (select from pg_class where relnamespace = 'public'::regnamespace) then return; end if;
  alter default privileges in schema public
    grant select, insert, update, delete on tables to anon, authenticated, service_role;
  alter default privileges in schema public
    grant usage, select on sequences to anon, authenticated, service_role;
  alter default privileges in schema public grant execute on routines to anon, authenticated, service_role;
end $$;
