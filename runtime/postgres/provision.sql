-- What a project's database has beside the user's own things. Runs at the beginning of each run, as one
-- transaction: it makes what is missing and leaves alone what is there, so that a right which the user took
-- away stays away.

select set_config('kivo.fresh', (to_regrole('anon') is null)::text, false);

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
    -- who the services sign in as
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

-- Accounts

create schema if not exists auth authorization voveraze_auth_admin;

do $$
begin
  if to_regclass('auth.users') is null then
    create table auth.users (
      id uuid primary key,
      instance_id uuid,
      aud varchar(255),
      role varchar(255),
      email varchar(255),
      encrypted_password varchar(255),
      email_confirmed_at timestamptz,
      invited_at timestamptz,
      confirmation_token varchar(255) default '',
      confirmation_sent_at timestamptz,
      recovery_token varchar(255) default '',
      recovery_sent_at timestamptz,
      email_change_token_new varchar(255) default '',
      email_change_token_current varchar(255) default '',
      email_change varchar(255) default '',
      email_change_sent_at timestamptz,
      email_change_confirm_status smallint default 0 check (email_change_confirm_status between 0 and 2),
      last_sign_in_at timestamptz,
      raw_app_meta_data jsonb,
      raw_user_meta_data jsonb,
      is_super_admin boolean,
      created_at timestamptz default now(),
      updated_at timestamptz default now(),
      phone text unique,
      phone_confirmed_at timestamptz,
      phone_change text default '',
      phone_change_token varchar(255) default '',
      phone_change_sent_at timestamptz,
      confirmed_at timestamptz generated always as (least(email_confirmed_at, phone_confirmed_at)) stored,
      reauthentication_token varchar(255) default '',
      reauthentication_sent_at timestamptz,
      banned_until timestamptz,
      deleted_at timestamptz,
      is_sso_user boolean not null default false,
      is_anonymous boolean not null default false
    );
    create unique index on auth.users (lower(email)) where not is_sso_user;
    alter table auth.users owner to voveraze_auth_admin;
  end if;

  if to_regclass('auth.identities') is null then
    create table auth.identities (
      id uuid primary key default gen_random_uuid(),
      user_id uuid not null references auth.users on delete cascade,
      provider text not null,
      provider_id text not null,
      identity_data jsonb not null,
      email text generated always as (lower(identity_data ->> 'email')) stored,
      last_sign_in_at timestamptz,
      created_at timestamptz default now(),
      updated_at timestamptz default now(),
      unique (provider_id, provider)
    );
    create index on auth.identities (user_id);
    alter table auth.identities owner to voveraze_auth_admin;
  end if;

  if to_regclass('auth.mfa_factors') is null then
    create table auth.mfa_factors (
      id uuid primary key default gen_random_uuid(),
      user_id uuid not null references auth.users on delete cascade,
      friendly_name text,
      factor_type text not null check (factor_type in ('totp', 'webauthn', 'phone')),
      status text not null check (status in ('unverified', 'verified')),
      secret text,
      phone text,
      last_challenged_at timestamptz,
      created_at timestamptz not null default now(),
      updated_at timestamptz not null default now()
    );
    create index on auth.mfa_factors (user_id);
    alter table auth.mfa_factors owner to voveraze_auth_admin;
  end if;

  -- Who the current request acts for, as the API has checked it. Meant for policies.
  if to_regprocedure('auth.jwt()') is null then
    create function auth.jwt() returns jsonb stable language sql
      return nullif(current_setting('request.jwt.claims', true), '')::jsonb;
    alter function auth.jwt() owner to voveraze_auth_admin;
  end if;
  if to_regprocedure('auth.uid()') is null then
    create function auth.uid() returns uuid stable language sql
      return (nullif(current_setting('request.jwt.claims', true), '')::jsonb ->> 'sub')::uuid;
    alter function auth.uid() owner to voveraze_auth_admin;
  end if;
  if to_regprocedure('auth.role()') is null then
    create function auth.role() returns text stable language sql
      return nullif(current_setting('request.jwt.claims', true), '')::jsonb ->> 'role';
    alter function auth.role() owner to voveraze_auth_admin;
  end if;
  if to_regprocedure('auth.email()') is null then
    create function auth.email() returns text stable language sql
      return nullif(current_setting('request.jwt.claims', true), '')::jsonb ->> 'email';
    alter function auth.email() owner to voveraze_auth_admin;
  end if;
