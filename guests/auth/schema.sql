-- users, identities and mfa_factors can move to other projects with their rows, so they keep these columns.
-- The other tables hold what is under way. Secrets that people were given stand there as hashes.
set local search_path = auth;

-- Where somebody has deleted a table, what belonged to its rows goes, too, as it does with each of them.
do $$
begin
  if to_regclass('users') is null then
    drop table if exists identities, mfa_factors, sessions, known_places, one_time_tokens, flow_state cascade;
    grant usage on schema auth to anon, authenticated, service_role;
  end if;
  if to_regclass('sessions') is null then drop table if exists mfa_amr_claims, refresh_tokens cascade; end if;
  if to_regclass('mfa_factors') is null then drop table if exists mfa_challenges cascade; end if;
end $$;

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
    create unique index on auth.users (lower(email collate "C")) where not is_sso_user;
    grant select on auth.users to service_role;
  end if;

  if to_regclass('auth.identities') is null then
    create table auth.identities (
      id uuid primary key default gen_random_uuid(),
      user_id uuid not null references auth.users on delete cascade,
      provider text not null,
      provider_id text not null,
      identity_data jsonb not null,
      email text generated always as (lower((identity_data ->> 'email') collate "C")) stored,
      last_sign_in_at timestamptz,
      created_at timestamptz default now(),
      updated_at timestamptz default now(),
      unique (provider_id, provider)
    );
    create index on auth.identities (user_id);
    grant select on auth.identities to service_role;
    insert into auth.identities (user_id, provider, provider_id, identity_data)
      select id, 'email', id::text, jsonb_build_object('sub', id, 'email', email, 'email_verified', email_confirmed_at is not null)
      from auth.users where email is not null and coalesce(raw_app_meta_data ->> 'provider', 'email') = 'email';
  end if;

  -- Who the current request acts for, as the API has checked it. Meant for policies.
  if to_regprocedure('auth.jwt()') is null then
    create function auth.jwt() returns jsonb stable language sql
      return nullif(current_setting('request.jwt.claims', true), '')::jsonb;
  end if;
  if to_regprocedure('auth.uid()') is null then
    create function auth.uid() returns uuid stable language sql
      return (nullif(current_setting('request.jwt.claims', true), '')::jsonb ->> 'sub')::uuid;
  end if;
  if to_regprocedure('auth.role()') is null then
    create function auth.role() returns text stable language sql
      return nullif(current_setting('request.jwt.claims', true), '')::jsonb ->> 'role';
  end if;
  if to_regprocedure('auth.email()') is null then
    create function auth.email() returns text stable language sql
      return nullif(current_setting('request.jwt.claims', true), '')::jsonb ->> 'email';
  end if;
end $$;

-- Nothing but speed depends on these, so they may be missing where somebody else owns the table.
do $$
begin
  create index if not exists users_created_at_idx on auth.users (created_at desc, id);
  create index if not exists users_email_change_idx on auth.users (lower(email_change collate "C")) where email_change <> '';
exception when insufficient_privilege then null;
end $$;

create table if not exists auth.mfa_factors (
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
create index if not exists mfa_factors_user_id_idx on auth.mfa_factors (user_id);

create table if not exists auth.mfa_challenges (
  id uuid primary key default gen_random_uuid(),
  factor_id uuid not null references auth.mfa_factors on delete cascade,
  verified_at timestamptz,
  step bigint,
  created_at timestamptz not null default now()
);
create index if not exists mfa_challenges_factor_id_idx on auth.mfa_challenges (factor_id);
create index if not exists mfa_challenges_created_at_idx on auth.mfa_challenges (created_at);

create table if not exists auth.sessions (
  id uuid primary key,
  user_id uuid not null references auth.users on delete cascade,
  aal text not null check (aal in ('aal1', 'aal2')),
  refreshed_at timestamptz,
  created_at timestamptz not null default now()
);
create index if not exists sessions_user_id_idx on auth.sessions (user_id);

create table if not exists auth.known_places (
  user_id uuid not null references auth.users on delete cascade,
  place text not null,
  seen_at timestamptz not null default now(),
  primary key (user_id, place)
);

create table if not exists auth.wrong_codes (
  owner text not null,
  place text not null,
  seen_at timestamptz not null default now()
);
create index if not exists wrong_codes_owner_idx on auth.wrong_codes (owner, seen_at);
create index if not exists wrong_codes_place_idx on auth.wrong_codes (place, seen_at);
create index if not exists wrong_codes_seen_at_idx on auth.wrong_codes (seen_at);

create table if not exists auth.mfa_amr_claims (
  session_id uuid not null references auth.sessions on delete cascade,
  authentication_method text not null,
  updated_at timestamptz not null default now(),
  primary key (session_id, authentication_method)
);

create table if not exists auth.refresh_tokens (
  token_hash text primary key,
  session_id uuid not null references auth.sessions on delete cascade,
  used_at timestamptz,
  created_at timestamptz not null default now()
);
create index if not exists refresh_tokens_session_id_idx on auth.refresh_tokens (session_id);

create table if not exists auth.one_time_tokens (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade,
  token_type text not null,
  token_hash text not null unique,
  code_hash text not null,
  email text not null,
  code_challenge text,
  code_challenge_method text,
  data jsonb,
  place text,  -- from where it was asked for
  expires_at timestamptz not null,
  created_at timestamptz not null default now()
);
create index if not exists one_time_tokens_user_id_idx on auth.one_time_tokens (user_id);
create index if not exists one_time_tokens_email_idx on auth.one_time_tokens (email);
create index if not exists one_time_tokens_expires_at_idx on auth.one_time_tokens (expires_at);

-- Links that people have been promised by mail, until the mail server has taken or refused that.
create table if not exists auth.promised_mails (
  id uuid primary key default gen_random_uuid(),
  type text not null,
  email text not null,
  data jsonb not null,
  code_challenge text,
  code_challenge_method text,
  place text not null,    -- from where it was asked for
  page text not null,     -- to which it leads
  joins boolean not null, -- whether who has no account gets one
  sender text,            -- the project that promised it: no copy of that sends it
  promised_at timestamptz not null default now(),
  due_at timestamptz not null default now()
);
-- Earlier versions had them among the links.
with promised as (delete from auth.one_time_tokens where token_type = 'promised' returning *)
  insert into auth.promised_mails (type, email, data, code_challenge, code_challenge_method, place, page, joins)
  select data ->> 'type', lower(data ->> 'email'), coalesce(data -> 'data', '{}'), code_challenge, code_challenge_method,
    data ->> 'place', data ->> 'page', false from promised where data ->> 'email' <> '';

-- What people have brought who signed up where mails have to prove addresses, by where they were. Links that
-- belong to one have its ID.
create table if not exists auth.sign_ups (
  id uuid primary key,
  email text not null,
  place text not null,
  password text not null,
  data jsonb not null,
  seen_at timestamptz not null default now()
);
create index if not exists sign_ups_email_idx on auth.sign_ups (email);
create index if not exists sign_ups_seen_at_idx on auth.sign_ups (seen_at);
-- Earlier versions kept it with the accounts, and among the links.
with notes as (delete from auth.one_time_tokens where token_type = 'signed_up' returning *)
  insert into auth.sign_ups select n.id, n.email, place, coalesce(to_jsonb(n) ->> 'password', ''), coalesce(raw_user_meta_data, '{}'), n.created_at
  from notes n left join auth.users u on lower(u.email collate "C") = n.email and email_confirmed_at is null and not is_sso_user;
update auth.users u set encrypted_password = null from auth.identities i
  where i.user_id = u.id and email_confirmed_at is null and encrypted_password is not null and identity_data ? 'data';

create table if not exists auth.flow_state (
  id uuid primary key default gen_random_uuid(),
  state_hash text unique,
  provider text,
  provider_secret text,
  redirect_to text,
  code_challenge text,
  code_challenge_method text,
  user_id uuid references auth.users on delete cascade,
  authentication_method text,
  auth_code_hash text unique,
  created_at timestamptz not null default now()
);
create index if not exists flow_state_created_at_idx on auth.flow_state (created_at);
create index if not exists flow_state_user_id_idx on auth.flow_state (user_id);