end $$;

-- Files

create schema if not exists storage authorization voveraze_storage_admin;

do $$
begin
  if to_regclass('storage.buckets') is null then
    create table storage.buckets (
      id text primary key,
      name text not null unique,
      owner uuid,
      owner_id text,
      public boolean not null default false,
      avif_autodetection boolean default false,
      file_size_limit bigint,
      allowed_mime_types text[],
      created_at timestamptz default now(),
      updated_at timestamptz default now()
    );
    alter table storage.buckets owner to voveraze_storage_admin;
  end if;

  if to_regclass('storage.objects') is null then
    create table storage.objects (
      id uuid primary key default gen_random_uuid(),
      bucket_id text references storage.buckets,
      name text,
      owner uuid,
      owner_id text,
      version text,
      metadata jsonb,
      user_metadata jsonb,
      path_tokens text[] generated always as (string_to_array(name, '/')) stored,
      created_at timestamptz default now(),
      updated_at timestamptz default now(),
      last_accessed_at timestamptz default now()
    );
    create unique index on storage.objects (bucket_id, name collate "C");
    alter table storage.objects owner to voveraze_storage_admin;
  end if;

  -- The parts of a file's path: 'a/b/c.txt' gives {a,b}, 'c.txt' and 'txt'. Meant for policies.
  if to_regprocedure('storage.foldername(text)') is null then
    create function storage.foldername(name text) returns text[] immutable language sql
      return trim_array(string_to_array(name, '/'), 1);
    alter function storage.foldername(text) owner to voveraze_storage_admin;
  end if;
  if to_regprocedure('storage.filename(text)') is null then
    create function storage.filename(name text) returns text immutable language sql
      return split_part(name, '/', -1);
    alter function storage.filename(text) owner to voveraze_storage_admin;
  end if;
  if to_regprocedure('storage.extension(text)') is null then
    create function storage.extension(name text) returns text immutable language sql
      return substring(name from '[.]([^./]*)$');
    alter function storage.extension(text) owner to voveraze_storage_admin;
  end if;
end $$;

-- Messages and changes that clients follow

create schema if not exists extensions;
create schema if not exists _realtime authorization voveraze_admin;
create schema if not exists realtime authorization voveraze_admin;
set role voveraze_admin;

create table if not exists realtime.messages (
  id uuid not null default gen_random_uuid(),
  topic text not null,
  extension text not null,
  event text,
  payload jsonb,
  private boolean default false,
  inserted_at timestamp not null default now(),
  updated_at timestamp not null default now(),
  primary key (id, inserted_at)
) partition by range (inserted_at);

do $$
begin
  if not exists (select from pg_publication where pubname = 'voveraze_realtime') then
    create publication voveraze_realtime;
  end if;

  -- Which schemas the API shows, for those who look into that
  if not exists (select from pg_db_role_setting, unnest(setconfig) setting where setting like 'pgrst.db\_schemas=%') then
    alter database postgres set pgrst.db_schemas = 'public';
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

  create extension if not exists pgcrypto schema extensions;
  grant usage on schema extensions to voveraze_auth_admin;  -- it hashes passwords there
  create extension if not exists "uuid-ossp" schema extensions;
  alter database postgres set search_path = "$user", public, extensions;

  grant usage on schema public, extensions, auth, storage, realtime to anon, authenticated, service_role;
  grant select on auth.users, auth.identities to service_role;

  -- Open to the API's roles, but closed row by row until the user's policies say otherwise.
  alter table storage.buckets enable row level security;
  alter table storage.objects enable row level security;
  alter table realtime.messages enable row level security;
  grant select, insert, update, delete on storage.buckets, storage.objects, realtime.messages
    to anon, authenticated, service_role;

  -- The user's own tables are open to the API; who wants them closed turns on row level security.
  alter default privileges in schema public
    grant select, insert, update, delete on tables to anon, authenticated, service_role;
  alter default privileges in schema public
    grant usage, select on sequences to anon, authenticated, service_role;
  alter default privileges in schema public grant execute on routines to anon, authenticated, service_role;
end $$;
